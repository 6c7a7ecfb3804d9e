/** The link to one device, the same for every kind. What a kind makes of its device's bytes is its profile. */
import { type BluetoothConnection, type GattCharacteristic, type GattService, platform } from '@/platform'
import { findBattery, readBatteryLevel } from '../gatt'
import type { ConnectableType, DeviceDriver, DriverState } from '../types'
import { type ConnectionState, createConnectionState, type StatusEvent } from './connection-state'
import { logDeviceEvent } from './diagnostics'
import { sleep, withTimeout } from './timing'

const CONNECT_MS = 10_000
/** Devices need a moment before they can be connected again, and before they answer. */
const BEFORE_SECOND_TRY_MS = 800
const BEFORE_FIRST_QUESTION_MS = 600

const ANSWER_MS = 4_000
const BETWEEN_QUESTIONS_MS = 500
/** A link over which nothing comes for this long is dead, whatever it says of itself. */
const SILENCE_MS = 8_000

export interface Session {
  deviceId: string
  name: string
  connectedAt: number
  /** False once the device is gone or another has taken its place: late answers no longer count. */
  isOpen(): boolean
  /** For a link that is of no use any more: the device is connected anew. */
  lose(): void
}

/** The device works, but measures something else. Trying again would change nothing. */
export class WrongDeviceError extends Error {
  constructor(ability: string) {
    super(`这台设备没有${ability}测量功能`)
  }
}

export interface DriverProfile {
  devType: ConnectableType
  /** The event that tells how the connection is. */
  status: StatusEvent
  /** Listens to the measurements. Fails with `WrongDevice` when the device has none that we understand. */
  subscribe(services: GattService[], session: Session): Promise<void>
  /** Runs whenever the connection or the battery level has changed. */
  changed?(): void
}

/** What reconnecting needs besides. */
export interface ManagedDriver extends DeviceDriver {
  devType: ConnectableType
  connection: ConnectionState
  /** For when the device goes without anybody having asked for it. */
  setOnDisconnected(listener: () => void): void
}

interface Attempt extends Session {
  stop: AbortController
  link?: BluetoothConnection
  done: Promise<boolean>
}

export function createDriver(profile: DriverProfile): ManagedDriver {
  const connection = createConnectionState(profile.status)
  const state: DriverState = {
    connected: false,
    subscribed: false,
    connecting: false,
    deviceId: '',
    name: '',
    statusDetail: '',
    battery: null,
    connectedAt: 0,
  }
  let current: Attempt | undefined
  let battery: GattCharacteristic | undefined
  let onDisconnected = () => {}

  function change(changes: Partial<DriverState>): void {
    Object.assign(state, changes)
    const { connected, subscribed, connecting, statusDetail: detail } = state
    connection.update({ connected, subscribed, connecting, detail })
    profile.changed?.()
  }

  function end(): void {
    if (!current) return
    const { stop, link } = current
    current = undefined
    battery = undefined
    stop.abort(new Error('已停止连接'))
    link?.close()
    change({ connected: false, subscribed: false, connecting: false, battery: null, connectedAt: 0 })
  }

  function lose(attempt: Attempt): void {
    if (!attempt.isOpen()) return
    logDeviceEvent(profile.devType, 'disconnected', attempt.name)
    end()
    onDisconnected()
  }

  async function openLink(attempt: Attempt, timeout: number): Promise<BluetoothConnection> {
    const { signal } = attempt.stop
    const open = () => platform.bluetooth.connect(attempt.deviceId, () => lose(attempt), signal)
    const timer = setTimeout(() => attempt.stop.abort(new Error('连接超时，请靠近设备后重试')), timeout)
    try {
      return await open().catch(async (error) => {
        await sleep(BEFORE_SECOND_TRY_MS)
        if (signal.aborted) throw error
        return open()
      })
    } finally {
      clearTimeout(timer)
    }
  }

  async function askForValues(attempt: Attempt, link: BluetoothConnection): Promise<void> {
    const services = await link.services()
    if (!attempt.isOpen()) return
    await profile.subscribe(services, attempt)
    battery = findBattery(services)
  }

  async function subscribe(attempt: Attempt, link: BluetoothConnection): Promise<void> {
    await sleep(BEFORE_FIRST_QUESTION_MS)
    while (attempt.isOpen()) {
      try {
        return await withTimeout(ANSWER_MS, askForValues(attempt, link), '设备没有回应，请重新打开设备后重试')
      } catch (error) {
        logDeviceEvent(profile.devType, 'no-values', error)
        if (Date.now() - attempt.connectedAt > SILENCE_MS) throw error
        await sleep(BETWEEN_QUESTIONS_MS)
      }
    }
  }

  async function connect(attempt: Attempt, timeout: number): Promise<boolean> {
    try {
      const link = await openLink(attempt, timeout)
      if (!attempt.isOpen()) {
        link.close()
        return false
      }
      attempt.link = link
      attempt.connectedAt = Date.now()
      change({ connected: true, connecting: false, connectedAt: attempt.connectedAt })
      await subscribe(attempt, link)
      if (!attempt.isOpen()) return false
      logDeviceEvent(profile.devType, 'connected', attempt.name)
      change({ subscribed: true })
      void followBattery(attempt)
      return true
    } catch (error) {
      if (!attempt.isOpen()) return false
      end()
      throw error
    }
  }

  function takeBattery(bytes: Uint8Array): void {
    const level = readBatteryLevel(bytes)
    if (state.connected && level !== undefined) change({ battery: level })
  }

  async function refreshBattery(): Promise<void> {
    try {
      if (battery?.canRead) takeBattery(await battery.read())
    } catch (error) {
      logDeviceEvent(profile.devType, 'no-battery-level', error)
    }
  }

  async function followBattery(attempt: Attempt): Promise<void> {
    await refreshBattery()
    if (attempt.isOpen() && battery?.canNotify) await battery.listen(takeBattery).catch(() => {})
  }

  return {
    devType: profile.devType,
    connection,
    getState: () => ({ ...state }),
    isConnected: () => state.subscribed,
    setStatusDetail: (statusDetail) => change({ statusDetail }),
    setOnDisconnected(listener) {
      onDisconnected = listener
    },
    refreshBattery,
    disconnect: end,

    connect(deviceId, name = '', timeout = CONNECT_MS) {
      if (current?.deviceId === deviceId) return current.done
      end()
      const attempt: Attempt = {
        deviceId,
        name,
        connectedAt: 0,
        isOpen: () => attempt === current,
        lose: () => lose(attempt),
        stop: new AbortController(),
        done: Promise.resolve(false),
      }
      current = attempt
      change({ deviceId, name, connecting: true })
      attempt.done = connect(attempt, timeout)
      return attempt.done
    },
  }
}
