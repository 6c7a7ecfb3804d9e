/** Searches for devices nearby. All scans share one search of the browser. */
import { exposeToConsole } from '@/logging/debug-hooks'
import { type BluetoothPeripheral, type DeviceSelectionOptions, platform } from '@/platform'
import { withTimeout } from './timing'

/** Longest time that searches wait for the doctor to close the browser's dialog. */
const DIALOG_TIMEOUT_MS = 35_000

let whenDialogClosed: Promise<unknown> = Promise.resolve()
/** The device that the doctor has just selected. It must be nearby, so the next scan for it returns it at once. */
let newlySelectedDevice: BluetoothPeripheral | undefined

/** Lets the doctor select a device in the browser's dialog. */
export function chooseDevice(request: DeviceSelectionOptions): Promise<BluetoothPeripheral | undefined> {
  const whenSelected = platform.bluetooth.choose(request).then((device) => {
    newlySelectedDevice = device
    return device
  })
  whenDialogClosed = whenSelected.catch(() => {})
  return whenSelected
}

/** Waits until the browser's dialog is closed: a device that is connected meanwhile would disappear from it. */
export const waitForDialogToClose = () => withTimeout(DIALOG_TIMEOUT_MS, whenDialogClosed, '').catch(() => {})

interface RunningScan {
  onDevice(device: BluetoothPeripheral): void
  stop(): void
}

const runningScans = new Set<RunningScan>()
/** The browser's search, with the function that stops it. Undefined if the browser can't search. */
let sharedSearch: Promise<(() => void) | undefined> | undefined
/** When each device was last found, by name or ID. `__bleScan()` prints it. */
const lastSeenTimes = new Map<string, number>()

function onDeviceSeen(device: BluetoothPeripheral): void {
  lastSeenTimes.set(device.name || device.id, Date.now())
  for (const { onDevice } of [...runningScans]) onDevice(device)
}

export const getScanStats = () => ({
  searches: runningScans.size,
  isHearing: sharedSearch !== undefined,
  lastHeard: Object.fromEntries(
    [...lastSeenTimes].map(([device, at]) => [device, new Date(at).toLocaleTimeString()]),
  ),
})

interface ScanOptions {
  timeout: number
  isWanted: (device: BluetoothPeripheral) => boolean
  /** Ends the scan at once if it returns true. */
  isBest: (device: BluetoothPeripheral) => boolean
  signal: AbortSignal
}

/** Returns the wanted devices nearby, or undefined if the browser can't search. */
export async function scanForDevices(options: ScanOptions): Promise<BluetoothPeripheral[] | undefined> {
  if (newlySelectedDevice && options.isBest(newlySelectedDevice)) {
    const device = newlySelectedDevice
    newlySelectedDevice = undefined
    return [device]
  }
  const devicesById = new Map<string, BluetoothPeripheral>()
  let stopScan = () => {}
  const whenStopped = new Promise<void>((resolve) => {
    stopScan = resolve
  })
  const runningScan: RunningScan = {
    onDevice(device) {
      if (!options.isWanted(device)) return
      devicesById.set(device.id, device)
      if (options.isBest(device)) stopScan()
    },
    stop: stopScan,
  }
  runningScans.add(runningScan)
  sharedSearch ??= platform.bluetooth.hear(onDeviceSeen)
  const timer = setTimeout(stopScan, options.timeout)
  options.signal.addEventListener('abort', stopScan)
  try {
    // Some browsers never reply to the request to search, so the timeout also ends this wait.
    if (!(await Promise.race([sharedSearch, whenStopped]))) return undefined
    await whenStopped
    return [...devicesById.values()]
  } finally {
    clearTimeout(timer)
    options.signal.removeEventListener('abort', stopScan)
    runningScans.delete(runningScan)
    if (!runningScans.size) {
      sharedSearch?.then((stopSearch) => stopSearch?.()).catch(() => {})
      sharedSearch = undefined
    }
  }
}

exposeToConsole({
  __bleScan() {
    const stats = getScanStats()
    console.info(stats)
    return stats
  },
  /** Ends all running scans. Devices that are still needed are searched for again after the usual pause. */
  __bleScanReset() {
    for (const { stop } of [...runningScans]) stop()
  },
})
