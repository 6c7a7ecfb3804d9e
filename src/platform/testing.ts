/** A platform in memory for unit tests, with the real SQLite engine. */
import sqlite3InitModule, { type Database } from '@sqlite.org/sqlite-wasm'
import { shallowReactive } from 'vue'
import { normalizePagePath, parseAddress } from './address'
import { createStorageMethods } from './browser/storage'
import { createEventEmitter } from './event-emitter'
import {
  type ConfirmOptions,
  type DecisionQuestion,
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

/**
 * Builds a whole platform in memory for each call of `installTestPlatform`, registers it through
 * `installPlatform` and returns the objects with which a test steers and inspects it. The loaded
 * SQLite engine and the counters for page keys, disks and database files are shared by the whole
 * module; everything else is new for each platform. Files and database exports use the same
 * `documents` map, so an exported database also appears in the files service. Scripted answers are
 * taken when a question arrives, so a test must add them before the tested code asks.
 */
const sqlite3 = await sqlite3InitModule()

const createMemoryStorage = (): StorageService => ({
  ...createStorageMethods(),
  flush: async () => {},
  persist: async () => true,
  usedBytes: async () => 0,
  freeBytes: async () => Infinity,
})

/** Each test platform has its own `diskName`, so that tests don't see each other's databases. */
function createMemorySqlite(diskName: string, documents: Map<string, string>): SqliteService {
  // Keyed by connection name, while `fileNameByPath` is keyed by path, so a path can exist without
  // an open connection.
  const openDatabases = new Map<string, Database>()
  /** The engine's file name for each path. A deleted path gets a new one when it is used again. */
  const fileNameByPath = new Map<string, string>()
  // On `disk1`, the module's first path gets `/disk1-1.db`. If that path is deleted and used
  // again, it gets a higher number, so it starts empty even if the old file still exists in the
  // engine.
  const getOrCreateFileName = (path: string) => {
    const existingName = fileNameByPath.get(path)
    if (existingName) return existingName
    const name = `/${diskName}-${++databaseFileCount}.db`
    fileNameByPath.set(path, name)
    return name
  }
  // Statements need an earlier `open` with the same name. Without it they reject instead of
  // silently creating a database.
  const getOpenDatabase = (name: string) => {
    const db = openDatabases.get(name)
    if (!db) throw new Error(`database ${name} is not open`)
    return db
  }
  return {
    async open(name, path) {
      // Reopening a name first closes its old connection, which would otherwise stay open with
      // nothing left to refer to it.
      openDatabases.get(name)?.close()
      openDatabases.set(name, new sqlite3.oo1.DB(getOrCreateFileName(path), 'c'))
    },
    async close(name) {
      openDatabases.get(name)?.close()
      openDatabases.delete(name)
    },
    query: async <T = SqlRow>(name: string, sql: string, values = []) =>
      queryRows(getOpenDatabase(name), sql, values) as T[],
    // The engine helper takes a list of value lists, so a single run passes a list with one entry.
    run: async (name, sql, values = []) => runStatement(sqlite3, getOpenDatabase(name), sql, [values]),
    runMany: async (name, sql, valueLists) => runStatement(sqlite3, getOpenDatabase(name), sql, valueLists),
    exists: async (path) => fileNameByPath.has(path),
    async copy(from, to) {
      // Checked first because `getOrCreateFileName` would otherwise register the missing path and
      // copy an empty database.
      if (!fileNameByPath.has(from)) throw new Error(`${from} is missing`)
      // `VACUUM INTO` refuses a target file that already has content, so the target path must get
      // a fresh file name.
      fileNameByPath.delete(to)
      const db = new sqlite3.oo1.DB(getOrCreateFileName(from))
      try {
        runStatement(sqlite3, db, 'VACUUM INTO ?', [[getOrCreateFileName(to)]])
      } finally {
        db.close()
      }
    },
    async salvage(from, to, structure) {
      if (!fileNameByPath.has(from)) throw new Error(`${from} is missing`)
      fileNameByPath.delete(to)
      const databases = [
        new sqlite3.oo1.DB(getOrCreateFileName(from)),
        new sqlite3.oo1.DB(getOrCreateFileName(to), 'c'),
      ] as const
      // Stays 0 if copying throws, so the cleanup below treats an error like a result without
      // rows.
      let copiedRows = 0
      try {
        copiedRows = copyReadableRows(getRawFile(sqlite3, databases[0]), databases[1], structure)
        return copiedRows
      } finally {
        for (const db of databases) db.close()
        // The target path was registered when its database was opened. Forgetting it makes
        // `exists` return false after a salvage that saved nothing.
        if (!copiedRows) fileNameByPath.delete(to)
      }
    },
    // Only forgets the path. A connection that is still open keeps working on the old file.
    remove: async (path) => void fileNameByPath.delete(path),
    async saveToDocuments(path, documentPath) {
      if (!fileNameByPath.has(path)) throw new Error(`${path} is missing`)
      // Stores a marker text instead of the database's content: the path `a.db` is saved as
      // `database a.db`.
      documents.set(documentPath, `database ${path}`)
    },
  }
}

function createMemoryFiles(files: Map<string, string>): FilesService {
  const readExistingFile = (path: string) => {
    const text = files.get(path)
    // Compares with undefined because an empty text is an existing file.
    if (text === undefined) throw new Error(`${path} is missing`)
    return text
  }
  // Sizes are UTF-8 bytes, not characters: `民族` counts as 6.
  const countBytes = (text: string) => new TextEncoder().encode(text).length
  return {
    async list(folder) {
      // The slash keeps similar names apart: for the folder `logs`, `logs/a.txt` is listed, but
      // `logs2/a.txt` isn't. `logs/old/a.txt` is left out too, because the rest of its path
      // contains a slash.
      const prefix = `${folder}/`
      return [...files]
        .filter(([path]) => path.startsWith(prefix) && !path.slice(prefix.length).includes('/'))
        .map(([path, text]) => ({ name: path.slice(prefix.length), size: countBytes(text) }))
    },
    size: async (path) => (files.has(path) ? countBytes(readExistingFile(path)) : undefined),
    readText: async (path) => readExistingFile(path),
    append: async (path, text) => void files.set(path, (files.get(path) ?? '') + text),
    async move(from, to) {
      // Reads the source first, so a missing file throws before the target is overwritten.
      files.set(to, readExistingFile(from))
      files.delete(from)
    },
    remove: async (path) => void files.delete(path),
    removeAll: async () => files.clear(),
    async offerDownload(path, name) {
      // Called only for its error if the file is missing.
      readExistingFile(path)
      return name
    },
  }
}

/** Never reset, because some modules remember pages across tests. */
let nextPageKey = 1

function createMemoryNavigation(): NavigationService & { stack: OpenPage[] } {
  // Shallow, so that Vue tracks pages being added and removed but leaves the page objects as they
  // are.
  const stack: OpenPage[] = shallowReactive([])
  const toPage = (address: string, params = {}): OpenPage => {
    const { path, query } = parseAddress(address)
    // `params` are spread last and override a query value of the same name. Opening one address
    // twice gives two pages with different keys.
    return { key: nextPageKey++, route: normalizePagePath(path), query: { ...query, ...params } }
  }
  return {
    stack,
    open: async (address, params) => void stack.push(toPage(address, params)),
    replace: async (address, params) => void stack.splice(-1, 1, toPage(address, params)),
    relaunch: async (address, params) => void stack.splice(0, stack.length, toPage(address, params)),
    // The first page always stays. With three pages, a delta of 1 cuts from index 2 and leaves
    // two; a delta of 5 gives -2, which is raised to 1 and leaves one.
    back: async (delta = 1) => void stack.splice(Math.max(1, stack.length - delta)),
    pages: () => [...stack],
  }
}

/** Records what the tested code shows, and answers its questions. */
export interface TestFeedback extends FeedbackService {
  toasts: string[]
  questions: (ConfirmOptions | DecisionQuestion)[]
  waits: string[]
  /** The next questions get these answers, in order. If none is left, questions are declined. */
  answers: (boolean | number | string)[]
}

function createScriptedFeedback(): TestFeedback {
  let shownToast: string | undefined
  const feedback: TestFeedback = {
    toasts: [],
    questions: [],
    waits: [],
    answers: [],
    toast({ text }) {
      // `toasts` keeps every text, while `shownToast` holds only the latest until it is closed.
      feedback.toasts.push(text)
      shownToast = text
    },
    closeToast() {
      shownToast = undefined
    },
    shownToast: () => shownToast,
    async ask(question) {
      feedback.questions.push(question)
      // Only `true` confirms. A number or text in the queue is used up and counts as declined.
      return feedback.answers.shift() === true
    },
    async choose(_items, title = '') {
      feedback.questions.push({ title })
      const answer = feedback.answers.shift()
      // The answer is an index, which isn't checked against the items; -1 means that nothing was
      // chosen.
      return typeof answer === 'number' ? answer : -1
    },
    async decide<Answer extends string>(decision: DecisionQuestion<Answer>) {
      feedback.questions.push(decision)
      const answer = feedback.answers.shift()
      // Accepts only an answer that the decision offers. Anything else, or an empty queue, becomes
      // `cancel`.
      return decision.options.find((option) => option.answer === answer)?.answer ?? 'cancel'
    },
    wait(title) {
      feedback.waits.push(title)
      // Later titles go into the same list as the first one, so a test sees the progress in order.
      return { title: (text) => void feedback.waits.push(text), close: () => {} }
    },
  }
  return feedback
}

/**
 * Never reset, so that platforms in one test run don't reuse each other's database file names.
 */
let diskCount = 0
let databaseFileCount = 0

export function installTestPlatform(
  respond: (request: HttpRequest) => HttpReply | Promise<HttpReply> = () => {
    // Without its own `respond`, a test sees every request fail.
    throw new Error('request:fail')
  },
) {
  const documents = new Map<string, string>()
  const feedback = createScriptedFeedback()
  const navigation = createMemoryNavigation()
  const requests: HttpRequest[] = []
  const visibility = createEventEmitter<{ show: undefined; hide: undefined }>()
  const { central, service } = createScriptedBluetooth()
  installPlatform({
    bluetooth: service,
    storage: createMemoryStorage(),
    files: createMemoryFiles(documents),
    sqlite: createMemorySqlite(`disk${++diskCount}`, documents),
    http: {
      async request(request) {
        // Recorded before the reply, so failed requests are listed too. Pictures also go through
        // `respond`, but aren't recorded.
        requests.push(request)
        return respond(request)
      },
      picture: async (url) => String((await respond({ url })).data),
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
      // Stays true even after a `hide` event; `visibility` only reaches the listeners.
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
