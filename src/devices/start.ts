/** Bound devices are looked for from the start of the application, whatever page is open. */
import { platform } from '@/platform'
import { findBoundDevice } from './bind-list'
import { devicesByType } from './kinds'
import type { ConnectableType } from './types'
// It has to know when the application was opened, long before the first page that takes readings.
import './use-readings'

const entries = Object.entries(devicesByType) as [ConnectableType, (typeof devicesByType)[ConnectableType]][]

function tellWhatIsBound(): void {
  for (const [devType, { driver }] of entries)
    driver.connection.update({ bound: Boolean(findBoundDevice(devType)) })
}

/** For when the application comes to the front. */
export function resumeDevices(): void {
  for (const [, { reconnect }] of entries) reconnect.onAppShow()
}

export function startDevices(): void {
  tellWhatIsBound()
  platform.events.on('bindListChanged', tellWhatIsBound)
  for (const [, { reconnect }] of entries) reconnect.start()
}
