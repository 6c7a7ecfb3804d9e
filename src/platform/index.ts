/**
 * What a device gives the application, one service a member.
 *
 * Everything above calls through this object (`platform.storage.get(...)`) and keeps no reference to a single
 * function, because guards replace functions on it while the application runs. `browser/` fills it for the
 * real application, `testing.ts` for unit tests.
 */
import type { Component } from 'vue'

/** A value as JSON knows it. */
export type JsonValue = string | number | boolean | null | JsonValue[] | { [key: string]: JsonValue }

/* ---- key-value storage ------------------------------------------------------------------------------- */

export interface StorageService {
  /** The stored value as it was stored, `undefined` when the key is absent. */
  get(key: string): unknown
  /** Texts and JSON values. Kept in memory at once, written to the device right behind. */
  set(key: string, value: unknown): void
  remove(key: string): void
  keys(): string[]
  /** Resolves when everything set so far is on the device. */
  flush(): Promise<void>
  /** Asks the browser to clear nothing of the application when the device runs short of space; whether it promises that. */
  persist(): Promise<boolean>
  /** What the whole application takes up on the device, its database and files included. */
  usedBytes(): Promise<number>
  /** What the browser promises to it besides. The device may have less. */
  freeBytes(): Promise<number>
}

/* ---- database ---------------------------------------------------------------------------------------- */

export type SqlInput = string | number | bigint | boolean | null | undefined
/** Whole numbers beyond 2^53 arrive as their exact text, so a server's long identifiers survive. */
export type SqlOutput = string | number | null | Uint8Array
export type SqlRow = Record<string, SqlOutput>

/** Where a database is found again whose own name was lost to damage. */
export const NAMELESS_DATABASE = 'nameless.db'

/** A form fits into one page. Databases made with smaller ones get these when they are compacted. */
export const DATABASE_PAGE_SIZE = 32_768

/** What a sound database says of itself: its tables, indexes and triggers, and where each of them begins. */
export interface DatabaseStructure {
  pageSize: number
  definitions: { type: string; name: string; rootPage: number; sql: string }[]
}

export interface SqliteService {
  open(name: string, path: string): Promise<void>
  close(name: string): Promise<void>
  /** Runs one statement that gives rows. */
  query<T = SqlRow>(name: string, sql: string, values?: readonly SqlInput[]): Promise<T[]>
  /** Runs one statement; resolves with the number of rows it changed. */
  run(name: string, sql: string, values?: readonly SqlInput[]): Promise<number>
  /** Runs one statement once for each list of values: all of them or none. */
  runMany(name: string, sql: string, valueLists: readonly (readonly SqlInput[])[]): Promise<number>
  exists(path: string): Promise<boolean>
  /** Writes a consistent copy over whatever is there; fails when the source can't be read as a database. */
  copy(fromPath: string, toPath: string): Promise<void>
  /**
   * Writes what can still be read of a damaged file over whatever is there; answers how many rows that were. The
   * structure from before the damage takes the place of what the file can't say of itself any more.
   */
  salvage(fromPath: string, toPath: string, structure?: DatabaseStructure): Promise<number>
  /** A missing file is fine. */
  remove(path: string): Promise<void>
  /** Puts a database file, damaged or not, byte for byte into the documents folder. */
  saveToDocuments(path: string, documentPath: string): Promise<void>
}

/* ---- files ------------------------------------------------------------------------------------------- */

export interface FileEntry {
  name: string
  size: number
}

/** Paths are relative to the private documents folder: `applog/app-2026-05-01.log`. Folders appear as needed. */
export interface FilesService {
  /** The files (not folders) of a folder; none when it doesn't exist. */
  list(folder: string): Promise<FileEntry[]>
  /** In bytes, `undefined` when the file doesn't exist. */
  size(path: string): Promise<number | undefined>
  readText(path: string): Promise<string>
  /** Writes at the end of the file, which is created when missing. */
  append(path: string, text: string): Promise<void>
  move(from: string, to: string): Promise<void>
  remove(path: string): Promise<void>
  /** In all folders. */
  removeAll(): Promise<void>
  /** Offers the file to the person as a download; resolves with the name it got. */
  offerDownload(path: string, name: string): Promise<string>
}

/* ---- network ----------------------------------------------------------------------------------------- */

export interface HttpRequest {
  url: string
  method?: 'GET' | 'POST' | 'PUT'
  /** Sent as JSON. */
  body?: unknown
  headers?: Record<string, string>
  /** Milliseconds; the application's usual limit when left out. */
  timeout?: number
}

export interface HttpReply {
  status: number
  /** Parsed JSON, in which whole numbers beyond 2^53 are exact texts; the plain text when it isn't JSON. */
  data: unknown
}

/** The server can't have seen the request. After any other failure it may have done what it was asked. */
export class NotSentError extends Error {}

/**
 * Every status is a reply. No reply is a failure whose message contains "request:fail" (and "timeout"); what our host
 * doesn't pass on, because of its address or its size, is one that says so in words.
 */
export interface HttpService {
  request(request: HttpRequest): Promise<HttpReply>
  /** A picture as a data address, which shows without a network, too. */
  picture(url: string): Promise<string>
}

/* ---- pages ------------------------------------------------------------------------------------------- */

/** How a page's component is fetched when the page is first opened. */
export type PageLoader = () => Promise<{ default: Component }>

export type PageQuery = Record<string, unknown>

export interface OpenPage {
  /** Differs for two openings of the same page. */
  key: number
  /** Without a leading slash: `pages/index/index`. */
  route: string
  query: PageQuery
}

export interface PageHooks {
  show?: () => void
  hide?: () => void
  unload?: () => void
  /** Answers true when the page has dealt with the back key itself. */
  backPress?: (from: 'backbutton' | 'navigateBack') => boolean
}

/**
 * A stack of pages that stay alive; only the top one is visible. Addresses begin with a slash and may carry a
 * query; whole records are handed over in `params`, which never leave memory. A promise resolves when the new
 * page is on top and fails with "… is not found" for an address that no page has.
 */
export interface NavigationService {
  open(address: string, params?: PageQuery): Promise<void>
  replace(address: string, params?: PageQuery): Promise<void>
  relaunch(address: string, params?: PageQuery): Promise<void>
  back(delta?: number): Promise<void>
  /** Bottom first. What is computed from it follows every move. */
  pages(): OpenPage[]
}

/* ---- messages and questions -------------------------------------------------------------------------- */

export interface ToastOptions {
  text: string
  duration?: number
  icon?: 'none' | 'success' | 'error'
  /** Blocks the screen while it shows. */
  mask?: boolean
  tone?: 'default' | 'warning'
}

export interface ConfirmOptions {
  title: string
  content?: string
  /** "确定" when left out. */
  confirm?: string
  /** "取消" when left out; false leaves only the confirm button. */
  cancel?: string | false
  /** Something is lost when the person confirms: the button is red. */
  destroys?: boolean
}

/** A question with more than two ways on, each explained. */
export interface Decision<Answer extends string = string> {
  badge?: string
  title: string
  content?: string
  options: { answer: Answer; label: string; tip?: string; tone?: 'primary' | 'warning' }[]
  /** "取消" when left out. */
  cancel?: string
}

const SHORTEST_TOAST_MS = 2000
const LONGEST_TOAST_MS = 10_000
/** Who looks at the foot of the page has to notice it first. */
const READING_MS_PER_SIGN = 200

/** For how long a message stays that isn't closed before. */
export const getToastDuration = ({ text, duration }: ToastOptions): number =>
  duration ?? Math.min(Math.max(SHORTEST_TOAST_MS, text.length * READING_MS_PER_SIGN), LONGEST_TOAST_MS)

export interface LoadingMask {
  title(text: string): void
  close(): void
}

export interface FeedbackService {
  toast(options: ToastOptions): void
  closeToast(): void
  /** What the message on the screen says. A question closes it. */
  shownToast(): string | undefined
  /** True when the person confirmed. */
  ask(question: ConfirmOptions): Promise<boolean>
  /** The position of the chosen item, -1 when none was chosen. */
  choose(items: string[], title?: string): Promise<number>
  decide<Answer extends string>(decision: Decision<Answer>): Promise<Answer | 'cancel'>
  /** Covers the screen until closed; the title may change meanwhile. */
  wait(title: string): LoadingMask
}

/* ---- events ------------------------------------------------------------------------------------------ */

/** What is said to whoever listens, and what comes along with it. `src/devices/events.ts` adds those of devices. */
export interface AppEvents {
  /** Records have changed: lists load again. `saved` is the ID number of whoever's record was just saved. */
  refresh: { refresh: true; saved?: string }
  /** The doctor moves on to another of the resident's records: open record pages save themselves. */
  'app:saveCurrentForm': undefined
  /** A page's answer to that; `saved` is false when something keeps it from saving, and the doctor stays. */
  'app:savedCurrentForm': { page: OpenPage['key']; saved: boolean }
  /** The doctor doesn't want something that was unsaved: no copy of it stays. */
  'app:givenUp': undefined
  /** The archive that the page below had asked for is there. */
  infoTofamilySign: { certNumId: string; residentName: string }
  appDebugToolsChanged: undefined
  /** Nobody needs it any more, neither what was drawn nor what it was given. */
  pageClosed: { instance: object; page: OpenPage }
}

export interface EventEmitter<Payloads> {
  /** Answers the function that stops listening. */
  on<Name extends keyof Payloads>(name: Name, listener: (payload: Payloads[Name]) => void): () => void
  emit<Name extends keyof Payloads>(
    name: Name,
    ...payload: Payloads[Name] extends undefined ? [] : [Payloads[Name]]
  ): void
}

export type EventsService = EventEmitter<AppEvents>

/* ---- Bluetooth --------------------------------------------------------------------------------------- */

export interface BluetoothPeripheral {
  /** Stands for one device in this application for as long as the browser remembers the choice. Not its address. */
  id: string
  /** As the device calls itself, empty when it doesn't. */
  name: string
}

/** Which devices the person is offered, and what is going to be used of the chosen one. */
export interface BluetoothRequest {
  /** One of these services or beginnings of a name is enough; with neither, every device nearby is offered. */
  services?: readonly string[]
  names?: readonly string[]
  /** All services that will ever be needed: a browser hides the others for good. */
  use: readonly string[]
}

export interface GattCharacteristic {
  uuid: string
  canRead: boolean
  canWrite: boolean
  /** By notifications or by indications, which make no difference here. */
  canNotify: boolean
  read(): Promise<Uint8Array>
  write(bytes: readonly number[]): Promise<void>
  /** Resolves when the device has agreed to report. There is one listener: a second takes the place of the first. */
  listen(heard: (bytes: Uint8Array) => void): Promise<void>
  /** Stops the reports and starts them anew, for the same listener. After a failure there may be none any more. */
  listenAgain(): Promise<void>
}

export interface GattService {
  uuid: string
  characteristics: GattCharacteristic[]
}

/** One connection. After a new one has been made, an old one reports nothing any more. */
export interface BluetoothConnection {
  services(): Promise<GattService[]>
  close(): void
}

/**
 * Devices with Bluetooth Low Energy. A browser shows us only devices that the person has chosen in its own window.
 * UUIDs are whole and in small letters. Failures say in words what the doctor can do.
 */
export interface BluetoothService {
  /** `off` also stands for a device without Bluetooth: a browser doesn't tell the two apart. */
  state(): Promise<'on' | 'off' | 'unsupported'>
  /** Opens the browser's window, which it allows only right after a tap. Nothing when the person chose nothing. */
  choose(request: BluetoothRequest): Promise<BluetoothPeripheral | undefined>
  /** The devices that can be connected without asking. Many browsers forget them when the application closes. */
  chosen(): Promise<BluetoothPeripheral[]>
  /** From then on the device must be chosen again. */
  forget(id: string): Promise<void>
  /**
   * Reports chosen devices each time they are heard nearby. Answers the function that stops, or nothing where the
   * browser can't hear devices; connecting is then the only way to find out whether one is there.
   */
  hear(heard: (device: BluetoothPeripheral) => void): Promise<(() => void) | undefined>
  /** May take very long for an absent device; the signal ends the attempt. `dropped` runs when the link is lost, not when we close it. */
  connect(id: string, dropped: () => void, signal: AbortSignal): Promise<BluetoothConnection>
}

/* ---- codes on paper ---------------------------------------------------------------------------------- */

export interface ScannedCode {
  scanType: 'QRCODE' | 'CODE128'
  scanValue: string
}

export interface ScannerService {
  /**
   * Shows in the element what the camera sees until there is a code in it; nothing when the signal ends it. Failures say
   * in words what the doctor can do.
   */
  scan(video: HTMLVideoElement, signal: AbortSignal): Promise<ScannedCode | undefined>
}

/* ---- the running application ------------------------------------------------------------------------- */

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

/** Of the application's scripts. Browsers round it, and read it anew only every few minutes. */
export interface ScriptMemory {
  usedBytes: number
  limitBytes: number
}

export interface RuntimeService {
  systemInfo(): Promise<SystemInfo>
  versionName: string
  versionCode: number
  /** Nothing where the browser doesn't tell. */
  scriptMemory(): ScriptMemory | undefined
  isShown(): boolean
  /** Answers the function that stops listening. */
  onShow(listener: () => void): () => void
  onHide(listener: () => void): () => void
  onResize(listener: () => void): () => void
  networkType(): 'none' | 'unknown' | 'wifi' | 'cellular'
  /** The screen stays on until all who need that have ended it. Answers what ends it. */
  keepAwake(): () => void
  /** Whoever closes or reloads the application while this is needed is asked first. Answers what ends it. */
  askBeforeClosing(isNeeded: () => boolean): () => void
  /** Whoever has confirmed already what ends with it isn't asked again. */
  restart(isConfirmed?: boolean): void
  /** To where the person can paste it from. */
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
