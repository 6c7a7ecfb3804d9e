/**
 * Simulated Bluetooth for unit tests, with devices that can be switched off, answer late, refuse or stay silent. All
 * delays use `setTimeout`, so fake timers control them.
 */
import type { BluetoothPeripheral, BluetoothService, DeviceSelectionOptions, GattService } from './index'

export interface ScriptedDevice extends BluetoothPeripheral {
  isOn: boolean
  /** The browser remembers that the doctor selected the device. */
  isChosen: boolean
  /** By service UUID and characteristic UUID. */
  services: Record<string, Record<string, { read?: number[]; write?: boolean; notify?: boolean }>>
  /** Milliseconds until the device is connected, and until it lists its services. `Infinity` means never. */
  connectsIn: number
  answersIn: number
  /** Error messages for the next attempts to connect, one each. */
  refusals: string[]
  /** Values that were written to the device. */
  written: { uuid: string; bytes: number[] }[]
  /** Counts the calls of `listenAgain`, which fail if `isStubborn` is true. */
  restarts: number
  isStubborn: boolean
  /** Reports a value to the characteristic's listener. */
  send(characteristic: string, bytes: readonly number[]): void
  switchOff(): void
}

const ADVERTISING_INTERVAL_MS = 1_000

export function createScriptedBluetooth() {
  const devices: ScriptedDevice[] = []
  const disconnectByDevice = new Map<ScriptedDevice, () => void>()
  const listenersByDevice = new Map<ScriptedDevice, Map<string, (bytes: Uint8Array) => void>>()

  const central = {
    state: 'on' as Awaited<ReturnType<BluetoothService['state']>>,
    canHear: true,
    /**
     * The device that the doctor selects in the browser's dialog, or the error that the dialog throws. `requests` lists
     * what it offered.
     */
    choice: undefined as ScriptedDevice | Error | undefined,
    requests: [] as DeviceSelectionOptions[],
    /** IDs of the devices to which a connection was attempted. */
    connects: [] as string[],
    /** Number of active searches. */
    hearing: 0,

    switchTo(state: 'on' | 'off') {
      central.state = state
      if (state === 'off') for (const disconnect of [...disconnectByDevice.values()]) disconnect()
    },

    add(id: string, name: string, services: ScriptedDevice['services']): ScriptedDevice {
      const device: ScriptedDevice = {
        id,
        name,
        services,
        isOn: true,
        isChosen: true,
        connectsIn: 100,
        answersIn: 100,
        refusals: [],
        written: [],
        restarts: 0,
        isStubborn: false,
        send(characteristic, bytes) {
          listenersByDevice.get(device)?.get(characteristic)?.(Uint8Array.from(bytes))
        },
        switchOff() {
          device.isOn = false
          disconnectByDevice.get(device)?.()
        },
      }
      devices.push(device)
      return device
    },
  }

  const findChosenDevice = (id: string) => devices.find((device) => device.id === id && device.isChosen)
  const wait = (ms: number) =>
    new Promise<void>((resolve) => {
      if (Number.isFinite(ms)) setTimeout(resolve, ms)
    })

  function toGattServices(device: ScriptedDevice): GattService[] {
    return Object.entries(device.services).map(([service, characteristics]) => ({
      uuid: service,
      characteristics: Object.entries(characteristics).map(
        ([uuid, { read, write = false, notify = false }]) => ({
          uuid,
          canRead: Boolean(read),
          canWrite: write,
          canNotify: notify,
          read: async () => Uint8Array.from(read ?? []),
          write: async (bytes) => void device.written.push({ uuid, bytes: [...bytes] }),
          listen: async (onData) => void listenersByDevice.get(device)?.set(uuid, onData),
          async listenAgain() {
            device.restarts++
            if (device.isStubborn) throw new Error('refused')
          },
        }),
      ),
    }))
  }

  const service: BluetoothService = {
    state: async () => central.state,
    async choose(request) {
      central.requests.push(request)
      if (central.choice instanceof Error) throw central.choice
      if (central.choice) central.choice.isChosen = true
      return central.choice
    },
    chosen: async () => devices.filter(({ isChosen }) => isChosen),
    async forget(id) {
      for (const device of devices) if (device.id === id) device.isChosen = false
    },
    async hear(onDevice) {
      if (!central.canHear) return undefined
      central.hearing++
      const timer = setInterval(() => {
        for (const device of devices)
          if (device.isChosen && device.isOn && !disconnectByDevice.has(device)) onDevice(device)
      }, ADVERTISING_INTERVAL_MS)
      return () => {
        central.hearing--
        clearInterval(timer)
      }
    },
    async connect(id, onDisconnect, signal) {
      central.connects.push(id)
      const device = findChosenDevice(id)
      if (!device) throw new Error('unknown device')
      const whenAborted = new Promise<never>((_, reject) => {
        signal.addEventListener('abort', () => reject(signal.reason), { once: true })
      })
      await Promise.race([wait(device.isOn ? device.connectsIn : Number.POSITIVE_INFINITY), whenAborted])
      const failureMessage = central.state === 'off' ? 'no Bluetooth' : device.refusals.shift()
      if (failureMessage) throw new Error(failureMessage)
      const close = () => {
        if (disconnectByDevice.get(device) !== disconnect) return
        disconnectByDevice.delete(device)
        listenersByDevice.delete(device)
      }
      const disconnect = () => {
        close()
        onDisconnect()
      }
      disconnectByDevice.set(device, disconnect)
      listenersByDevice.set(device, new Map())
      return {
        close,
        async services() {
          await wait(device.answersIn)
          return toGattServices(device)
        },
      }
    },
  }

  return { central, service }
}

export type ScriptedCentral = ReturnType<typeof createScriptedBluetooth>['central']
