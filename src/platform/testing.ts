/** A device in memory for unit tests: the real SQLite engine, storage and files that vanish with the test. */
import sqlite3InitModule, { type Database } from '@sqlite.org/sqlite-wasm'
import { shallowReactive } from 'vue'
import { normalizePagePath, parseAddress } from './address'
import { createStorageValues } from './browser/storage'
import { createEventEmitter } from './events'
import {
  type ConfirmOptions,
  type Decision,
  type FeedbackService,
  type FilesService,
  type HttpReply,
  type HttpRequest,
  installPlatform,
  type NavigationService,
  type OpenPage,
  type SqliteService,
  type SqlRow,
  type StorageService,
} from './index'
import { getRawFile, queryRows, runStatement } from './sqlite-engine'
import { copyReadableRows } from './sqlite-salvage'
import { createScriptedBluetooth } from './testing-bluetooth'

const sqlite3 = await sqlite3InitModule()

const memoryStorage = (): StorageService => ({
  ...createStorageValues(),
  flush: async () => {},
  persist: async () => true,
  usedBytes: async () => 0,
  freeBytes: async () => Infinity,
})

/** Each test platform has a disk of its own, so tests can't see each other's databases. */
function memorySqlite(disk: string, documents: Map<string, string>): SqliteService {
  const open = new Map<string, Database>()
  /** Path to the engine's own file name; a removed path gets a new one when it is used again. */
  const files = new Map<string, string>()
  const fileName = (path: string) => {
    const known = files.get(path)
    if (known) return known
    const name = `/${disk}-${++fileCount}.db`
    files.set(path, name)
    return name
  }
  const database = (name: string) => {
    const db = open.get(name)
    if (!db) throw new Error(`database ${name} is not open`)
    return db
  }
  return {
    async open(name, path) {
      open.get(name)?.close()
      open.set(name, new sqlite3.oo1.DB(fileName(path), 'c'))
    },
    async close(name) {
      open.get(name)?.close()
      open.delete(name)
    },
    query: async <T = SqlRow>(name: string, sql: string, values = []) =>
      queryRows(database(name), sql, values) as T[],
    run: async (name, sql, values = []) => runStatement(sqlite3, database(name), sql, [values]),
    runMany: async (name, sql, valueLists) => runStatement(sqlite3, database(name), sql, valueLists),
    exists: async (path) => files.has(path),
    async copy(from, to) {
      if (!files.has(from)) throw new Error(`${from} is missing`)
      files.delete(to)
      const db = new sqlite3.oo1.DB(fileName(from))
      try {
        runStatement(sqlite3, db, 'VACUUM INTO ?', [[fileName(to)]])
      } finally {
        db.close()
      }
    },
    async salvage(from, to, structure) {
      if (!files.has(from)) throw new Error(`${from} is missing`)
      files.delete(to)
      const databases = [new sqlite3.oo1.DB(fileName(from)), new sqlite3.oo1.DB(fileName(to), 'c')] as const
      let rows = 0
      try {
        rows = copyReadableRows(getRawFile(sqlite3, databases[0]), databases[1], structure)
        return rows
      } finally {
        for (const db of databases) db.close()
        if (!rows) files.delete(to)
      }
    },
    remove: async (path) => void files.delete(path),
    async saveToDocuments(path, documentPath) {
      if (!files.has(path)) throw new Error(`${path} is missing`)
      documents.set(documentPath, `database ${path}`)
    },
  }
}

function memoryFiles(files: Map<string, string>): FilesService {
  const read = (path: string) => {
    const text = files.get(path)
    if (text === undefined) throw new Error(`${path} is missing`)
    return text
  }
  const bytes = (text: string) => new TextEncoder().encode(text).length
  return {
    async list(folder) {
      const prefix = `${folder}/`
      return [...files]
        .filter(([path]) => path.startsWith(prefix) && !path.slice(prefix.length).includes('/'))
        .map(([path, text]) => ({ name: path.slice(prefix.length), size: bytes(text) }))
    },
    size: async (path) => (files.has(path) ? bytes(read(path)) : undefined),
    readText: async (path) => read(path),
    append: async (path, text) => void files.set(path, (files.get(path) ?? '') + text),
    async move(from, to) {
      files.set(to, read(from))
      files.delete(from)
    },
    remove: async (path) => void files.delete(path),
    removeAll: async () => files.clear(),
    async offerDownload(path, name) {
      read(path)
      return name
    },
  }
}

/** Never used twice, as what is remembered of a page outlives a test. */
let nextPageKey = 1

function memoryNavigation(): NavigationService & { stack: OpenPage[] } {
  const stack: OpenPage[] = shallowReactive([])
  const toPage = (address: string, params = {}): OpenPage => {
    const { path, query } = parseAddress(address)
    return { key: nextPageKey++, route: normalizePagePath(path), query: { ...query, ...params } }
  }
  return {
    stack,
    open: async (address, params) => void stack.push(toPage(address, params)),
    replace: async (address, params) => void stack.splice(-1, 1, toPage(address, params)),
    relaunch: async (address, params) => void stack.splice(0, stack.length, toPage(address, params)),
    back: async (delta = 1) => void stack.splice(Math.max(1, stack.length - delta)),
    pages: () => [...stack],
  }
}

/** What the tested code showed, and what the person in front of it will answer. */
export interface TestFeedback extends FeedbackService {
  toasts: string[]
  questions: (ConfirmOptions | Decision)[]
  waits: string[]
  /** Taken in order; with none left every question is declined. */
  answers: (boolean | number | string)[]
}

function scriptedFeedback(): TestFeedback {
  let shownToast: string | undefined
  const feedback: TestFeedback = {
    toasts: [],
    questions: [],
    waits: [],
    answers: [],
    toast({ text }) {
      feedback.toasts.push(text)
      shownToast = text
    },
    closeToast() {
      shownToast = undefined
    },
    shownToast: () => shownToast,
    async ask(question) {
      feedback.questions.push(question)
      return feedback.answers.shift() === true
    },
    async choose(_items, title = '') {
      feedback.questions.push({ title })
      const answer = feedback.answers.shift()
      return typeof answer === 'number' ? answer : -1
    },
    async decide<Answer extends string>(decision: Decision<Answer>) {
      feedback.questions.push(decision)
      const answer = feedback.answers.shift()
      return decision.options.find((option) => option.answer === answer)?.answer ?? 'cancel'
    },
    wait(title) {
      feedback.waits.push(title)
      return { title: (text) => void feedback.waits.push(text), close: () => {} }
    },
  }
  return feedback
}

let disks = 0
let fileCount = 0

export function installTestPlatform(
  reply: (request: HttpRequest) => HttpReply | Promise<HttpReply> = () => {
    throw new Error('request:fail')
  },
) {
  const documents = new Map<string, string>()
  const feedback = scriptedFeedback()
  const navigation = memoryNavigation()
  const requests: HttpRequest[] = []
  const visibility = createEventEmitter<{ show: undefined; hide: undefined }>()
  const { central, service } = createScriptedBluetooth()
  installPlatform({
    bluetooth: service,
    storage: memoryStorage(),
    files: memoryFiles(documents),
    sqlite: memorySqlite(`disk${++disks}`, documents),
    http: {
      async request(request) {
        requests.push(request)
        return reply(request)
      },
      picture: async (url) => String((await reply({ url })).data),
    },
    events: createEventEmitter(),
    feedback,
    navigation,
    runtime: {
      systemInfo: async () => ({
        platform: 'test',
        brand: 'test',
        model: 'test',
        deviceModel: 'test',
        deviceId: 'test-device',
        system: 'test',
        version: '1',
        windowWidth: 1180,
        windowHeight: 820,
        safeAreaInsets: { top: 0, bottom: 0 },
      }),
      versionName: '1.0.0',
      versionCode: 100,
      scriptMemory: () => undefined,
      isShown: () => true,
      onShow: (listener) => visibility.on('show', listener),
      onHide: (listener) => visibility.on('hide', listener),
      onResize: () => () => {},
      networkType: () => 'wifi',
      keepAwake: () => () => {},
      askBeforeClosing: () => () => {},
      restart: () => {},
      copy: async () => {},
    },
  })
  return { documents, feedback, navigation, requests, central, visibility }
}
