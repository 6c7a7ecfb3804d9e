/**
 * The services that the application needs from the device, such as storage, database and Bluetooth.
 *
 * Call them through `platform` each time (`platform.storage.get(...)`) and never keep a reference to a single function:
 * guards replace functions at runtime. `browser/` installs the services for the application, `testing.ts` those for unit
 * tests.
 */
import type { Component } from 'vue'

export type JsonValue = string | number | boolean | null | JsonValue[] | { [key: string]: JsonValue }

export interface StorageService {
  /** Returns undefined for a missing key. */
  get(key: string): unknown
  /** Stores a text or a JSON value: in memory at once, and on the device soon after. */
  set(key: string, value: unknown): void
  remove(key: string): void
  keys(): string[]
  /** Resolves when all changes are stored on the device. Fails if the device refuses them. */
  flush(): Promise<void>
  /** Asks the browser never to delete the application's data to free space. Resolves with true if it agrees. */
  persist(): Promise<boolean>
  /** Returns the space that the application takes up on the device, database and files included. */
  usedBytes(): Promise<number>
  /** Returns the space that the browser still grants the application. The device may have less. */
  freeBytes(): Promise<number>
}

export type SqlInput = string | number | bigint | boolean | null | undefined
/** Integers beyond 2^53 arrive as text, so that the servers' long identifiers keep all digits. */
export type SqlOutput = string | number | null | Uint8Array
export type SqlRow = Record<string, SqlOutput>

/** File name that a database gets when damage has made its own name unreadable. */
export const NAMELESS_DATABASE_PATH = 'nameless.db'

/** In bytes. Large enough for one form. Older databases get this page size when they are compacted. */
export const DATABASE_PAGE_SIZE = 32_768

/** The tables, indexes and triggers of an undamaged database, and the page at which each begins. */
export interface DatabaseStructure {
  pageSize: number
  definitions: { type: string; name: string; rootPage: number; sql: string }[]
}

export interface SqliteService {
  open(name: string, path: string): Promise<void>
  close(name: string): Promise<void>
  query<T = SqlRow>(name: string, sql: string, values?: readonly SqlInput[]): Promise<T[]>
  /** Runs one statement and returns the number of changed rows. */
  run(name: string, sql: string, values?: readonly SqlInput[]): Promise<number>
  /**
   * Runs one statement for each list of values and returns the number of changed rows. If one run fails, all are undone.
   */
  runMany(name: string, sql: string, valueLists: readonly (readonly SqlInput[])[]): Promise<number>
  exists(path: string): Promise<boolean>
  /** Replaces the target with a consistent copy. Fails if the source isn't a readable database. */
  copy(fromPath: string, toPath: string): Promise<void>
  /**
   * Replaces the target with a new database that contains all readable rows of a damaged one. Returns their number.
   * `structure`, saved before the damage, supplies definitions that the file has lost.
   */
  salvage(fromPath: string, toPath: string, structure?: DatabaseStructure): Promise<number>
  /** Does nothing if the file is missing. */
  remove(path: string): Promise<void>
  /** Copies a database file, even a damaged one, byte for byte into the documents folder. */
  saveToDocuments(path: string, documentPath: string): Promise<void>
}

export interface FileEntry {
  name: string
  size: number
}

/**
 * Paths are relative to the private documents folder, such as `applog/app-2026-05-01.log`. Missing folders are created.
 */
export interface FilesService {
  /** Returns the files of a folder, without subfolders. A missing folder counts as empty. */
  list(folder: string): Promise<FileEntry[]>
  /** In bytes. Undefined if the file doesn't exist. */
  size(path: string): Promise<number | undefined>
  readText(path: string): Promise<string>
  /** Creates the file if it is missing. */
  append(path: string, text: string): Promise<void>
  move(from: string, to: string): Promise<void>
  remove(path: string): Promise<void>
  /** Deletes the files of all folders. */
  removeAll(): Promise<void>
  /** Starts a download in the browser. Resolves with the name of the downloaded file. */
  offerDownload(path: string, name: string): Promise<string>
}

export interface HttpRequest {
  url: string
  method?: 'GET' | 'POST' | 'PUT'
  /** Sent as JSON. */
  body?: unknown
  headers?: Record<string, string>
  /** How long to wait without receiving any data, in milliseconds. Two minutes by default. */
  timeout?: number
}

export interface HttpReply {
  status: number
  /** Parsed JSON, with integers beyond 2^53 as text. The plain text if it isn't JSON. */
  data: unknown
}

/** The request can't have reached the server. After any other error the server may have processed it. */
export class NotSentError extends Error {}

/**
 * Resolves with a reply for every HTTP status. Without a reply, requests fail with "request:fail" in the message, and
 * "timeout" if it took too long. If the host refuses to forward a request, the message tells the doctor why.
 */
export interface HttpService {
  request(request: HttpRequest): Promise<HttpReply>
  /** Downloads a picture as a data URL, which can be shown offline, too. */
  picture(url: string): Promise<string>
}

/** Imports a page's component when the page is first opened. */
export type PageLoader = () => Promise<{ default: Component }>

export type PageQuery = Record<string, unknown>

export interface OpenPage {
  /** Unique for each opening, even of the same page. */
  key: number
  /** Without a leading slash: `pages/index/index`. */
  route: string
  query: PageQuery
}

export interface PageHooks {
  show?: () => void
  hide?: () => void
  unload?: () => void
  /** Returns true if the page has handled the step back itself. */
  backPress?: (from: 'backbutton' | 'navigateBack') => boolean
}

/**
 * The stack of open pages. Only the top one is visible, but all stay alive. Addresses begin with a slash and may have a
 * query. Whole records are passed in `params`, which stay in memory. Promises resolve when the new page is on top, and
 * fail with "… is not found" for an unknown address.
 */
export interface NavigationService {
  open(address: string, params?: PageQuery): Promise<void>
  replace(address: string, params?: PageQuery): Promise<void>
  relaunch(address: string, params?: PageQuery): Promise<void>
  back(delta?: number): Promise<void>
  /** Returns the open pages from bottom to top. Reactive. */
  pages(): OpenPage[]
}

export interface ToastOptions {
  text: string
  duration?: number
  icon?: 'none' | 'success' | 'error'
  /** Blocks the page while the message is visible. */
  mask?: boolean
  tone?: 'default' | 'warning'
}

export interface ConfirmOptions {
  title: string
  content?: string
  /** Defaults to "确定". */
  confirm?: string
  /** Defaults to "取消". False hides the cancel button. */
  cancel?: string | false
  /** Makes the confirm button red, as a warning that something will be deleted or discarded. */
  destroys?: boolean
}

/** A question with several options, each with its explanation. */
export interface DecisionQuestion<Answer extends string = string> {
  badge?: string
  title: string
  content?: string
  options: { answer: Answer; label: string; tip?: string; tone?: 'primary' | 'warning' }[]
  /** Defaults to "取消". */
  cancel?: string
}

const MIN_TOAST_MS = 2000
const MAX_TOAST_MS = 10_000
/** Long enough for a doctor who is looking at another part of the page. */
const READING_MS_PER_CHARACTER = 200

/** Returns milliseconds: more for longer texts, unless the caller sets the duration. */
export const getToastDuration = ({ text, duration }: ToastOptions): number =>
  duration ?? Math.min(Math.max(MIN_TOAST_MS, text.length * READING_MS_PER_CHARACTER), MAX_TOAST_MS)

export interface LoadingMask {
  title(text: string): void
  close(): void
}

export interface FeedbackService {
  toast(options: ToastOptions): void
  closeToast(): void
  /** Returns the text of the visible message, if there is one. */
  shownToast(): string | undefined
  /** Resolves with true if the doctor confirms. */
  ask(question: ConfirmOptions): Promise<boolean>
  /** Resolves with the index of the selected item, or -1 if the doctor cancels. */
  choose(items: string[], title?: string): Promise<number>
  decide<Answer extends string>(decision: DecisionQuestion<Answer>): Promise<Answer | 'cancel'>
  /** Shows the loading mask until the returned `close` is called. */
  wait(title: string): LoadingMask
}

/**
 * Events between parts of the application, each with its payload. `src/devices/events.ts` adds those of measuring
 * devices.
 */
export interface AppEvents {
  /** Records have changed, so lists reload. `saved` is the ID number of the resident whose record was just saved. */
  refresh: { refresh: true; saved?: string }
  /** Asks the open record page to save itself, because the doctor switches to another record of the resident. */
  'app:saveCurrentForm': undefined
  /** The page's reply to `app:saveCurrentForm`. If `saved` is false, the doctor stays on the page. */
  'app:savedCurrentForm': { page: OpenPage['key']; saved: boolean }
  /** The doctor has discarded changes, so open forms update the backup of their unsaved content. */
  'app:givenUp': undefined
  /** A new archive was saved, and the page below can continue with this resident. */
  infoTofamilySign: { certNumId: string; residentName: string }
  appDebugToolsChanged: undefined
  /** A page was closed. The leak check watches whether its component instance and its data are released. */
  pageClosed: { instance: object; page: OpenPage }
}

export interface EventEmitter<Payloads> {
  /** Returns the function that removes the listener. */
  on<Name extends keyof Payloads>(name: Name, listener: (payload: Payloads[Name]) => void): () => void
  emit<Name extends keyof Payloads>(
    name: Name,
    ...payload: Payloads[Name] extends undefined ? [] : [Payloads[Name]]
  ): void
}

export type EventsService = EventEmitter<AppEvents>

export interface BluetoothPeripheral {
  /** Chosen by the browser, and valid as long as the browser remembers the device. Not the Bluetooth address. */
  id: string
  /** The name that the device reports, or an empty text. */
  name: string
}

/** Limits which devices the browser offers to the doctor, and which of their services the application may use. */
export interface DeviceSelectionOptions {
  /** Devices with one of these services or name prefixes are offered. Without both lists, all devices are. */
  services?: readonly string[]
  names?: readonly string[]
  /**
   * All services that the application needs. The browser blocks the others until the doctor selects the device again.
   */
  use: readonly string[]
}

export interface GattCharacteristic {
  uuid: string
  canRead: boolean
  canWrite: boolean
  /** Supports notifications or indications. */
  canNotify: boolean
  read(): Promise<Uint8Array>
  write(bytes: readonly number[]): Promise<void>
  /** Starts the notifications and resolves when the device has confirmed. A second listener replaces the first. */
  listen(onData: (bytes: Uint8Array) => void): Promise<void>
  /** Stops and restarts the notifications for the same listener. After an error they may stay off. */
  listenAgain(): Promise<void>
}

export interface GattService {
  uuid: string
  characteristics: GattCharacteristic[]
}

/** A connection stops reporting values once a newer one to the same device exists. */
export interface BluetoothConnection {
  services(): Promise<GattService[]>
  close(): void
}

/**
 * Bluetooth Low Energy devices. Browsers allow access only to those that the doctor has selected in the browser's own
 * dialog. UUIDs are complete and in lower case. Error messages tell the doctor what to do.
 */
export interface BluetoothService {
  /** `off` means that the device has no Bluetooth. Browsers don't report whether it is switched off. */
  state(): Promise<'on' | 'off' | 'unsupported'>
  /** Opens the browser's dialog, which is allowed only right after a tap. Returns undefined if the doctor cancels. */
  choose(request: DeviceSelectionOptions): Promise<BluetoothPeripheral | undefined>
  /**
   * Returns the devices that can be connected without asking the doctor. Many browsers forget them when the application
   * closes.
   */
  chosen(): Promise<BluetoothPeripheral[]>
  /** Makes the browser forget the device, so that the doctor has to select it again. */
  forget(id: string): Promise<void>
  /**
   * Reports selected devices each time they advertise nearby. Returns the function that stops this, or undefined if the
   * browser doesn't support it. Then only an attempt to connect shows whether a device is there.
   */
  hear(onDevice: (device: BluetoothPeripheral) => void): Promise<(() => void) | undefined>
  /**
   * May take very long if the device is away; `signal` ends the attempt. `onDisconnect` runs when the connection is
   * lost, but not after `close`.
   */
  connect(id: string, onDisconnect: () => void, signal: AbortSignal): Promise<BluetoothConnection>
}

export interface ScannedCode {
  scanType: 'QRCODE' | 'CODE128'
  scanValue: string
}

export interface ScannerService {
  /**
   * Shows the camera picture in `video` until it contains a code. Returns undefined if `signal` ends the scan. Error
   * messages tell the doctor what to do.
   */
  scan(video: HTMLVideoElement, signal: AbortSignal): Promise<ScannedCode | undefined>
}

export interface SystemInfo {
  platform: string
  brand: string
  model: string
  deviceModel: string
  deviceId: string
  system: string
  version: string
  windowWidth: number
  windowHeight: number
  safeAreaInsets: { top: number; bottom: number }
}

/** The JavaScript heap. Browsers round the numbers and update them only every few minutes. */
export interface ScriptMemory {
  usedBytes: number
  limitBytes: number
}

export interface RuntimeService {
  systemInfo(): Promise<SystemInfo>
  versionName: string
  versionCode: number
  /** Returns undefined if the browser doesn't report it. */
  scriptMemory(): ScriptMemory | undefined
  isShown(): boolean
  /** Returns the function that removes the listener. */
  onShow(listener: () => void): () => void
  onHide(listener: () => void): () => void
  onResize(listener: () => void): () => void
  networkType(): 'none' | 'unknown' | 'wifi' | 'cellular'
  /** Keeps the screen on until the returned function is called. With several callers, until each has called its own. */
  keepAwake(): () => void
  /**
   * Makes the browser ask before the application is closed or reloaded while `isNeeded` returns true. Returns the
   * function that ends this.
   */
  askBeforeClosing(isNeeded: () => boolean): () => void
  /** Reloads the application. `isConfirmed` skips the browser's question about unsaved changes. */
  restart(isConfirmed?: boolean): void
  /** Copies the text to the clipboard. */
  copy(text: string): Promise<void>
}

export interface Platform {
  storage: StorageService
  sqlite: SqliteService
  files: FilesService
  http: HttpService
  navigation: NavigationService
  feedback: FeedbackService
  events: EventsService
  bluetooth: BluetoothService
  scanner: ScannerService
  runtime: RuntimeService
}

export const platform = {} as Platform

export function installPlatform(services: Partial<Platform>): void {
  Object.assign(platform, services)
}
