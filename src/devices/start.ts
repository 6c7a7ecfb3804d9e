/** Connects bound devices from the start of the application, whichever page is open. */
import { platform } from '@/platform'
import { findBoundDevice } from './bind-list'
import { devicesByType } from './supported-devices'
import type { ConnectableDeviceType } from './types'
// Imported at the start, because the module stores when the application was opened.
import './use-readings'

const deviceTypeEntries = Object.entries(devicesByType) as [
  ConnectableDeviceType,
  (typeof devicesByType)[ConnectableDeviceType],
][]

function updateBoundFlags(): void {
  for (const [devType, { driver }] of deviceTypeEntries)
    driver.connectionState.update({ bound: Boolean(findBoundDevice(devType)) })
}

/** Call this when the application becomes visible again. */
export function resumeDevices(): void {
  for (const [, { reconnector }] of deviceTypeEntries) reconnector.onAppShow()
}

export function startDevices(): void {
  updateBoundFlags()
  platform.events.on('bindListChanged', updateBoundFlags)
  for (const [, { reconnector }] of deviceTypeEntries) reconnector.start()
}
