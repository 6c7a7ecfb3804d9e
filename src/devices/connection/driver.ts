/** Connects to one device and subscribes to its measurements. Each device type adds a `DriverProfile`. */
import { type BluetoothConnection, type GattCharacteristic, type GattService, platform } from '@/platform'
import { findBatteryCharacteristic, readBatteryLevel } from '../gatt'
import type { ConnectableDeviceType, DeviceDriver, DriverState } from '../types'
import { type ConnectionState, createConnectionState, type StatusEventName } from './connection-state'
import { logDeviceEvent } from './diagnostics'
import { sleep, withTimeout } from './timing'

const CONNECT_TIMEOUT_MS = 10_000
/** Devices need a moment before a second attempt to connect, and before the first request. */
const RECONNECT_DELAY_MS = 800
const FIRST_REQUEST_DELAY_MS = 600

const SUBSCRIBE_TIMEOUT_MS = 4_000
const SUBSCRIBE_RETRY_DELAY_MS = 500
/** If subscribing still fails this long after connecting, the connection is closed. */
const SETUP_TIMEOUT_MS = 8_000

/** A connection to a device, as its driver sees it. */
export interface DeviceSession {
  deviceId: string
  name: string
  connectedAt: number
  /** False after the connection has ended or another device has been connected. Late messages are then ignored. */
  isOpen(): boolean
  /** Closes an unusable connection. The device is then connected again, as after a lost connection. */
  dropConnection(): void
}

/** The device can't measure what its type requires, so another attempt is pointless. */
export class WrongDeviceError extends Error {
  constructor(ability: string) {
    super(`这台设备没有${ability}测量功能`)
  }
}

export interface DriverProfile {
  devType: ConnectableDeviceType
  /** Emitted when the connection state changes. */
  status: StatusEventName
  /** Subscribes to the measurements. Throws `WrongDeviceError` if the device doesn't offer them. */
  subscribe(services: GattService[], session: DeviceSession): Promise<void>
  /** Runs when the connection or the battery level has changed. */
  onStateChange?(): void
}

/** A driver with the functions that the reconnector needs. */
export interface ManagedDriver extends DeviceDriver {
  devType: ConnectableDeviceType
  connectionState: ConnectionState
  /** Sets the listener for lost connections. It doesn't run after `disconnect`. */
  setOnDisconnected(listener: () => void): void
}

/** An attempt to connect, and then the connection itself. */
interface ConnectionAttempt extends DeviceSession {
  abortController: AbortController
  connection?: BluetoothConnection
  whenConnected: Promise<boolean>
}

export function createDriver(profile: DriverProfile): ManagedDriver {
  const connectionState = createConnectionState(profile.status)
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
  let currentAttempt: ConnectionAttempt | undefined
  let batteryCharacteristic: GattCharacteristic | undefined
  let onDisconnected = () => {}

  function updateState(changes: Partial<DriverState>): void {
    Object.assign(state, changes)
    const { connected, subscribed, connecting, statusDetail: detail } = state
    connectionState.update({ connected, subscribed, connecting, detail })
    profile.onStateChange?.()
  }

  function disconnect(): void {
    if (!currentAttempt) return
    const { abortController, connection } = currentAttempt
    currentAttempt = undefined
    batteryCharacteristic = undefined
    abortController.abort(new Error('已停止连接'))
    connection?.close()
    updateState({ connected: false, subscribed: false, connecting: false, battery: null, connectedAt: 0 })
  }

  function onConnectionLost(attempt: ConnectionAttempt): void {
    if (!attempt.isOpen()) return
    logDeviceEvent(profile.devType, 'disconnected', attempt.name)
    disconnect()
    onDisconnected()
  }

  async function openConnection(attempt: ConnectionAttempt, timeout: number): Promise<BluetoothConnection> {
    const { signal } = attempt.abortController
    const connectOnce = () =>
      platform.bluetooth.connect(attempt.deviceId, () => onConnectionLost(attempt), signal)
    const timer = setTimeout(
      () => attempt.abortController.abort(new Error('连接超时，请靠近设备后重试')),
      timeout,
    )
    try {
      return await connectOnce().catch(async (error) => {
        await sleep(RECONNECT_DELAY_MS)
        if (signal.aborted) throw error
        return connectOnce()
      })
    } finally {
      clearTimeout(timer)
    }
  }

  async function subscribeOnce(attempt: ConnectionAttempt, connection: BluetoothConnection): Promise<void> {
    const services = await connection.services()
    if (!attempt.isOpen()) return
    await profile.subscribe(services, attempt)
    batteryCharacteristic = findBatteryCharacteristic(services)
  }

  async function subscribeWithRetries(
    attempt: ConnectionAttempt,
    connection: BluetoothConnection,
  ): Promise<void> {
    await sleep(FIRST_REQUEST_DELAY_MS)
    while (attempt.isOpen()) {
      try {
        return await withTimeout(
          SUBSCRIBE_TIMEOUT_MS,
          subscribeOnce(attempt, connection),
          '设备没有回应，请重新打开设备后重试',
        )
      } catch (error) {
        logDeviceEvent(profile.devType, 'no-values', error)
        if (Date.now() - attempt.connectedAt > SETUP_TIMEOUT_MS) throw error
        await sleep(SUBSCRIBE_RETRY_DELAY_MS)
      }
    }
  }

  async function connectAndSubscribe(attempt: ConnectionAttempt, timeout: number): Promise<boolean> {
    try {
      const connection = await openConnection(attempt, timeout)
      if (!attempt.isOpen()) {
        connection.close()
        return false
      }
      attempt.connection = connection
      attempt.connectedAt = Date.now()
      updateState({ connected: true, connecting: false, connectedAt: attempt.connectedAt })
      await subscribeWithRetries(attempt, connection)
      if (!attempt.isOpen()) return false
      logDeviceEvent(profile.devType, 'connected', attempt.name)
      updateState({ subscribed: true })
      void subscribeToBattery(attempt)
      return true
    } catch (error) {
      if (!attempt.isOpen()) return false
      disconnect()
      throw error
    }
  }

  function onBatteryLevel(bytes: Uint8Array): void {
    const level = readBatteryLevel(bytes)
    if (state.connected && level !== undefined) updateState({ battery: level })
  }

  async function refreshBattery(): Promise<void> {
    try {
      if (batteryCharacteristic?.canRead) onBatteryLevel(await batteryCharacteristic.read())
    } catch (error) {
      logDeviceEvent(profile.devType, 'no-battery-level', error)
    }
  }

  async function subscribeToBattery(attempt: ConnectionAttempt): Promise<void> {
    await refreshBattery()
    if (attempt.isOpen() && batteryCharacteristic?.canNotify)
      await batteryCharacteristic.listen(onBatteryLevel).catch(() => {})
  }

  return {
    devType: profile.devType,
    connectionState,
    getState: () => ({ ...state }),
    isConnected: () => state.subscribed,
    setStatusDetail: (statusDetail) => updateState({ statusDetail }),
    setOnDisconnected(listener) {
      onDisconnected = listener
    },
    refreshBattery,
    disconnect,

    connect(deviceId, name = '', timeout = CONNECT_TIMEOUT_MS) {
      if (currentAttempt?.deviceId === deviceId) return currentAttempt.whenConnected
      disconnect()
      const attempt: ConnectionAttempt = {
        deviceId,
        name,
        connectedAt: 0,
        isOpen: () => attempt === currentAttempt,
        dropConnection: () => onConnectionLost(attempt),
        abortController: new AbortController(),
        whenConnected: Promise.resolve(false),
      }
      currentAttempt = attempt
      updateState({ deviceId, name, connecting: true })
      attempt.whenConnected = connectAndSubscribe(attempt, timeout)
      return attempt.whenConnected
    },
  }
}
