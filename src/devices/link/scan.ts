/** Looking for devices. All who look share one scan, and wait while the doctor chooses in the browser's own window. */
import { exposeToConsole } from '@/logging/debug-hooks'
import { type BluetoothPeripheral, type BluetoothRequest, platform } from '@/platform'
import { withTimeout } from './timing'

/** The doctor may have walked away from the window. */
const LONGEST_CHOICE_MS = 35_000

let choice: Promise<unknown> = Promise.resolve()
/** It is nearby, or it couldn't have been chosen: the next search for it ends at once. */
let justChosen: BluetoothPeripheral | undefined

export function chooseDevice(request: BluetoothRequest): Promise<BluetoothPeripheral | undefined> {
  const chosen = platform.bluetooth.choose(request).then((device) => {
    justChosen = device
    return device
  })
  choice = chosen.catch(() => {})
  return chosen
}

/** A device that we connect to meanwhile would vanish from the window. */
export const waitForChoice = () => withTimeout(LONGEST_CHOICE_MS, choice, '').catch(() => {})

interface Seeker {
  heard(device: BluetoothPeripheral): void
  end(): void
}

const seekers = new Set<Seeker>()
let hearing: Promise<(() => void) | undefined> | undefined
/** For whoever looks into a problem: when which device was heard last. */
const lastHeard = new Map<string, number>()

function hear(device: BluetoothPeripheral): void {
  lastHeard.set(device.name || device.id, Date.now())
  for (const { heard } of [...seekers]) heard(device)
}

export const getScanStats = () => ({
  searches: seekers.size,
  isHearing: hearing !== undefined,
  lastHeard: Object.fromEntries(
    [...lastHeard].map(([device, at]) => [device, new Date(at).toLocaleTimeString()]),
  ),
})

interface Search {
  timeout: number
  isWanted: (device: BluetoothPeripheral) => boolean
  /** Nothing better can come: the search ends at once. */
  isBest: (device: BluetoothPeripheral) => boolean
  signal: AbortSignal
}

/** The wanted devices nearby; nothing where the browser can't hear any. */
export async function scan(search: Search): Promise<BluetoothPeripheral[] | undefined> {
  if (justChosen && search.isBest(justChosen)) {
    const device = justChosen
    justChosen = undefined
    return [device]
  }
  const found = new Map<string, BluetoothPeripheral>()
  let end = () => {}
  const ended = new Promise<void>((resolve) => {
    end = resolve
  })
  const seeker: Seeker = {
    heard(device) {
      if (!search.isWanted(device)) return
      found.set(device.id, device)
      if (search.isBest(device)) end()
    },
    end,
  }
  seekers.add(seeker)
  hearing ??= platform.bluetooth.hear(hear)
  const timer = setTimeout(end, search.timeout)
  search.signal.addEventListener('abort', end)
  try {
    // Whoever asks for devices may get no answer at all.
    if (!(await Promise.race([hearing, ended]))) return undefined
    await ended
    return [...found.values()]
  } finally {
    clearTimeout(timer)
    search.signal.removeEventListener('abort', end)
    seekers.delete(seeker)
    if (!seekers.size) {
      hearing?.then((stop) => stop?.()).catch(() => {})
      hearing = undefined
    }
  }
}

exposeToConsole({
  __bleScan() {
    const stats = getScanStats()
    console.info(stats)
    return stats
  },
  /** Ends all searches; devices that are still wanted are looked for anew after their usual pause. */
  __bleScanReset() {
    for (const { end } of [...seekers]) end()
  },
})
