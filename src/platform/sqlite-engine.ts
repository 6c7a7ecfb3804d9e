/** Runs statements on a SQLite connection, in the browser's worker as well as in Node for unit tests. */
import type {
  Database,
  PreparedStatement,
  Sqlite3Static,
  sqlite3_io_methods,
  WasmPointer,
} from '@sqlite.org/sqlite-wasm'
import type { SqlInput, SqlOutput, SqlRow } from './index'

/**
 * Converts a value for binding. Integers become BigInt, which SQLite always stores without a fraction, even in a text
 * column.
 */
export function toBoundValue(value: SqlInput | Uint8Array) {
  if (value === undefined) return null
  if (typeof value === 'boolean') return Number(value)
  return typeof value === 'number' && Number.isSafeInteger(value) ? BigInt(value) : value
}

const utf8Encoder = new TextEncoder()
const MAX_BYTES_PER_CHARACTER = 3

/** Writes the text straight into SQLite's memory, because the package would copy it twice, and forms are long. */
function bindText(
  { capi, oo1, wasm }: Sqlite3Static,
  statement: PreparedStatement,
  parameterNumber: number,
  text: string,
): void {
  const maxBytes = text.length * MAX_BYTES_PER_CHARACTER
  const memory = wasm.alloc(maxBytes || 1)
  const { written } = utf8Encoder.encodeInto(
    text,
    wasm.heap8u().subarray(Number(memory), Number(memory) + maxBytes),
  )
  const resultCode = capi.sqlite3_bind_text(
    statement.pointer!,
    parameterNumber,
    memory,
    written,
    capi.SQLITE_WASM_DEALLOC,
  )
  oo1.DB.checkRc(null, resultCode)
}

function bindValues(sqlite3: Sqlite3Static, statement: PreparedStatement, values: readonly SqlInput[]): void {
  values.forEach((value, index) => {
    if (typeof value === 'string') bindText(sqlite3, statement, index + 1, value)
    else statement.bind(index + 1, toBoundValue(value))
  })
}

function toSqlOutput(value: unknown): SqlOutput {
  return typeof value === 'bigint' ? value.toString() : (value as SqlOutput)
}

export function queryRows(db: Database, sql: string, values: readonly SqlInput[] = []): SqlRow[] {
  const statement = db.prepare(sql)
  try {
    if (values.length) statement.bind(values.map(toBoundValue))
    const columnNames = statement.getColumnNames()
    const rows: SqlRow[] = []
    while (statement.step()) {
      const row: SqlRow = {}
      for (let i = 0; i < columnNames.length; i++) row[columnNames[i]!] = toSqlOutput(statement.get(i))
      rows.push(row)
    }
    return rows
  } finally {
    statement.finalize()
  }
}

/**
 * Runs the statement for each list of values. If one run fails, all are undone. Returns the number of changed rows,
 * without those that triggers change.
 */
export function runStatement(
  sqlite3: Sqlite3Static,
  db: Database,
  sql: string,
  valueLists: readonly (readonly SqlInput[])[] = [[]],
): number {
  let changedRows = 0
  const runForAllValues = () => {
    const statement = db.prepare(sql)
    try {
      for (const values of valueLists) {
        bindValues(sqlite3, statement, values)
        const totalChangesBefore = db.changes(true)
        while (statement.step());
        statement.reset()
        // `changes()` keeps its old value if this statement changed no row. The total then stays the same.
        if (db.changes(true) > totalChangesBefore) changedRows += db.changes()
      }
    } finally {
      statement.finalize()
    }
  }
  if (valueLists.length > 1) runInSavepoint(db, runForAllValues)
  else runForAllValues()
  return changedRows
}

function runInSavepoint(db: Database, work: () => void): void {
  db.exec('SAVEPOINT many')
  try {
    work()
    db.exec('RELEASE many')
  } catch (error) {
    try {
      db.exec('ROLLBACK TO many; RELEASE many')
    } catch {
      // On a full device, SQLite has already undone the changes and removed the savepoint. Only the first error matters.
    }
    throw error
  }
}

/** Returns the file of a connection and the functions with which SQLite reads and writes it. */
export function getFileAccess({ capi, wasm }: Sqlite3Static, db: Database) {
  const pointerMemory = wasm.allocPtr(1)
  try {
    db.checkRc(capi.sqlite3_file_control(db.pointer!, 'main', capi.SQLITE_FCNTL_FILE_POINTER, pointerMemory))
    const pointer = wasm.peekPtr(pointerMemory)
    const { $pMethods } = new capi.sqlite3_file(pointer)
    type FileMethods = sqlite3_io_methods & Record<'$xRead' | '$xWrite' | '$xFileSize', WasmPointer>
    return { pointer, methods: new capi.sqlite3_io_methods($pMethods) as FileMethods }
  } finally {
    wasm.dealloc(pointerMemory)
  }
}

/** The bytes of a database file, readable even if SQLite refuses the database. */
export interface RawFile {
  size: number
  read(position: number, length: number): DataView
}

export function getRawFile(sqlite3: Sqlite3Static, db: Database): RawFile {
  const { wasm } = sqlite3
  const { pointer, methods } = getFileAccess(sqlite3, db)
  const readIntoMemory = wasm.functionEntry(methods.$xRead)!
  const withTemporaryMemory = <T>(bytes: number, use: (memory: WasmPointer) => T): T => {
    const memory = wasm.alloc(bytes)
    try {
      return use(memory)
    } finally {
      wasm.dealloc(memory)
    }
  }
  return {
    size: withTemporaryMemory(8, (sizeMemory) => {
      wasm.functionEntry(methods.$xFileSize)!(pointer, sizeMemory)
      return Number(wasm.peek(sizeMemory, 'i64'))
    }),
    read: (position, length) =>
      withTemporaryMemory(length, (contentMemory) => {
        readIntoMemory(pointer, contentMemory, length, BigInt(position))
        return new DataView(wasm.heap8u().slice(Number(contentMemory), Number(contentMemory) + length).buffer)
      }),
  }
}
