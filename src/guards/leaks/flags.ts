/**
 * Switches for finding memory leaks. `__leakFlags({ profileHooks: true })` in the browser's console turns one on from
 * the next start, and `__leakFlags({})` turns all off.
 */
import { isRecord } from '@/common/values'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { platform } from '@/platform'

const LEAK_FLAGS_KEY = 'leakflags'
const LEAK_LOG_PREFIX = 'jsheap-'

interface LeakProbeFlags {
  /** Starts with an empty page, to see whether the memory grows even without the pages. */
  blankHome: boolean
  /** Shows no cards on the home page. */
  skipIndexInit: boolean
  /** Doesn't connect to measuring devices. */
  skipTopWindow: boolean
  /** Counts operations, records the memory usage, and tracks closed pages. */
  profileHooks: boolean
}

export function getLeakProbeFlags(): LeakProbeFlags {
  const storedFlags = platform.storage.get(LEAK_FLAGS_KEY)
  const isOn = (flag: keyof LeakProbeFlags) => isRecord(storedFlags) && storedFlags[flag] === true
  return {
    blankHome: isOn('blankHome'),
    skipIndexInit: isOn('skipIndexInit'),
    skipTopWindow: isOn('skipTopWindow'),
    profileHooks: isOn('profileHooks'),
  }
}

export const logLeakProbe = (kind: string, details: object): void =>
  fileLogger.writeRawLine(LEAK_LOG_PREFIX, JSON.stringify({ kind, ...details }))

exposeToConsole({
  __leakFlags(flags?: Partial<LeakProbeFlags>) {
    if (flags) platform.storage.set(LEAK_FLAGS_KEY, flags)
    return getLeakProbeFlags()
  },
  /** Returns today's log lines. */
  __leakLines: () => fileLogger.readLogs(1, LEAK_LOG_PREFIX),
})
