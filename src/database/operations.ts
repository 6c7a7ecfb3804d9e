/** Reading and writing records: what a transaction hands to its body, and what everybody else queues. */
import { errorText } from '@/common/errors'
import { isRecord } from '@/common/values'
import { fileLogger } from '@/logging/file-logger'
import { platform, type Row } from '@/platform'
import { logDataOp } from './journal'
import type { DataRecord } from './journal/snapshot'
import { escapeSqliteStringLiteral as quote, toSqlValue } from './literals'
import type { TableRecord } from './schema'

/** Bound, in order, to the question marks of a statement or condition. */
export type Values = readonly unknown[]

/** Decides when work runs: at once, in the write queue, or as a step of a transaction. */
export type InTurn = <T>(work: () => Promise<T>) => Promise<T>

export interface Page {
  column: string
  where?: string
  count: number
  /** Counts from 1. */
  number: number
}

export const connection = { name: 'korvel', path: '_doc/korvel.db' }

export function requireTable(table: string): void {
  if (!table) throw new Error('The first parameter tableName is required')
}

async function query<T>(sql: string, values: Values = []): Promise<T[]> {
  if (typeof sql !== 'string') throw new Error('"The type of "sql" is wrong, it should be "String".')
  return platform.sqlite.query<T>(connection.name, sql, values.map(toSqlValue))
}

/** Runs one statement past the write queue: only for work that the queue is running. */
export const execSql = (sql: string, values: Values = []): Promise<number> =>
  platform.sqlite.run(connection.name, sql, values.map(toSqlValue))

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

const runMany = (sql: string, valueLists: readonly Values[]): Promise<number> =>
  platform.sqlite.runMany(
    connection.name,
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

function update(table: string, data: DataRecord, condition: string, values: Values): Promise<number> {
  const changes = Object.keys(data).map((column) => `${quote(column)} = ?`)
  return execSql(`UPDATE ${quote(table)} SET ${changes.join()}${condition}`, [
    ...Object.values(data),
    ...values,
  ])
}

/**
 * The rows that a condition names. Changes seldom repeat their id, and without it the journal couldn't tell whose
 * they are.
 */
function namedRows(where = '', values: Values = []): DataRecord {
  const [, key] = /^\s*(id|appId)\s*(?:=\s*\?|IN\s*\(.*\?\)+)\s*$/.exec(where) ?? []
  const ids = values.flat()
  return key ? { [key]: ids.length > 1 ? ids : ids[0] } : {}
}

interface RecordWrite {
  action: 'add' | 'edit' | 'delete'
  table: string
  /** How the journal calls it, and what it keeps. */
  journaled: [action: string, data: unknown]
  write: () => Promise<number>
}

/** The journal comes first, so that a record can be found again when its write never reaches the database. */
async function writeRecord({ action, table, journaled, write }: RecordWrite): Promise<number> {
  logDataOp(table, ...journaled)
  try {
    requireTable(table)
    return await write()
  } catch (error) {
    fileLogger.error('SQLITE-WRITE', '写入失败(数据未落库)', { action, table, message: errorText(error) })
    throw error
  }
}

/** The same operations for everybody; only the moment at which they run differs. */
export function operations(inTurn: InTurn) {
  return {
    sqlModel: <T = Row>(sql: string, values?: Values): Promise<T[]> => inTurn(() => query<T>(sql, values)),

    /** All rows, or some columns of them, or those that meet a condition. */
    findModel: <T = Row>(
      table: string,
      options: string | readonly string[] = '',
      values?: Values,
    ): Promise<T[]> =>
      inTurn(async () => {
        requireTable(table)
        if (Array.isArray(options)) return query<T>(`SELECT ${options.join()} FROM ${quote(table)}`)
        if (typeof options !== 'string') throw new Error('The options is an error type')
        return query<T>(`SELECT * FROM ${quote(table)}${options && ` WHERE ${options}`}`, values)
      }),

    pageModel: <T = Row>(table: string, page: Page, values: Values = []): Promise<T[]> =>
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
    addModel: <T extends string>(
      table: T,
      data: TableRecord<T> | readonly TableRecord<T>[],
    ): Promise<number> =>
      inTurn(() =>
        writeRecord({
          action: 'add',
          table,
          journaled: ['add', data],
          async write() {
            if (Array.isArray(data)) return insertList(table, data)
            if (!isRecord(data)) throw new Error('The second parameter should be "Object" or "Array".')
            return execSql(insertSql(table, Object.keys(data)), Object.values(data))
          },
        }),
      ),

    /** `(table, data)` changes every row, `(table, condition, data, values?)` those that meet the condition. */
    editModel: <T extends string>(
      table: T,
      ...args: [data: TableRecord<T>] | [where: string, data: TableRecord<T>, values?: Values]
    ): Promise<number> => {
      const [where, data, values = []] = args.length === 1 ? [undefined, args[0]] : args
      return inTurn(() =>
        writeRecord({
          action: 'edit',
          table,
          journaled: [
            isRecord(data) && data.is_deleted === 1 ? 'delete' : 'update',
            isRecord(data) ? { ...data, ...namedRows(where, values) } : data,
          ],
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
    delModel: (table: string, where?: string, values?: Values): Promise<number> =>
      inTurn(() =>
        writeRecord({
          action: 'delete',
          table,
          journaled: ['physical_delete', { where, ...namedRows(where, values) }],
          async write() {
            if (where !== undefined && typeof where !== 'string')
              throw new Error('The second parameter "String".')
            return execSql(`DELETE FROM ${quote(table)}${where ? ` WHERE ${where}` : ''}`, values)
          },
        }),
      ),

    execSql: (sql: string, values?: Values): Promise<number> => inTurn(() => execSql(sql, values)),

    /** One statement for many lists of values, of which all are written or none. */
    runMany: (sql: string, valueLists: readonly Values[]): Promise<number> =>
      inTurn(() => atomically(() => runMany(sql, valueLists))),
  }
}

/** What the body of a transaction works with. */
export type Tx = ReturnType<typeof operations>
