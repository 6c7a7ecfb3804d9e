/**
 * Bluetooth by script for unit tests: devices that are switched on and off, answer late, refuse or say nothing. It
 * keeps time with `setTimeout`, so a test that moves the clock moves the devices, too.
 */
import type { BluetoothPeripheral, BluetoothRequest, BluetoothService, GattService } from './index'

export interface ScriptedDevice extends BluetoothPeripheral {
  isOn: boolean
  /** Whether the browser remembers that the doctor chose it. */
  isChosen: boolean
  /** By service and characteristic, what the device can do there. */
  services: Record<string, Record<string, { read?: number[]; write?: boolean; notify?: boolean }>>
  /** How long it takes to connect, and to tell its services. `Infinity` stands for silence. */
  connectsIn: number
  answersIn: number
  /** Each ends one try to connect. */
  refusals: string[]
  /** What was written to it, by characteristic. */
  written: { uuid: string; bytes: number[] }[]
  /** How often its reports were stopped and started anew, and whether it refuses that. */
  restarts: number
  isStubborn: boolean
  /** Sends a value to whoever listens. */
  send(characteristic: string, bytes: readonly number[]): void
  switchOff(): void
}

const HEARD_EVERY_MS = 1_000

export function createScriptedBluetooth() {
  const devices: ScriptedDevice[] = []
  const links = new Map<ScriptedDevice, () => void>()
  const listeners = new Map<ScriptedDevice, Map<string, (bytes: Uint8Array) => void>>()

  const central = {
    state: 'on' as Awaited<ReturnType<BluetoothService['state']>>,
    canHear: true,
    /** What the doctor will choose in the browser's window, and what was offered there. */
    choice: undefined as ScriptedDevice | Error | undefined,
    requests: [] as BluetoothRequest[],
    /** Every try to connect, by the device's id. */
    connects: [] as string[],
    /** Searches that are running. */
    hearing: 0,

    switchTo(state: 'on' | 'off') {
      central.state = state
      if (state === 'off') for (const drop of [...links.values()]) drop()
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
          listeners.get(device)?.get(characteristic)?.(Uint8Array.from(bytes))
        },
        switchOff() {
          device.isOn = false
          links.get(device)?.()
        },
      }
      devices.push(device)
      return device
    },
  }

  const find = (id: string) => devices.find((device) => device.id === id && device.isChosen)
  const after = (ms: number) =>
    new Promise<void>((resolve) => {
      if (Number.isFinite(ms)) setTimeout(resolve, ms)
    })

  function describe(device: ScriptedDevice): GattService[] {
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
          listen: async (heard) => void listeners.get(device)?.set(uuid, heard),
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
    async hear(heard) {
      if (!central.canHear) return undefined
      central.hearing++
      const timer = setInterval(() => {
        for (const device of devices) if (device.isChosen && device.isOn && !links.has(device)) heard(device)
      }, HEARD_EVERY_MS)
      return () => {
        central.hearing--
        clearInterval(timer)
      }
    },
    async connect(id, dropped, signal) {
      central.connects.push(id)
      const device = find(id)
      if (!device) throw new Error('unknown device')
      const aborted = new Promise<never>((_, reject) => {
        signal.addEventListener('abort', () => reject(signal.reason), { once: true })
      })
      await Promise.race([after(device.isOn ? device.connectsIn : Number.POSITIVE_INFINITY), aborted])
      const refusal = central.state === 'off' ? 'Bluetooth is off' : device.refusals.shift()
      if (refusal) throw new Error(refusal)
      const end = () => {
        if (links.get(device) !== drop) return
        links.delete(device)
        listeners.delete(device)
      }
      const drop = () => {
        end()
        dropped()
      }
      links.set(device, drop)
      listeners.set(device, new Map())
      return {
        close: end,
        async services() {
          await after(device.answersIn)
          return describe(device)
        },
      }
    },
  }

  return { central, service }
}

export type ScriptedCentral = ReturnType<typeof createScriptedBluetooth>['central']
