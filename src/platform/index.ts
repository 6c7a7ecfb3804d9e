/**
 * What a device gives the application, one service a member.
 *
 * Everything above calls through this object (`platform.storage.get(...)`) and keeps no reference to a single
 * function, because guards replace functions on it while the application runs. `browser/` fills it for the
 * real application, `testing.ts` for unit tests.
 */
import type { Component } from 'vue'

/** A value as JSON knows it. */
export type Json = string | number | boolean | null | Json[] | { [key: string]: Json }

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
}

/* ---- database ---------------------------------------------------------------------------------------- */

export type SqlInput = string | number | bigint | boolean | null | undefined
/** Whole numbers beyond 2^53 arrive as their exact text, so a server's long identifiers survive. */
export type SqlOutput = string | number | null | Uint8Array
export type Row = Record<string, SqlOutput>

export interface SqliteService {
  open(name: string, path: string): Promise<void>
  close(name: string): Promise<void>
  /** Runs one statement that gives rows. */
  query<T = Row>(name: string, sql: string, values?: readonly SqlInput[]): Promise<T[]>
  /** Runs one statement; resolves with the number of rows it changed. */
  run(name: string, sql: string, values?: readonly SqlInput[]): Promise<number>
  /** Runs one statement once for each list of values: all of them or none. */
  runMany(name: string, sql: string, valueLists: readonly (readonly SqlInput[])[]): Promise<number>
  exists(path: string): Promise<boolean>
  /** Writes a consistent copy over whatever is there; fails when the source can't be read as a database. */
  copy(fromPath: string, toPath: string): Promise<void>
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
  /** Offers the file to the person as a download; resolves with the name it got. */
  offerDownload(path: string, name: string): Promise<string>
}

/* ---- network ----------------------------------------------------------------------------------------- */

export interface HttpRequest {
  url: string
  method?: 'GET' | 'POST'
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

/**
 * Every status is a reply. No reply is a failure whose message contains "request:fail" (and "timeout"); an address
 * that our host doesn't allow is one that says so in words.
 */
export interface HttpService {
  request(request: HttpRequest): Promise<HttpReply>
}

/* ---- pages ------------------------------------------------------------------------------------------- */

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
  /** Bottom first. */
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

export interface Question {
  title: string
  content?: string
  /** "确定" when left out. */
  confirm?: string
  /** "取消" when left out; false leaves only the confirm button. */
  cancel?: string | false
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

export interface WaitingBox {
  title(text: string): void
  close(): void
}

export interface FeedbackService {
  toast(options: ToastOptions): void
  closeToast(): void
  /** True when the person confirmed. */
  ask(question: Question): Promise<boolean>
  /** The position of the chosen item, -1 when none was chosen. */
  choose(items: string[], title?: string): Promise<number>
  decide<Answer extends string>(decision: Decision<Answer>): Promise<Answer | 'cancel'>
  /** Covers the screen until closed; the title may change meanwhile. */
  wait(title: string): WaitingBox
}

/* ---- events ------------------------------------------------------------------------------------------ */

/** What is said to whoever listens, and what comes along with it. */
export interface AppEvents {
  /** Records have changed: lists load again. */
  refresh: { refresh: true }
  /** The doctor moves on to another of the resident's records: open record pages save themselves. */
  'app:saveCurrentForm': undefined
  /** A page's answer to that; `saved` is false when something keeps it from saving, and the doctor stays. */
  'app:savedCurrentForm': { page: OpenPage['key']; saved: boolean }
  /** A device has measured something. */
  getBleValue: { data: { devType: string; [value: string]: unknown } }
  appDebugToolsChanged: undefined
}

export interface Events<Payloads> {
  /** Answers the function that stops listening. */
  on<Name extends keyof Payloads>(name: Name, listener: (payload: Payloads[Name]) => void): () => void
  emit<Name extends keyof Payloads>(
    name: Name,
    ...payload: Payloads[Name] extends undefined ? [] : [Payloads[Name]]
  ): void
}

export type EventsService = Events<AppEvents>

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

export interface RuntimeService {
  systemInfo(): Promise<SystemInfo>
  versionName: string
  versionCode: number
  /** Answers the function that stops listening. */
  onShow(listener: () => void): () => void
  onHide(listener: () => void): () => void
  onResize(listener: () => void): () => void
  networkType(): 'none' | 'unknown' | 'wifi' | 'cellular'
  keepAwake(on: boolean): Promise<void>
  restart(): void
}

export interface Platform {
  storage: StorageService
  sqlite: SqliteService
  files: FilesService
  http: HttpService
  navigation: NavigationService
  feedback: FeedbackService
  events: EventsService
  runtime: RuntimeService
}

export const platform = {} as Platform

export function installPlatform(services: Partial<Platform>): void {
  Object.assign(platform, services)
}

/** How a page's component is fetched when the page is first opened. */
export type PageLoader = () => Promise<{ default: Component }>
