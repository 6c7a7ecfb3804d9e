/**
 * For whoever hunts a memory leak: `__leakFlags({ profileHooks: true })` in the developer console switches its parts on for
 * the next starts, `__leakFlags({})` all of them off.
 */
import { isRecord } from '@/common/values'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { platform } from '@/platform'

const KEY = 'leakflags'
const PREFIX = 'jsheap-'

interface LeakProbeFlags {
  /** Starts on an empty page: what still grows there has nothing to do with the pages. */
  blankHome: boolean
  /** The home page stays without its cards. */
  skipIndexInit: boolean
  /** Looks for no devices. */
  skipTopWindow: boolean
  /** Counts, samples and follows what closed pages leave behind. */
  profileHooks: boolean
}

export function getLeakProbeFlags(): LeakProbeFlags {
  const stored = platform.storage.get(KEY)
  const isOn = (flag: keyof LeakProbeFlags) => isRecord(stored) && stored[flag] === true
  return {
    blankHome: isOn('blankHome'),
    skipIndexInit: isOn('skipIndexInit'),
    skipTopWindow: isOn('skipTopWindow'),
    profileHooks: isOn('profileHooks'),
  }
}

export const logLeakProbe = (kind: string, details: object): void =>
  fileLogger.writeRawLine(PREFIX, JSON.stringify({ kind, ...details }))

exposeToConsole({
  __leakFlags(flags?: Partial<LeakProbeFlags>) {
    if (flags) platform.storage.set(KEY, flags)
    return getLeakProbeFlags()
  },
  /** What was found today. */
  __leakLines: () => fileLogger.readLogs(1, PREFIX),
})
