/** Which devices are the doctor's: found in the browser's own window, bound, and let go. */
import { platform } from '@/platform'
import { findBoundDevice, getTypeTitle, readBindList, renameBoundDevice, setBoundDevice } from './bind-list'
import { ALL_SERVICES, devicesByType } from './kinds'
import { chooseDevice } from './link/scan'
import type { ConnectableType, DeviceType, FoundDeviceRow } from './types'

export const isConnectable = (devType: DeviceType): devType is ConnectableType => devType in devicesByType

/** In the browser's window these look alike, and only their names tell them apart. */
const ALIKE: readonly (readonly ConnectableType[])[] = [
  ['YUWELL-BPM', 'Bioland-BPM'],
  ['COPD-RESP', 'PULSE-OXIMETER'],
]

/** Of types that look alike, the one whose brand has such a name, else the one for all brands. */
function typeByName(devType: ConnectableType, name: string): ConnectableType {
  // The browser may not have heard it yet.
  if (!name.trim()) return devType
  const alike = ALIKE.find((types) => types.includes(devType)) ?? []
  const ofBrand = alike.find((type) => devicesByType[type].brand?.test(name))
  return ofBrand ?? alike.find((type) => !devicesByType[type].brand) ?? devType
}

/**
 * Lets the doctor choose a device nearby. Call it right in a tap, or the browser refuses. Nothing when none was chosen.
 * Fails in words for the doctor. Some devices announce nothing of what they are: `all` offers whatever is nearby.
 */
export async function findDevice(
  devType: ConnectableType,
  { all = false } = {},
): Promise<FoundDeviceRow | undefined> {
  if ((await platform.bluetooth.state()) === 'off')
    throw new Error('您的蓝牙未开启，请先开启蓝牙后再搜索设备。')
  const device = await chooseDevice({ ...(!all && devicesByType[devType].signs), use: ALL_SERVICES })
  if (!device) return undefined
  const type = typeByName(devType, device.name)
  return { bleMac: device.id, devType: type, title: getTypeTitle(type), broadcastName: device.name.trim() }
}

/** Takes the place of the device that was bound before, and is connected at once. */
export function bindDevice({ devType, bleMac, broadcastName }: FoundDeviceRow): void {
  const { driver, reconnect } = devicesByType[devType]
  reconnect.stopForcedRetry()
  if (driver.getState().deviceId !== bleMac) driver.disconnect()
  setBoundDevice(devType, { id: bleMac, name: broadcastName })
  reconnect.onReconnectRequest()
}

export function disconnectDevice(devType: ConnectableType): void {
  devicesByType[devType].driver.disconnect()
  devicesByType[devType].reconnect.stopForcedRetry('未连接')
}

/** It may be a colleague's. Unless it has another place, the browser forgets it, or it would stand in for the next one. */
export function unbindDevice(devType: DeviceType): void {
  const id = findBoundDevice(devType)?.bleMac
  if (isConnectable(devType)) disconnectDevice(devType)
  setBoundDevice(devType)
  if (id && !readBindList().some(({ bleMac }) => bleMac === id)) void platform.bluetooth.forget(id)
}

/** Call it right in a tap: a device that the browser has forgotten must be chosen again. */
export async function reconnectDevice(devType: ConnectableType): Promise<void> {
  const bound = findBoundDevice(devType)
  const chosen = await platform.bluetooth.chosen()
  if (chosen.some(({ id }) => id === bound?.bleMac))
    return devicesByType[devType].reconnect.onReconnectRequest()
  const found = await findDevice(devType)
  if (!found) return
  found.broadcastName ||= bound?.name ?? ''
  bindDevice(found)
  // Under a new identifier, it is the same one that the doctor has named.
  if (bound && found.devType === devType && found.broadcastName === bound.name)
    renameBoundDevice(devType, bound.title)
}
