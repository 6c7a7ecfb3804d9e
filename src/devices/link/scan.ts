/** Looking for devices. All who look share one scan, and wait while the doctor chooses in the browser's own window. */
import { type BluetoothPeripheral, type BluetoothRequest, platform } from '@/platform'
import { within } from './timing'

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
export const waitForChoice = () => within(LONGEST_CHOICE_MS, choice, '').catch(() => {})

type Heard = (device: BluetoothPeripheral) => void

const seekers = new Set<Heard>()
let hearing: Promise<(() => void) | undefined> | undefined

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
  const seek: Heard = (device) => {
    if (!search.isWanted(device)) return
    found.set(device.id, device)
    if (search.isBest(device)) end()
  }
  seekers.add(seek)
  hearing ??= platform.bluetooth.hear((device) => {
    for (const heard of [...seekers]) heard(device)
  })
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
    seekers.delete(seek)
    if (!seekers.size) {
      hearing?.then((stop) => stop?.()).catch(() => {})
      hearing = undefined
    }
  }
}
