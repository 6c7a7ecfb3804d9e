/** Selects, binds, connects and unbinds devices. */
import { platform } from '@/platform'
import { findBoundDevice, getTypeTitle, readBindList, renameBoundDevice, setBoundDevice } from './bind-list'
import { chooseDevice } from './connection/scan'
import { ALL_SERVICE_UUIDS, devicesByType } from './supported-devices'
import type { ConnectableDeviceType, DeviceType, FoundDeviceRow } from './types'

export const isConnectableType = (devType: DeviceType): devType is ConnectableDeviceType =>
  devType in devicesByType

/**
 * Types that share a Bluetooth service, so the browser's dialog lists devices of both. Only their names tell them apart.
 */
const SIMILAR_DEVICE_TYPES: readonly (readonly ConnectableDeviceType[])[] = [
  ['YUWELL-BPM', 'Bioland-BPM'],
  ['COPD-RESP', 'PULSE-OXIMETER'],
]

/** Returns the similar type whose brand matches the name, or else the one that covers all brands. */
function detectDeviceType(devType: ConnectableDeviceType, name: string): ConnectableDeviceType {
  // The browser may not know the device's name yet.
  if (!name.trim()) return devType
  const similarTypes = SIMILAR_DEVICE_TYPES.find((types) => types.includes(devType)) ?? []
  const typeWithMatchingBrand = similarTypes.find((type) => devicesByType[type].brand?.test(name))
  return typeWithMatchingBrand ?? similarTypes.find((type) => !devicesByType[type].brand) ?? devType
}

/**
 * Lets the doctor select a device in the browser's dialog, which opens only right after a tap. Returns undefined if the
 * doctor cancels. Error messages are meant for the doctor. Some devices don't advertise their type: `name` also lists
 * those with this name, and `all` every device nearby.
 */
export async function askForDevice(
  devType: ConnectableDeviceType,
  { all = false, name = '' } = {},
): Promise<FoundDeviceRow | undefined> {
  if ((await platform.bluetooth.state()) === 'off') throw new Error('本机没有蓝牙，不能查找设备。')
  const { services, names = [] } = devicesByType[devType].dialogFilter
  const device = await chooseDevice({
    // Browsers refuse an empty name.
    ...(!all && { services, names: [...names, name].filter(Boolean) }),
    use: ALL_SERVICE_UUIDS,
  })
  if (!device) return undefined
  const detectedType = detectDeviceType(devType, device.name)
  return {
    bleMac: device.id,
    devType: detectedType,
    title: getTypeTitle(detectedType),
    broadcastName: device.name.trim(),
  }
}

/** Replaces the device that was bound before, and connects the new one at once. */
export function bindDevice({ devType, bleMac, broadcastName }: FoundDeviceRow): void {
  const { driver, reconnector } = devicesByType[devType]
  reconnector.stopForcedRetry()
  if (driver.getState().deviceId !== bleMac) driver.disconnect()
  setBoundDevice(devType, { id: bleMac, name: broadcastName })
  reconnector.onReconnectRequest()
}

export function disconnectDevice(devType: ConnectableDeviceType): void {
  devicesByType[devType].driver.disconnect()
  devicesByType[devType].reconnector.stopForcedRetry('未连接')
}

/**
 * Also makes the browser forget the device, unless it is bound under another type. Otherwise it could be connected in
 * place of the next bound device.
 */
export function unbindDevice(devType: DeviceType): void {
  const boundDeviceId = findBoundDevice(devType)?.bleMac
  if (isConnectableType(devType)) disconnectDevice(devType)
  setBoundDevice(devType)
  if (boundDeviceId && !readBindList().some(({ bleMac }) => bleMac === boundDeviceId))
    void platform.bluetooth.forget(boundDeviceId)
}

/** Call this right after a tap: if the browser has forgotten the device, its dialog opens. */
export async function reconnectDevice(devType: ConnectableDeviceType): Promise<void> {
  const boundDevice = findBoundDevice(devType)
  const rememberedDevices = await platform.bluetooth.chosen()
  if (rememberedDevices.some(({ id }) => id === boundDevice?.bleMac))
    return devicesByType[devType].reconnector.onReconnectRequest()
  const foundDevice = await askForDevice(devType, { name: boundDevice?.name })
  if (!foundDevice) return
  foundDevice.broadcastName ||= boundDevice?.name ?? ''
  bindDevice(foundDevice)
  // Keeps the title that the doctor had entered, because only the ID from the browser is new, not the device.
  if (boundDevice && foundDevice.devType === devType && foundDevice.broadcastName === boundDevice.name)
    renameBoundDevice(devType, boundDevice.title)
}
