/**
 * Web Bluetooth. Chromium has it on every system but Linux, where it must be switched on. What lasts longer than the
 * page (`getDevices`) and hearing devices nearby (`watchAdvertisements`) are still missing in many browsers.
 */
import type { BluetoothConnection, BluetoothPeripheral, BluetoothService, GattCharacteristic } from '../index'

const WORDS: Readonly<Record<string, string>> = {
  NetworkError: '设备未连接或连接已断开，请靠近设备后重试',
  NotAllowedError: '蓝牙权限未授予，请在设置中开启',
  SecurityError: '蓝牙权限未授予，请在设置中开启',
}

const NOT_PERMITTED =
  '需要位置和附近设备权限搜索蓝牙设备，请在设置中允许。在系统设置里找到浏览器，在它的权限里允许“附近的设备”，较旧的手机上是“位置信息”'

const inWords = (error: unknown): Error => {
  const words = error instanceof DOMException && WORDS[error.name]
  return new Error(words || '设备没有正确回应，请重新打开设备后重试', { cause: error })
}

const peripheral = ({ id, name }: BluetoothDevice): BluetoothPeripheral => ({ id, name: name ?? '' })

const toBytes = ({ buffer, byteOffset, byteLength }: DataView) =>
  new Uint8Array(buffer.slice(byteOffset, byteOffset + byteLength))

/** A device deals with one request at a time, and the browser refuses a second one. */
function takeTurns() {
  let last: Promise<unknown> = Promise.resolve()
  return <Result>(request: () => Promise<Result>): Promise<Result> => {
    const done = last.then(request).catch((error) => {
      throw inWords(error)
    })
    last = done.catch(() => {})
    return done
  }
}

function createLink(gatt: BluetoothRemoteGATTServer, close: () => void): BluetoothConnection {
  const inTurn = takeTurns()

  const characteristic = (own: BluetoothRemoteGATTCharacteristic): GattCharacteristic => {
    const { read, write, writeWithoutResponse, notify, indicate } = own.properties
    return {
      uuid: own.uuid,
      canRead: read,
      canWrite: write || writeWithoutResponse,
      canNotify: notify || indicate,
      read: () => inTurn(async () => toBytes(await own.readValue())),
      write: (bytes) =>
        inTurn(() =>
          own[write ? 'writeValueWithResponse' : 'writeValueWithoutResponse'](Uint8Array.from(bytes)),
        ),
      async listen(heard) {
        own.oncharacteristicvaluechanged = () => {
          if (own.value) heard(toBytes(own.value))
        }
        await inTurn(() => own.startNotifications())
      },
      listenAgain: () =>
        inTurn(async () => {
          // The device hears of a second start only after a stop.
          await own.stopNotifications().catch(() => {})
          await own.startNotifications()
        }),
    }
  }

  return {
    close,
    async services() {
      const services = await inTurn(() => gatt.getPrimaryServices())
      return Promise.all(
        services.map(async (service) => {
          // The browser calls it a failure when a service has nothing that it lets us see.
          const own = await inTurn(() => service.getCharacteristics()).catch(() => [])
          return { uuid: service.uuid, characteristics: own.map(characteristic) }
        }),
      )
    },
  }
}

export function createBluetooth(): BluetoothService {
  const api = navigator.bluetooth as Bluetooth | undefined
  const devices = new Map<string, BluetoothDevice>()
  /** A device has one connection. It ends with the last link that uses it. */
  const links = new Map<BluetoothDevice, number>()
  /** Whoever hears devices at the moment hears those, too, that are chosen meanwhile. */
  const hearing = new Set<(device: BluetoothDevice) => Promise<void>>()

  function use(device: BluetoothDevice, gatt: BluetoothRemoteGATTServer, dropped: () => void): () => void {
    let isOpen = true
    const close = () => {
      if (!isOpen) return
      isOpen = false
      device.removeEventListener('gattserverdisconnected', drop)
      const others = links.get(device)! - 1
      links.set(device, others)
      if (!others) gatt.disconnect()
    }
    const drop = () => {
      close()
      dropped()
    }
    links.set(device, (links.get(device) ?? 0) + 1)
    device.addEventListener('gattserverdisconnected', drop)
    return close
  }

  async function chosen(): Promise<BluetoothPeripheral[]> {
    for (const device of (await api?.getDevices?.()) ?? []) {
      if (!devices.has(device.id)) devices.set(device.id, device)
    }
    return [...devices.values()].map(peripheral)
  }

  return {
    async state() {
      if (!api) return 'unsupported'
      return (await api.getAvailability()) ? 'on' : 'off'
    },

    async choose({ services = [], names = [], use }) {
      if (!api) throw new Error('此浏览器不支持蓝牙设备，请使用 Chrome 或 Edge')
      const filters = [
        ...services.map((service) => ({ services: [service] })),
        ...names.map((namePrefix) => ({ namePrefix })),
      ]
      try {
        const offered = filters.length ? { filters } : { acceptAllDevices: true }
        const device = await api.requestDevice({ ...offered, optionalServices: [...use] })
        devices.set(device.id, device)
        for (const hear of hearing) hear(device).catch(() => {})
        return peripheral(device)
      } catch (error) {
        if (!(error instanceof DOMException && error.name === 'NotFoundError')) throw inWords(error)
        // Who once refused for good sees no window any more, which only the text tells from one that was closed.
        if (error.message.includes('denied the browser permission'))
          throw new Error(NOT_PERMITTED, { cause: error })
        return undefined
      }
    },

    chosen,

    async forget(id) {
      const device = devices.get(id)
      devices.delete(id)
      await device?.forget?.()
    },

    async hear(heard) {
      await chosen()
      const stop = new AbortController()
      const { signal } = stop
      const hear = async (device: BluetoothDevice) => {
        device.addEventListener('advertisementreceived', () => heard(peripheral(device)), { signal })
        await device.watchAdvertisements({ signal })
      }
      const audible = [...devices.values()].filter((device) => 'watchAdvertisements' in device)
      try {
        // Some browsers offer it and refuse it.
        await Promise.any(audible.map(hear))
      } catch {
        stop.abort()
        return undefined
      }
      hearing.add(hear)
      return () => {
        hearing.delete(hear)
        stop.abort()
      }
    },

    async connect(id, dropped, signal) {
      if (!devices.has(id)) await chosen()
      const device = devices.get(id)
      const gatt = device?.gatt
      if (!device || !gatt) throw new Error('浏览器已不记得这台设备，请重新选择')
      signal.throwIfAborted()

      let giveUp = () => {}
      const givenUp = new Promise<never>((_, reject) => {
        giveUp = () => {
          if (!links.get(device)) gatt.disconnect()
          reject(signal.reason)
        }
      })
      signal.addEventListener('abort', giveUp)
      try {
        await Promise.race([gatt.connect(), givenUp])
      } catch (error) {
        throw signal.aborted ? error : inWords(error)
      } finally {
        signal.removeEventListener('abort', giveUp)
      }

      return createLink(gatt, use(device, gatt, dropped))
    },
  }
}
