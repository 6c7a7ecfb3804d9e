/** Holds the database files. */
import sqlite3InitModule, { type Database, type Sqlite3Static } from '@sqlite.org/sqlite-wasm'
import { DATABASE_PAGE_SIZE, NAMELESS_DATABASE, type SqliteService } from '../index'
import { getFileAccess, getRawFile, queryRows, type RawFile, runStatement } from '../sqlite-engine'
import { copyReadableRows } from '../sqlite-salvage'
import { emptyFile, isNotFoundError, writeFile } from './documents'
import { serveWorkerCalls } from './worker-calls'

const FOLDER = 'databases'
/** A file each for the database, its journal, a copy, a rebuilt one and SQLite's temporary files, and some to spare. */
const FILES = 10
const RELEASE_MS = 10_000
/** Room for the indexes of 200,000 visits. */
const CACHE_KB = 65_536
/** What SQLite keeps of its journal for the next transaction. That of compacting is as large as the database. */
const JOURNAL_BYTES = 16_777_216

const PIECE = 4_194_304

const fileName = (path: string) => `/${path}`

// When the pool can't open one of its files, it tidies up by deleting its folder with every database in it.
const { removeEntry } = FileSystemDirectoryHandle.prototype
FileSystemDirectoryHandle.prototype.removeEntry = function (name, options) {
  if (options?.recursive) throw new Error(`${name} holds the databases and stays`)
  return emptyFile(this, name).then(() => removeEntry.call(this, name))
}

/** Before its content each file of the pool has a page with its name, and behind the name what kind of file it is. */
const NAME_PAGE = 4_096
const LONGEST_NAME = 512
const MAIN_DATABASE = 0x100

/** The pool empties a file whose name it can't read. A database gets one before that. */
function nameAgain(file: FileSystemSyncAccessHandle): void {
  const start = new Uint8Array(NAME_PAGE + 15)
  file.read(start, { at: 0 })
  const [name, content] = [start.subarray(0, LONGEST_NAME), start.subarray(NAME_PAGE)].map((bytes) =>
    new TextDecoder().decode(bytes),
  )
  if (content !== 'SQLite format 3' || /^[!-~]+\0+$/.test(name!)) return
  const page = new Uint8Array(NAME_PAGE)
  new TextEncoder().encodeInto(fileName(NAMELESS_DATABASE), page)
  new DataView(page.buffer).setUint32(LONGEST_NAME, MAIN_DATABASE)
  file.write(page, { at: 0 })
  file.flush()
}

/** After a reload the earlier page's worker still holds the files for a moment. */
async function waitForFiles(): Promise<void> {
  const root = await navigator.storage.getDirectory()
  const folder = await root.getDirectoryHandle(FOLDER, { create: true })
  const files = await folder.getDirectoryHandle('.opaque', { create: true })
  const deadline = Date.now() + RELEASE_MS
  for await (const file of files.values()) {
    if (file.kind !== 'file') continue
    for (;;) {
      try {
        const handle = await file.createSyncAccessHandle()
        nameAgain(handle)
        handle.close()
        break
      } catch (error) {
        if (Date.now() > deadline) throw error
        await new Promise((resolve) => setTimeout(resolve, 50))
      }
    }
  }
}

async function openPool() {
  const [sqlite3] = await Promise.all([sqlite3InitModule(), waitForFiles()])
  const pool = await sqlite3.installOpfsSAHPoolVfs({ directory: FOLDER, initialCapacity: FILES })
  await pool.reserveMinimumCapacity(FILES)
  return { sqlite3, pool }
}

/**
 * Sets right what the pool's files answer to SQLite in two cases.
 *
 * Asked whether somebody is writing, they always say yes. SQLite then leaves the journal of an interrupted
 * transaction alone, and a database whose writer was killed stays half written. With one connection a file, nobody
 * else can be writing. And a full device is an "I/O error" to them, which reads like a damaged file.
 */
function correctFiles(sqlite3: Sqlite3Static, db: Database): void {
  const { capi, wasm, vfs } = sqlite3
  const { methods: struct } = getFileAccess(sqlite3, db)
  const write = wasm.functionEntry(struct.$xWrite)!
  vfs.installVfs({
    io: {
      struct,
      methods: {
        xCheckReservedLock(_file, answer) {
          wasm.poke32(answer, 0)
          return 0
        },
        xWrite: (file, content, size, position) =>
          write(file, content, size, position) === 0 ? 0 : capi.SQLITE_FULL,
      },
    },
  })
}

const ready = openPool()
const connections = new Map<string, { path: string; db: Database }>()
let filesCorrected = false

/** Reads nothing yet, so it works with a damaged file, too. */
async function openFile(path: string): Promise<Database> {
  const { sqlite3, pool } = await ready
  const db = new pool.OpfsSAHPoolDb(fileName(path))
  if (!filesCorrected) correctFiles(sqlite3, db)
  filesCorrected = true
  return db
}

async function connect(path: string): Promise<Database> {
  const db = await openFile(path)
  try {
    // Nobody else has the file open, so nothing need be read again, and the journal can stay in its place.
    db.exec(
      `PRAGMA page_size = ${DATABASE_PAGE_SIZE}; PRAGMA cache_size = -${CACHE_KB};
       PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_size_limit = ${JOURNAL_BYTES}`,
    )
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/** When somebody has cleared the browser's data, the open files go on working, but closing one never ends. */
async function isCleared(): Promise<boolean> {
  const root = await navigator.storage.getDirectory()
  return root.getDirectoryHandle(FOLDER).then(() => false, isNotFoundError)
}

/** Browsers count what a file has held until it is closed, and take a device for full that isn't. */
async function renewUnusedFiles(): Promise<void> {
  if (await isCleared()) return
  const { pool } = await ready
  await pool.reduceCapacity(FILES)
  await pool.reserveMinimumCapacity(FILES)
}

function connected(name: string): Database {
  const connection = connections.get(name)
  if (!connection) throw new Error(`database ${name} is not open`)
  return connection.db
}

const openedFrom = (path: string) =>
  [...connections.values()].find((connection) => connection.path === path)?.db

/** A database may be larger than the memory that the device has left. */
function* piecesOf({ size, read }: RawFile): Iterable<DataView> {
  for (let at = 0; at < size; at += PIECE) yield read(at, Math.min(PIECE, size - at))
}

async function mustExist(path: string): Promise<void> {
  if (!(await service.exists(path))) throw new Error(`${path} is missing`)
}

const service: SqliteService = {
  async open(name, path) {
    await service.close(name)
    if (openedFrom(path)) throw new Error(`${path} is open under another name`)
    connections.set(name, { path, db: await connect(path) })
  },
  async close(name) {
    connections.get(name)?.db.close()
    connections.delete(name)
  },
  query: async <T>(name: string, sql: string, values: Parameters<SqliteService['query']>[2]) =>
    queryRows(connected(name), sql, values) as T[],
  run: async (name, sql, values = []) => runStatement((await ready).sqlite3, connected(name), sql, [values]),
  runMany: async (name, sql, valueLists) =>
    runStatement((await ready).sqlite3, connected(name), sql, valueLists),
  async exists(path) {
    const { pool } = await ready
    return pool.getFileNames().includes(fileName(path))
  },
  async copy(fromPath, toPath) {
    await mustExist(fromPath)
    await service.remove(toPath)
    const { sqlite3 } = await ready
    const open = openedFrom(fromPath)
    const db = open ?? (await connect(fromPath))
    try {
      runStatement(sqlite3, db, 'VACUUM INTO ?', [[fileName(toPath)]])
    } catch (error) {
      await service.remove(toPath)
      throw error
    } finally {
      if (!open) db.close()
    }
  },
  async salvage(fromPath, toPath, structure) {
    await mustExist(fromPath)
    await service.remove(toPath)
    const { sqlite3 } = await ready
    const [from, to] = [await openFile(fromPath), await connect(toPath)]
    let rows = 0
    try {
      rows = copyReadableRows(getRawFile(sqlite3, from), to, structure)
      return rows
    } finally {
      from.close()
      to.close()
      if (!rows) await service.remove(toPath)
    }
  },
  async remove(path) {
    if (openedFrom(path)) throw new Error(`${path} is open`)
    const { pool } = await ready
    // An old journal would be played into whatever database takes this name next.
    pool.unlink(`${fileName(path)}-journal`)
    if (pool.unlink(fileName(path))) await renewUnusedFiles()
  },
  async saveToDocuments(path, documentPath) {
    await mustExist(path)
    const { sqlite3 } = await ready
    const db = await openFile(path)
    try {
      await writeFile(documentPath, piecesOf(getRawFile(sqlite3, db)), 'replace')
    } finally {
      db.close()
    }
  },
}

serveWorkerCalls(service)
