/** Opens the database files and runs all SQL statements, in a worker. */
import sqlite3InitModule, { type Database, type Sqlite3Static } from '@sqlite.org/sqlite-wasm'
import { DATABASE_PAGE_SIZE, NAMELESS_DATABASE_PATH, type SqliteService } from '../index'
import { getFileAccess, getRawFile, queryRows, type RawFile, runStatement } from '../sqlite-engine'
import { copyReadableRows } from '../sqlite-salvage'
import { isNotFoundError, truncateFile, writeFile } from './documents'
import { serveWorkerCalls } from './worker-calls'

const DATABASE_FOLDER = 'databases'
/** Enough for the database, its journal, a copy, a rebuilt database and SQLite's temporary files, with some to spare. */
const POOL_FILE_COUNT = 10
const FILE_RELEASE_TIMEOUT_MS = 10_000
/** Enough for the indexes of 200,000 visits. */
const CACHE_SIZE_KB = 65_536
/** SQLite shrinks its journal to this size after a transaction. Compacting lets it grow to the size of the database. */
const MAX_JOURNAL_BYTES = 16_777_216

const READ_CHUNK_BYTES = 4_194_304

const toPoolFileName = (path: string) => `/${path}`

// Prevents the file pool from deleting its folder with all databases, as it would if it couldn't open one of its files.
// Other files are emptied before they are deleted.
const { removeEntry } = FileSystemDirectoryHandle.prototype
FileSystemDirectoryHandle.prototype.removeEntry = function (name, options) {
  if (options?.recursive) throw new Error(`${name} holds the databases and stays`)
  return truncateFile(this, name).then(() => removeEntry.call(this, name))
}

/** Each file of the pool begins with a header: the file's name, then a number for the kind of file. */
const POOL_HEADER_BYTES = 4_096
const MAX_FILE_NAME_BYTES = 512
const MAIN_DATABASE_FLAG = 0x100

/** Renames a database whose name is damaged, because the file pool would empty its file. */
function repairFileName(file: FileSystemSyncAccessHandle): void {
  const fileStart = new Uint8Array(POOL_HEADER_BYTES + 15)
  file.read(fileStart, { at: 0 })
  const [name, content] = [
    fileStart.subarray(0, MAX_FILE_NAME_BYTES),
    fileStart.subarray(POOL_HEADER_BYTES),
  ].map((bytes) => new TextDecoder().decode(bytes))
  if (content !== 'SQLite format 3' || /^[!-~]+\0+$/.test(name!)) return
  const header = new Uint8Array(POOL_HEADER_BYTES)
  new TextEncoder().encodeInto(toPoolFileName(NAMELESS_DATABASE_PATH), header)
  new DataView(header.buffer).setUint32(MAX_FILE_NAME_BYTES, MAIN_DATABASE_FLAG)
  file.write(header, { at: 0 })
  file.flush()
}

/**
 * Repairs the names of all files before the file pool reads them. Waits until the files can be opened: after a reload,
 * the previous page's worker keeps them open for a moment.
 */
async function repairFileNames(): Promise<void> {
  const root = await navigator.storage.getDirectory()
  const folder = await root.getDirectoryHandle(DATABASE_FOLDER, { create: true })
  const poolFolder = await folder.getDirectoryHandle('.opaque', { create: true })
  const deadline = Date.now() + FILE_RELEASE_TIMEOUT_MS
  for await (const file of poolFolder.values()) {
    if (file.kind !== 'file') continue
    for (;;) {
      try {
        const handle = await file.createSyncAccessHandle()
        repairFileName(handle)
        handle.close()
        break
      } catch (error) {
        if (Date.now() > deadline) throw error
        await new Promise((resolve) => setTimeout(resolve, 50))
      }
    }
  }
}

async function openFilePool() {
  const [sqlite3] = await Promise.all([sqlite3InitModule(), repairFileNames()])
  const pool = await sqlite3.installOpfsSAHPoolVfs({
    directory: DATABASE_FOLDER,
    initialCapacity: POOL_FILE_COUNT,
  })
  await pool.reserveMinimumCapacity(POOL_FILE_COUNT)
  return { sqlite3, pool }
}

/**
 * Corrects two results that the pool's files report to SQLite.
 *
 * - They claim that another connection is writing. SQLite then ignores the journal of an interrupted transaction, and
 *   the database stays half written. In fact each file has only one connection.
 * - They report a full device as an I/O error, which looks like a damaged file.
 */
function patchFileMethods(sqlite3: Sqlite3Static, db: Database): void {
  const { capi, wasm, vfs } = sqlite3
  const { methods: struct } = getFileAccess(sqlite3, db)
  const originalWrite = wasm.functionEntry(struct.$xWrite)!
  vfs.installVfs({
    io: {
      struct,
      methods: {
        xCheckReservedLock(_file, answer) {
          wasm.poke32(answer, 0)
          return 0
        },
        xWrite: (file, content, size, position) =>
          originalWrite(file, content, size, position) === 0 ? 0 : capi.SQLITE_FULL,
      },
    },
  })
}

const whenFilePoolOpened = openFilePool()
const openConnections = new Map<string, { path: string; db: Database }>()
let areFileMethodsPatched = false

/** Reads nothing yet, so it also opens damaged files. */
async function openDatabaseFile(path: string): Promise<Database> {
  const { sqlite3, pool } = await whenFilePoolOpened
  const db = new pool.OpfsSAHPoolDb(toPoolFileName(path))
  if (!areFileMethodsPatched) patchFileMethods(sqlite3, db)
  areFileMethodsPatched = true
  return db
}

async function openConnection(path: string): Promise<Database> {
  const db = await openDatabaseFile(path)
  try {
    // No other connection opens the file. With an exclusive lock, SQLite can keep its cache and its journal file.
    db.exec(
      `PRAGMA page_size = ${DATABASE_PAGE_SIZE}; PRAGMA cache_size = -${CACHE_SIZE_KB};
       PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_size_limit = ${MAX_JOURNAL_BYTES}`,
    )
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/** Returns true if the browser's data was cleared. Open files still work then, but closing one never ends. */
async function isDatabaseFolderGone(): Promise<boolean> {
  const root = await navigator.storage.getDirectory()
  return root.getDirectoryHandle(DATABASE_FOLDER).then(() => false, isNotFoundError)
}

/**
 * Replaces the unused files: browsers count the former size of a file until it is closed, so the device could seem full.
 */
async function recreateUnusedFiles(): Promise<void> {
  if (await isDatabaseFolderGone()) return
  const { pool } = await whenFilePoolOpened
  await pool.reduceCapacity(POOL_FILE_COUNT)
  await pool.reserveMinimumCapacity(POOL_FILE_COUNT)
}

function getOpenDatabase(name: string): Database {
  const connection = openConnections.get(name)
  if (!connection) throw new Error(`database ${name} is not open`)
  return connection.db
}

const findOpenDatabase = (path: string) =>
  [...openConnections.values()].find((connection) => connection.path === path)?.db

/** Reads in chunks, because a database may be larger than the free memory. */
function* readInChunks({ size, read }: RawFile): Iterable<DataView> {
  for (let at = 0; at < size; at += READ_CHUNK_BYTES) yield read(at, Math.min(READ_CHUNK_BYTES, size - at))
}

async function assertFileExists(path: string): Promise<void> {
  if (!(await sqliteService.exists(path))) throw new Error(`${path} is missing`)
}

const sqliteService: SqliteService = {
  async open(name, path) {
    await sqliteService.close(name)
    if (findOpenDatabase(path)) throw new Error(`${path} is open under another name`)
    openConnections.set(name, { path, db: await openConnection(path) })
  },
  async close(name) {
    openConnections.get(name)?.db.close()
    openConnections.delete(name)
  },
  query: async <T>(name: string, sql: string, values: Parameters<SqliteService['query']>[2]) =>
    queryRows(getOpenDatabase(name), sql, values) as T[],
  run: async (name, sql, values = []) =>
    runStatement((await whenFilePoolOpened).sqlite3, getOpenDatabase(name), sql, [values]),
  runMany: async (name, sql, valueLists) =>
    runStatement((await whenFilePoolOpened).sqlite3, getOpenDatabase(name), sql, valueLists),
  async exists(path) {
    const { pool } = await whenFilePoolOpened
    return pool.getFileNames().includes(toPoolFileName(path))
  },
  async copy(fromPath, toPath) {
    await assertFileExists(fromPath)
    await sqliteService.remove(toPath)
    const { sqlite3 } = await whenFilePoolOpened
    const alreadyOpenDb = findOpenDatabase(fromPath)
    const db = alreadyOpenDb ?? (await openConnection(fromPath))
    try {
      runStatement(sqlite3, db, 'VACUUM INTO ?', [[toPoolFileName(toPath)]])
    } catch (error) {
      await sqliteService.remove(toPath)
      throw error
    } finally {
      if (!alreadyOpenDb) db.close()
    }
  },
  async salvage(fromPath, toPath, structure) {
    await assertFileExists(fromPath)
    await sqliteService.remove(toPath)
    const { sqlite3 } = await whenFilePoolOpened
    const [damagedDb, targetDb] = [await openDatabaseFile(fromPath), await openConnection(toPath)]
    let copiedRows = 0
    try {
      copiedRows = copyReadableRows(getRawFile(sqlite3, damagedDb), targetDb, structure)
      return copiedRows
    } finally {
      damagedDb.close()
      targetDb.close()
      if (!copiedRows) await sqliteService.remove(toPath)
    }
  },
  async remove(path) {
    if (findOpenDatabase(path)) throw new Error(`${path} is open`)
    const { pool } = await whenFilePoolOpened
    // Also removes the journal, because SQLite would apply it to the next database with this name.
    pool.unlink(`${toPoolFileName(path)}-journal`)
    if (pool.unlink(toPoolFileName(path))) await recreateUnusedFiles()
  },
  async saveToDocuments(path, documentPath) {
    await assertFileExists(path)
    const { sqlite3 } = await whenFilePoolOpened
    const db = await openDatabaseFile(path)
    try {
      await writeFile(documentPath, readInChunks(getRawFile(sqlite3, db)), 'replace')
    } finally {
      db.close()
    }
  },
}

serveWorkerCalls(sqliteService)
