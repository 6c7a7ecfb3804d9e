/** What people are told of one connection, made from what its driver and its reconnecting know. */
import { type AppEvents, platform } from '@/platform'
import '../events'
import type { BleUiState, LinkState } from '../types'

export type StatusEvent = {
  [Name in keyof AppEvents]: AppEvents[Name] extends BleUiState ? Name : never
}[keyof AppEvents]

interface LinkFlags {
  bound: boolean
  connected: boolean
  subscribed: boolean
  connecting: boolean
  scanning: boolean
  /** The doctor has asked for the device. */
  retryMode: boolean
  /** The open page takes its readings. */
  pageActive: boolean
  /** It went away a moment ago, and is called back at once. */
  justLost: boolean
  detail: string
}

/** Changes come in bursts; people see only where a burst ends. */
const SETTLE_MS = 40

const WORDS: Readonly<Record<LinkState, string>> = {
  unbound: '未绑定设备',
  connected: '已连接',
  connecting: '连接中…',
  searching: '搜索中…',
  reconnecting: '重连中…',
  disconnected: '未连接',
}

function stateOf(flags: LinkFlags): LinkState {
  if (!flags.bound) return 'unbound'
  if (flags.connected && flags.subscribed) return 'connected'
  if (flags.connected || flags.connecting) return 'connecting'
  if (flags.scanning) return 'searching'
  return flags.retryMode || flags.pageActive || flags.justLost ? 'reconnecting' : 'disconnected'
}

function describe(flags: LinkFlags): BleUiState {
  const state = stateOf(flags)
  let text = WORDS[state]
  if (state === 'connecting' && flags.connected) text = '已连接，准备中…'
  else if (state !== 'connected' && state !== 'unbound') text = flags.detail || text
  return { state, text, retryMode: flags.retryMode }
}

export function createConnectionState(event: StatusEvent) {
  const flags: LinkFlags = {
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
  let timer: ReturnType<typeof setTimeout> | undefined
  const getUI = () => describe(flags)
  return {
    event,
    getUI,
    isPageActive: () => flags.pageActive,
    update(changes: Partial<LinkFlags>) {
      Object.assign(flags, changes)
      clearTimeout(timer)
      timer = setTimeout(() => platform.events.emit(event, getUI()), SETTLE_MS)
    },
  }
}

export type ConnectionState = ReturnType<typeof createConnectionState>
