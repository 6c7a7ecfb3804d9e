/** The state of a device's connection as the doctor sees it, combined from its driver and its reconnector. */
import { type AppEvents, platform } from '@/platform'
import '../events'
import type { BleUiState, ConnectionStatus } from '../types'

/** Names of the events that report a connection state. */
export type StatusEventName = {
  [Name in keyof AppEvents]: AppEvents[Name] extends BleUiState ? Name : never
}[keyof AppEvents]

interface ConnectionFlags {
  bound: boolean
  connected: boolean
  subscribed: boolean
  connecting: boolean
  scanning: boolean
  /** The doctor has asked for the device. */
  retryMode: boolean
  /** The open page uses the device's readings. */
  pageActive: boolean
  /** The connection was lost seconds ago and is being restored. */
  justLost: boolean
  detail: string
}

/** Changes come in quick succession, so only the last one is emitted. */
const STATE_EMIT_DELAY_MS = 40

const STATUS_TEXTS: Readonly<Record<ConnectionStatus, string>> = {
  unbound: '未绑定设备',
  connected: '已连接',
  connecting: '连接中…',
  searching: '搜索中…',
  reconnecting: '重连中…',
  disconnected: '未连接',
}

function getConnectionStatus(flags: ConnectionFlags): ConnectionStatus {
  if (!flags.bound) return 'unbound'
  if (flags.connected && flags.subscribed) return 'connected'
  if (flags.connected || flags.connecting) return 'connecting'
  if (flags.scanning) return 'searching'
  return flags.retryMode || flags.pageActive || flags.justLost ? 'reconnecting' : 'disconnected'
}

function createUiState(flags: ConnectionFlags): BleUiState {
  const state = getConnectionStatus(flags)
  let text = STATUS_TEXTS[state]
  if (state === 'connecting' && flags.connected) text = '已连接，准备中…'
  else if (state !== 'connected' && state !== 'unbound') text = flags.detail || text
  return { state, text, retryMode: flags.retryMode }
}

export function createConnectionState(event: StatusEventName) {
  const flags: ConnectionFlags = {
    bound: false,
    connected: false,
    subscribed: false,
    connecting: false,
    scanning: false,
    retryMode: false,
    pageActive: false,
    justLost: false,
    detail: '',
  }
  let emitTimer: ReturnType<typeof setTimeout> | undefined
  const getUI = () => createUiState(flags)
  return {
    event,
    getUI,
    isPageActive: () => flags.pageActive,
    update(changes: Partial<ConnectionFlags>) {
      Object.assign(flags, changes)
      clearTimeout(emitTimer)
      emitTimer = setTimeout(() => platform.events.emit(event, getUI()), STATE_EMIT_DELAY_MS)
    },
  }
}

export type ConnectionState = ReturnType<typeof createConnectionState>
