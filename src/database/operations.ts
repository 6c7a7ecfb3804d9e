/** Reading and writing records: what a transaction hands to its body, and what everybody else queues. */
import { errorText } from '@/common/errors'
import { generateLocalRowId } from '@/common/row-id'
import { isBlank, isRecord } from '@/common/values'
import { fileLogger } from '@/logging/file-logger'
import { platform, type SqlRow } from '@/platform'
import { findBusinessTable, keyOf } from './business-tables'
import { logDataOp, shouldLogDataOp } from './journal'
import type { DataRecord } from './journal/snapshot'
import { escapeSqliteStringLiteral as quote, toSqlValue } from './literals'
import type { RowValues } from './schema'
import { getColumnsEditedWithData } from './unsent'

/** Bound, in order, to the question marks of a statement or condition. */
export type SqlParameters = readonly unknown[]

/** Decides when work runs: at once, in the write queue, or as a step of a transaction. */
export type Scheduler = <T>(work: () => Promise<T>) => Promise<T>

export interface Page {
  column: string
  where?: string
  count: number
  /** Counts from 1. */
  number: number
}

const IDS_PER_LINE = 500

export const currentDatabase = { name: 'korvel', path: '_doc/korvel.db' }

export function requireTable(table: string): void {
  if (!table) throw new Error('The first parameter tableName is required')
}

async function query<T>(sql: string, values: SqlParameters = []): Promise<T[]> {
  if (typeof sql !== 'string') throw new Error('"The type of "sql" is wrong, it should be "String".')
  return platform.sqlite.query<T>(currentDatabase.name, sql, values.map(toSqlValue))
}

/** Runs one statement past the write queue: only for work that the queue is running. */
export const execSql = (sql: string, values: SqlParameters = []): Promise<number> =>
  platform.sqlite.run(currentDatabase.name, sql, values.map(toSqlValue))

/** Keeps everything that the work writes or nothing of it, inside a transaction and outside. */
async function atomically<T>(work: () => Promise<T>): Promise<T> {
  try {
    await execSql('SAVEPOINT list')
    const result = await work()
    await execSql('RELEASE list')
    return result
  } catch (error) {
    await execSql('ROLLBACK TO list').catch(() => {})
    await execSql('RELEASE list').catch(() => {})
    throw error
  }
}

const runMany = (sql: string, valueLists: readonly SqlParameters[]): Promise<number> =>
  platform.sqlite.runMany(
    currentDatabase.name,
    sql,
    valueLists.map((values) => values.map(toSqlValue)),
  )

function insertSql(table: string, columns: string[]): string {
  const places = columns.map(() => '?').join()
  return `INSERT INTO ${quote(table)} (${columns.map(quote).join()}) VALUES (${places})`
}

/** Neighbours with the same columns, which can share a statement. */
function groupByColumns(records: readonly DataRecord[]): DataRecord[][] {
  const groups: DataRecord[][] = []
  let columns: string | undefined
  for (const record of records) {
    const own = Object.keys(record).join()
    if (own !== columns) groups.push([])
    columns = own
    groups.at(-1)!.push(record)
  }
  return groups
}

const insertList = (table: string, records: readonly DataRecord[]): Promise<number> =>
  atomically(async () => {
    let changed = 0
    for (const group of groupByColumns(records)) {
      changed += await runMany(insertSql(table, Object.keys(group[0]!)), group.map(Object.values))
    }
    return changed
  })

function update(table: string, data: DataRecord, condition: string, values: SqlParameters): Promise<number> {
  const entry = 'data' in data ? findBusinessTable(table) : undefined
  const along = Object.entries(entry ? getColumnsEditedWithData(entry) : {}).filter(
    ([column]) => !(column in data),
  )
  const changes = [
    ...Object.keys(data).map((column) => `${quote(column)} = ?`),
    ...along.map(([column, value]) => `${column} = ${value}`),
  ]
  return execSql(`UPDATE ${quote(table)} SET ${changes.join()}${condition}`, [
    ...Object.values(data),
    ...values,
  ])
}

/** A record without an id would take the next free one, which the page beside it may just be giving to its own. */
function withId(table: string, record: unknown): unknown {
  const key = findBusinessTable(table)?.key
  return key && isRecord(record) && isBlank(record[key]) ? { ...record, [key]: generateLocalRowId() } : record
}

/**
 * What the journal keeps of a change to all rows that meet a condition: with their ids, because it couldn't tell
 * otherwise whose they are. It shortens long lists, but never a list that is JSON already.
 */
async function withRows(
  table: string,
  data: unknown,
  where = 'true',
  values?: SqlParameters,
): Promise<unknown[]> {
  if (!isRecord(data) || !shouldLogDataOp(table)) return [data]
  const key = keyOf(table)
  const rows = await query<SqlRow>(`SELECT ${key} AS id FROM ${quote(table)} WHERE ${where}`, values).catch(
    () => [],
  )
  const ids = rows.map(({ id }) => id)
  if (ids.length < 2) return [{ ...data, ...(ids.length && { [key]: ids[0] }) }]
  const lines = []
  for (let first = 0; first < ids.length; first += IDS_PER_LINE)
    lines.push({ ...data, [key]: JSON.stringify(ids.slice(first, first + IDS_PER_LINE)) })
  return lines
}

const actionOf = (data: unknown) => (isRecord(data) && data.is_deleted === 1 ? 'delete' : 'update')

interface RecordWrite {
  action: 'add' | 'edit' | 'delete'
  table: string
  /** How the journal calls it, and what it keeps, a line each. */
  journaled: [action: string, ...data: unknown[]]
  write: () => Promise<number>
}

/** The journal comes first, so that a record can be found again when its write never reaches the database. */
async function writeRecord({ action, table, journaled, write }: RecordWrite): Promise<number> {
  const [name, ...lines] = journaled
  for (const data of lines) logDataOp(table, name, data)
  try {
    requireTable(table)
    return await write()
  } catch (error) {
    fileLogger.error('SQLITE-WRITE', '写入失败(数据未落库)', { action, table, message: errorText(error) })
    throw error
  }
}

/** The same operations for everybody; only the moment at which they run differs. */
export function createDatabaseOperations(inTurn: Scheduler) {
  return {
    sqlModel: <T = SqlRow>(sql: string, values?: SqlParameters): Promise<T[]> =>
      inTurn(() => query<T>(sql, values)),

    /** All rows, or some columns of them, or those that meet a condition. */
    findModel: <T = SqlRow>(
      table: string,
      options: string | readonly string[] = '',
      values?: SqlParameters,
    ): Promise<T[]> =>
      inTurn(async () => {
        requireTable(table)
        if (Array.isArray(options)) return query<T>(`SELECT ${options.join()} FROM ${quote(table)}`)
        if (typeof options !== 'string') throw new Error('The options is an error type')
        return query<T>(`SELECT * FROM ${quote(table)}${options && ` WHERE ${options}`}`, values)
      }),

    pageModel: <T = SqlRow>(table: string, page: Page, values: SqlParameters = []): Promise<T[]> =>
      inTurn(async () => {
        if (!isRecord(page)) throw new Error('The first parameter of Model.limit should be "Object".')
        const { column, where, count, number } = page
        const condition = where ? ` WHERE ${where}` : ''
        return query<T>(`SELECT ${column} FROM ${quote(table)}${condition} LIMIT ? OFFSET ?`, [
          ...values,
          count,
          (number - 1) * count,
        ])
      }),

    /** A list is written as a whole or not at all. Answers the number of new rows. */
    addModel: <T extends string>(table: T, data: RowValues<T> | readonly RowValues<T>[]): Promise<number> =>
      inTurn(() => {
        const added: unknown = Array.isArray(data)
          ? data.map((one) => withId(table, one))
          : withId(table, data)
        return writeRecord({
          action: 'add',
          table,
          // Of records that only the server's lists hold, a sample will do.
          journaled: ['add', ...(Array.isArray(added) && findBusinessTable(table) ? added : [added])],
          async write() {
            if (Array.isArray(added)) return insertList(table, added)
            if (!isRecord(added)) throw new Error('The second parameter should be "Object" or "Array".')
            return execSql(insertSql(table, Object.keys(added)), Object.values(added))
          },
        })
      }),

    /** Changes one row. Answers 0 when there is none with this id. */
    editRow: <T extends string>(table: T, id: number, data: RowValues<T>): Promise<number> =>
      inTurn(() =>
        writeRecord({
          action: 'edit',
          table,
          journaled: [actionOf(data), { ...data, [keyOf(table)]: id }],
          write: () => update(table, data, ` WHERE ${keyOf(table)} = ?`, [id]),
        }),
      ),

    /** `(table, data)` changes every row, `(table, condition, data, values?)` those that meet the condition. */
    editModel: <T extends string>(
      table: T,
      ...args: [data: RowValues<T>] | [where: string, data: RowValues<T>, values?: SqlParameters]
    ): Promise<number> => {
      const [where, data, values = []] = args.length === 1 ? [undefined, args[0]] : args
      return inTurn(async () =>
        writeRecord({
          action: 'edit',
          table,
          journaled: [actionOf(data), ...(await withRows(table, data, where, values))],
          async write() {
            if (!isRecord(args[0]) && typeof args[0] !== 'string')
              throw new Error('The second parameter of Model.update should be "Object" or "String".')
            if (!isRecord(data)) throw new Error('The third parameter should be "Objrct" or "undefined".')
            return update(table, data, where === undefined ? '' : ` WHERE ${where}`, values)
          },
        }),
      )
    },

    /** Without a condition every row goes. */
    delModel: (table: string, where?: string, values?: SqlParameters): Promise<number> =>
      inTurn(async () =>
        writeRecord({
          action: 'delete',
          table,
          // A table that is emptied has more rows than the journal has room for.
          journaled: ['physical_delete', ...(where ? await withRows(table, { where }, where, values) : [{}])],
          async write() {
            if (where !== undefined && typeof where !== 'string')
              throw new Error('The second parameter "String".')
            return execSql(`DELETE FROM ${quote(table)}${where ? ` WHERE ${where}` : ''}`, values)
          },
        }),
      ),

    execSql: (sql: string, values?: SqlParameters): Promise<number> => inTurn(() => execSql(sql, values)),

    /** One statement for many lists of values, of which all are written or none. */
    runMany: (sql: string, valueLists: readonly SqlParameters[]): Promise<number> =>
      inTurn(() => atomically(() => runMany(sql, valueLists))),
  }
}

/** What the body of a transaction works with. */
export type Tx = ReturnType<typeof createDatabaseOperations>
