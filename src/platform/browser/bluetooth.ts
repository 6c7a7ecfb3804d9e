/**
 * Connects devices through the Web Bluetooth API. Chromium supports it on all systems, but on Linux only behind a flag.
 * Many browsers lack `getDevices`, which returns devices selected earlier, and `watchAdvertisements`, which detects
 * devices nearby.
 */
import type { BluetoothConnection, BluetoothPeripheral, BluetoothService, GattCharacteristic } from '../index'

const BLUETOOTH_ERROR_MESSAGES: Readonly<Record<string, string>> = {
  NetworkError: '设备未连接或连接已断开，请靠近设备后重试',
  NotAllowedError: '蓝牙权限未授予，请在设置中开启',
  SecurityError: '蓝牙权限未授予，请在设置中开启',
}

const SCAN_PERMISSION_MESSAGE =
  '需要位置和附近设备权限搜索蓝牙设备，请在设置中允许。在系统设置里找到浏览器，在它的权限里允许“附近的设备”，较旧的手机上是“位置信息”'

const toReadableError = (error: unknown): Error => {
  const message = error instanceof DOMException && BLUETOOTH_ERROR_MESSAGES[error.name]
  return new Error(message || '设备没有正确回应，请重新打开设备后重试', { cause: error })
}

const toPeripheral = ({ id, name }: BluetoothDevice): BluetoothPeripheral => ({ id, name: name ?? '' })

const toBytes = ({ buffer, byteOffset, byteLength }: DataView) =>
  new Uint8Array(buffer.slice(byteOffset, byteOffset + byteLength))

/** Runs one request after the other, because browsers refuse a second one while the first is running. */
function createRequestQueue() {
  let lastRequest: Promise<unknown> = Promise.resolve()
  return <Result>(request: () => Promise<Result>): Promise<Result> => {
    const result = lastRequest.then(request).catch((error) => {
      throw toReadableError(error)
    })
    lastRequest = result.catch(() => {})
    return result
  }
}

function createConnection(gatt: BluetoothRemoteGATTServer, close: () => void): BluetoothConnection {
  const enqueueRequest = createRequestQueue()

  const toGattCharacteristic = (characteristic: BluetoothRemoteGATTCharacteristic): GattCharacteristic => {
    const { read, write, writeWithoutResponse, notify, indicate } = characteristic.properties
    return {
      uuid: characteristic.uuid,
      canRead: read,
      canWrite: write || writeWithoutResponse,
      canNotify: notify || indicate,
      read: () => enqueueRequest(async () => toBytes(await characteristic.readValue())),
      write: (bytes) =>
        enqueueRequest(() =>
          characteristic[write ? 'writeValueWithResponse' : 'writeValueWithoutResponse'](
            Uint8Array.from(bytes),
          ),
        ),
      async listen(onData) {
        characteristic.oncharacteristicvaluechanged = () => {
          if (characteristic.value) onData(toBytes(characteristic.value))
        }
        await enqueueRequest(() => characteristic.startNotifications())
      },
      listenAgain: () =>
        enqueueRequest(async () => {
          // Without a stop, the browser wouldn't pass the second start on to the device.
          await characteristic.stopNotifications().catch(() => {})
          await characteristic.startNotifications()
        }),
    }
  }

  return {
    close,
    async services() {
      const services = await enqueueRequest(() => gatt.getPrimaryServices())
      return Promise.all(
        services.map(async (service) => {
          // Browsers throw an error if a service has no characteristics that the application may use.
          const characteristics = await enqueueRequest(() => service.getCharacteristics()).catch(() => [])
          return { uuid: service.uuid, characteristics: characteristics.map(toGattCharacteristic) }
        }),
      )
    },
  }
}

export function createBluetooth(): BluetoothService {
  const bluetooth = navigator.bluetooth as Bluetooth | undefined
  const selectedDevices = new Map<string, BluetoothDevice>()
  /** Number of callers that share a device's GATT connection. The last one to close ends it. */
  const connectionCountByDevice = new Map<BluetoothDevice, number>()
  /** For each running search, the function that adds a device to it. Also called for newly selected devices. */
  const deviceWatchers = new Set<(device: BluetoothDevice) => Promise<void>>()

  /** Counts another caller of the device's GATT connection. Returns the function with which this caller closes it. */
  function shareGattConnection(
    device: BluetoothDevice,
    gatt: BluetoothRemoteGATTServer,
    onDisconnect: () => void,
  ): () => void {
    let isOpen = true
    const close = () => {
      if (!isOpen) return
      isOpen = false
      device.removeEventListener('gattserverdisconnected', onGattDisconnected)
      const remainingConnectionCount = connectionCountByDevice.get(device)! - 1
      connectionCountByDevice.set(device, remainingConnectionCount)
      if (!remainingConnectionCount) gatt.disconnect()
    }
    const onGattDisconnected = () => {
      close()
      onDisconnect()
    }
    connectionCountByDevice.set(device, (connectionCountByDevice.get(device) ?? 0) + 1)
    device.addEventListener('gattserverdisconnected', onGattDisconnected)
    return close
  }

  async function getSelectedDevices(): Promise<BluetoothPeripheral[]> {
    for (const device of (await bluetooth?.getDevices?.()) ?? []) {
      if (!selectedDevices.has(device.id)) selectedDevices.set(device.id, device)
    }
    return [...selectedDevices.values()].map(toPeripheral)
  }

  return {
    async state() {
      if (!bluetooth) return 'unsupported'
      return (await bluetooth.getAvailability()) ? 'on' : 'off'
    },

    async choose({ services = [], names = [], use }) {
      if (!bluetooth) throw new Error('此浏览器不支持蓝牙设备，请使用 Chrome 或 Edge')
      const filters = [
        ...services.map((service) => ({ services: [service] })),
        ...names.map((namePrefix) => ({ namePrefix })),
      ]
      try {
        const filterOptions = filters.length ? { filters } : { acceptAllDevices: true }
        const device = await bluetooth.requestDevice({ ...filterOptions, optionalServices: [...use] })
        selectedDevices.set(device.id, device)
        for (const watchDevice of deviceWatchers) watchDevice(device).catch(() => {})
        return toPeripheral(device)
      } catch (error) {
        if (!(error instanceof DOMException && error.name === 'NotFoundError')) throw toReadableError(error)
        // After a permanent refusal the browser doesn't show the dialog any more. Only the error's text distinguishes
        // this from a dialog that the doctor closed.
        if (error.message.includes('denied the browser permission'))
          throw new Error(SCAN_PERMISSION_MESSAGE, { cause: error })
        return undefined
      }
    },

    chosen: getSelectedDevices,

    async forget(id) {
      const device = selectedDevices.get(id)
      selectedDevices.delete(id)
      await device?.forget?.()
    },

    async hear(onDevice) {
      await getSelectedDevices()
      const abortController = new AbortController()
      const { signal } = abortController
      const watchDevice = async (device: BluetoothDevice) => {
        device.addEventListener('advertisementreceived', () => onDevice(toPeripheral(device)), { signal })
        await device.watchAdvertisements({ signal })
      }
      const watchableDevices = [...selectedDevices.values()].filter(
        (device) => 'watchAdvertisements' in device,
      )
      try {
        // Some browsers have `watchAdvertisements`, but reject every call.
        await Promise.any(watchableDevices.map(watchDevice))
      } catch {
        abortController.abort()
        return undefined
      }
      deviceWatchers.add(watchDevice)
      return () => {
        deviceWatchers.delete(watchDevice)
        abortController.abort()
      }
    },

    async connect(id, onDisconnect, signal) {
      if (!selectedDevices.has(id)) await getSelectedDevices()
      const device = selectedDevices.get(id)
      const gatt = device?.gatt
      if (!device || !gatt) throw new Error('浏览器已不记得这台设备，请重新选择')
      signal.throwIfAborted()

      let onAbort = () => {}
      const whenAborted = new Promise<never>((_, reject) => {
        onAbort = () => {
          if (!connectionCountByDevice.get(device)) gatt.disconnect()
          reject(signal.reason)
        }
      })
      signal.addEventListener('abort', onAbort)
      try {
        await Promise.race([gatt.connect(), whenAborted])
      } catch (error) {
        throw signal.aborted ? error : toReadableError(error)
      } finally {
        signal.removeEventListener('abort', onAbort)
      }

      return createConnection(gatt, shareGattConnection(device, gatt, onDisconnect))
    },
  }
}
