/** Statements on one SQLite connection, the same in the browser's worker and in Node's memory. */
import type {
  Database,
  PreparedStatement,
  Sqlite3Static,
  sqlite3_io_methods,
  WasmPointer,
} from '@sqlite.org/sqlite-wasm'
import type { SqlInput, SqlOutput, SqlRow } from './index'

/** The package binds whole numbers beyond 32 bits as fractions, which a text column would keep as "1.7e12". */
export function toBoundValue(value: SqlInput | Uint8Array) {
  if (value === undefined) return null
  if (typeof value === 'boolean') return Number(value)
  return typeof value === 'number' && Number.isSafeInteger(value) ? BigInt(value) : value
}

const encoder = new TextEncoder()
const LONGEST_LETTER = 3

/** Written straight into SQLite's memory. The package copies a text twice on its way, and forms are long. */
function bindText(
  { capi, oo1, wasm }: Sqlite3Static,
  statement: PreparedStatement,
  place: number,
  text: string,
): void {
  const room = text.length * LONGEST_LETTER
  const memory = wasm.alloc(room || 1)
  const { written } = encoder.encodeInto(text, wasm.heap8u().subarray(Number(memory), Number(memory) + room))
  const code = capi.sqlite3_bind_text(statement.pointer!, place, memory, written, capi.SQLITE_WASM_DEALLOC)
  oo1.DB.checkRc(null, code)
}

function bindAll(sqlite3: Sqlite3Static, statement: PreparedStatement, values: readonly SqlInput[]): void {
  values.forEach((value, position) => {
    if (typeof value === 'string') bindText(sqlite3, statement, position + 1, value)
    else statement.bind(position + 1, toBoundValue(value))
  })
}

function fromColumn(value: unknown): SqlOutput {
  return typeof value === 'bigint' ? value.toString() : (value as SqlOutput)
}

export function queryRows(db: Database, sql: string, values: readonly SqlInput[] = []): SqlRow[] {
  const statement = db.prepare(sql)
  try {
    if (values.length) statement.bind(values.map(toBoundValue))
    const names = statement.getColumnNames()
    const rows: SqlRow[] = []
    while (statement.step()) {
      const row: SqlRow = {}
      for (let i = 0; i < names.length; i++) row[names[i]!] = fromColumn(statement.get(i))
      rows.push(row)
    }
    return rows
  } finally {
    statement.finalize()
  }
}

/**
 * Once for each list of values: all of them or none, and a single trip to the disk. Answers how many rows were changed;
 * what triggers do besides doesn't count.
 */
export function runStatement(
  sqlite3: Sqlite3Static,
  db: Database,
  sql: string,
  valueLists: readonly (readonly SqlInput[])[] = [[]],
): number {
  let changed = 0
  const runAll = () => {
    const statement = db.prepare(sql)
    try {
      for (const values of valueLists) {
        bindAll(sqlite3, statement, values)
        const before = db.changes(true)
        while (statement.step());
        statement.reset()
        // A statement that changes no rows leaves the count of an earlier one.
        if (db.changes(true) > before) changed += db.changes()
      }
    } finally {
      statement.finalize()
    }
  }
  if (valueLists.length > 1) inSavepoint(db, runAll)
  else runAll()
  return changed
}

function inSavepoint(db: Database, work: () => void): void {
  db.exec('SAVEPOINT many')
  try {
    work()
    db.exec('RELEASE many')
  } catch (error) {
    try {
      db.exec('ROLLBACK TO many; RELEASE many')
    } catch {
      // A full device has ended the whole transaction, and the savepoint with it. What counts is the first error.
    }
    throw error
  }
}

/** How SQLite reaches the file of a connection. */
export function getFileAccess({ capi, wasm }: Sqlite3Static, db: Database) {
  const found = wasm.allocPtr(1)
  try {
    db.checkRc(capi.sqlite3_file_control(db.pointer!, 'main', capi.SQLITE_FCNTL_FILE_POINTER, found))
    const pointer = wasm.peekPtr(found)
    const { $pMethods } = new capi.sqlite3_file(pointer)
    type Methods = sqlite3_io_methods & Record<'$xRead' | '$xWrite' | '$xFileSize', WasmPointer>
    return { pointer, methods: new capi.sqlite3_io_methods($pMethods) as Methods }
  } finally {
    wasm.dealloc(found)
  }
}

/** A database's file as it is, whatever SQLite thinks of it. */
export interface RawFile {
  size: number
  read(position: number, length: number): DataView
}

export function getRawFile(sqlite3: Sqlite3Static, db: Database): RawFile {
  const { wasm } = sqlite3
  const { pointer, methods } = getFileAccess(sqlite3, db)
  const read = wasm.functionEntry(methods.$xRead)!
  const withMemory = <T>(bytes: number, use: (memory: WasmPointer) => T): T => {
    const memory = wasm.alloc(bytes)
    try {
      return use(memory)
    } finally {
      wasm.dealloc(memory)
    }
  }
  return {
    size: withMemory(8, (size) => {
      wasm.functionEntry(methods.$xFileSize)!(pointer, size)
      return Number(wasm.peek(size, 'i64'))
    }),
    read: (position, length) =>
      withMemory(length, (content) => {
        read(pointer, content, length, BigInt(position))
        return new DataView(wasm.heap8u().slice(Number(content), Number(content) + length).buffer)
      }),
  }
}
