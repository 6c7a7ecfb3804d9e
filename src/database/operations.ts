/** Reads and writes records. Transactions and the write queue share these operations. */
import { errorText } from '@/common/errors'
import { generateLocalRowId } from '@/common/row-ids'
import { isBlank, isRecord } from '@/common/values'
import { fileLogger } from '@/logging/file-logger'
import { platform, type SqlRow } from '@/platform'
import { findBusinessTable, getRowIdColumn } from './business-tables'
import { logDataOp, shouldLogDataOp } from './journal'
import type { DataRecord } from './journal/snapshot'
import { escapeSqliteStringLiteral as quote, toSqlValue } from './literals'
import type { RowValues } from './schema'
import { getColumnsEditedWithData } from './unsent'

/** The values for the question marks of a statement, in order. */
export type SqlParameters = readonly unknown[]

/** Decides when a database operation runs: at once, in the write queue, or as a step of a transaction. */
export type Scheduler = <T>(work: () => Promise<T>) => Promise<T>

export interface PageQuery {
  column: string
  where?: string
  count: number
  /** The page number, starting at 1. */
  number: number
}

const IDS_PER_JOURNAL_LINE = 500

export const currentDatabase = { name: 'korvel', path: '_doc/korvel.db' }

export function requireTableName(table: string): void {
  if (!table) throw new Error('The first parameter tableName is required')
}

async function query<T>(sql: string, values: SqlParameters = []): Promise<T[]> {
  if (typeof sql !== 'string') throw new Error('"The type of "sql" is wrong, it should be "String".')
  return platform.sqlite.query<T>(currentDatabase.name, sql, values.map(toSqlValue))
}

/** Bypasses the write queue. Call it only from tasks that the queue runs. */
export const execSql = (sql: string, values: SqlParameters = []): Promise<number> =>
  platform.sqlite.run(currentDatabase.name, sql, values.map(toSqlValue))

/** Rolls back all writes of `work` if it fails. A savepoint works inside and outside of a transaction. */
async function runAtomically<T>(work: () => Promise<T>): Promise<T> {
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

function buildInsertSql(table: string, columns: string[]): string {
  const placeholders = columns.map(() => '?').join()
  return `INSERT INTO ${quote(table)} (${columns.map(quote).join()}) VALUES (${placeholders})`
}

/** Groups successive records with the same columns, because these can share a statement. */
function groupByColumns(records: readonly DataRecord[]): DataRecord[][] {
  const groups: DataRecord[][] = []
  let groupColumns: string | undefined
  for (const record of records) {
    const columnNames = Object.keys(record).join()
    if (columnNames !== groupColumns) groups.push([])
    groupColumns = columnNames
    groups.at(-1)!.push(record)
  }
  return groups
}

const insertRecords = (table: string, records: readonly DataRecord[]): Promise<number> =>
  runAtomically(async () => {
    let insertedCount = 0
    for (const group of groupByColumns(records)) {
      insertedCount += await runMany(buildInsertSql(table, Object.keys(group[0]!)), group.map(Object.values))
    }
    return insertedCount
  })

function updateRows(
  table: string,
  data: DataRecord,
  whereClause: string,
  values: SqlParameters,
): Promise<number> {
  const businessTable = 'data' in data ? findBusinessTable(table) : undefined
  const dependentColumns = Object.entries(
    businessTable ? getColumnsEditedWithData(businessTable) : {},
  ).filter(([column]) => !(column in data))
  const assignments = [
    ...Object.keys(data).map((column) => `${quote(column)} = ?`),
    ...dependentColumns.map(([column, value]) => `${column} = ${value}`),
  ]
  return execSql(`UPDATE ${quote(table)} SET ${assignments.join()}${whereClause}`, [
    ...Object.values(data),
    ...values,
  ])
}

/**
 * Adds a new row ID to a record without one. SQLite would use the next free ID, which another page may be about to use.
 */
function ensureRowId(table: string, record: unknown): unknown {
  const idColumn = findBusinessTable(table)?.key
  return idColumn && isRecord(record) && isBlank(record[idColumn])
    ? { ...record, [idColumn]: generateLocalRowId() }
    : record
}

/**
 * Returns the journal lines for a change of all rows that match a condition. The lines name the row IDs, because a
 * recovery couldn't evaluate the condition. The IDs are JSON text, because the journal shortens long lists.
 */
async function buildJournalLines(
  table: string,
  data: unknown,
  where = 'true',
  values?: SqlParameters,
): Promise<unknown[]> {
  if (!isRecord(data) || !shouldLogDataOp(table)) return [data]
  const idColumn = getRowIdColumn(table)
  const rows = await query<SqlRow>(
    `SELECT ${idColumn} AS id FROM ${quote(table)} WHERE ${where}`,
    values,
  ).catch(() => [])
  const ids = rows.map(({ id }) => id)
  if (ids.length < 2) return [{ ...data, ...(ids.length && { [idColumn]: ids[0] }) }]
  const lines = []
  for (let start = 0; start < ids.length; start += IDS_PER_JOURNAL_LINE)
    lines.push({ ...data, [idColumn]: JSON.stringify(ids.slice(start, start + IDS_PER_JOURNAL_LINE)) })
  return lines
}

const getJournalAction = (data: unknown) => (isRecord(data) && data.is_deleted === 1 ? 'delete' : 'update')

interface JournaledWrite {
  action: 'add' | 'edit' | 'delete'
  table: string
  /** The name of the action in the journal, followed by the data of each journal line. */
  journaled: [action: string, ...data: unknown[]]
  write: () => Promise<number>
}

/** Writes to the journal first, so that the record can be recovered if the database write fails. */
async function runJournaledWrite({ action, table, journaled, write }: JournaledWrite): Promise<number> {
  const [journalAction, ...lines] = journaled
  for (const data of lines) logDataOp(table, journalAction, data)
  try {
    requireTableName(table)
    return await write()
  } catch (error) {
    fileLogger.error('SQLITE-WRITE', '写入失败(数据未落库)', { action, table, message: errorText(error) })
    throw error
  }
}

/** Creates the functions that read and write records. `schedule` decides when each call runs. */
export function createDatabaseOperations(schedule: Scheduler) {
  return {
    sqlModel: <T = SqlRow>(sql: string, values?: SqlParameters): Promise<T[]> =>
      schedule(() => query<T>(sql, values)),

    /** Returns all rows, some columns of all rows, or the rows that match a condition. */
    findModel: <T = SqlRow>(
      table: string,
      options: string | readonly string[] = '',
      values?: SqlParameters,
    ): Promise<T[]> =>
      schedule(async () => {
        requireTableName(table)
        if (Array.isArray(options)) return query<T>(`SELECT ${options.join()} FROM ${quote(table)}`)
        if (typeof options !== 'string') throw new Error('The options is an error type')
        return query<T>(`SELECT * FROM ${quote(table)}${options && ` WHERE ${options}`}`, values)
      }),

    pageModel: <T = SqlRow>(table: string, page: PageQuery, values: SqlParameters = []): Promise<T[]> =>
      schedule(async () => {
        if (!isRecord(page)) throw new Error('The first parameter of Model.limit should be "Object".')
        const { column, where, count, number } = page
        const whereClause = where ? ` WHERE ${where}` : ''
        return query<T>(`SELECT ${column} FROM ${quote(table)}${whereClause} LIMIT ? OFFSET ?`, [
          ...values,
          count,
          (number - 1) * count,
        ])
      }),

    /** Inserts a whole list or nothing. Returns the number of new rows. */
    addModel: <T extends string>(table: T, data: RowValues<T> | readonly RowValues<T>[]): Promise<number> =>
      schedule(() => {
        const dataWithIds: unknown = Array.isArray(data)
          ? data.map((record) => ensureRowId(table, record))
          : ensureRowId(table, data)
        return runJournaledWrite({
          action: 'add',
          table,
          // Each business record gets its own journal line. Other lists, such as products, come from the server, so a
          // single line with a sample is enough.
          journaled: [
            'add',
            ...(Array.isArray(dataWithIds) && findBusinessTable(table) ? dataWithIds : [dataWithIds]),
          ],
          async write() {
            if (Array.isArray(dataWithIds)) return insertRecords(table, dataWithIds)
            if (!isRecord(dataWithIds)) throw new Error('The second parameter should be "Object" or "Array".')
            return execSql(buildInsertSql(table, Object.keys(dataWithIds)), Object.values(dataWithIds))
          },
        })
      }),

    /** Changes one row. Returns 0 if no row has this ID. */
    editRow: <T extends string>(table: T, id: number, data: RowValues<T>): Promise<number> =>
      schedule(() =>
        runJournaledWrite({
          action: 'edit',
          table,
          journaled: [getJournalAction(data), { ...data, [getRowIdColumn(table)]: id }],
          write: () => updateRows(table, data, ` WHERE ${getRowIdColumn(table)} = ?`, [id]),
        }),
      ),

    /** `(table, data)` changes all rows, `(table, condition, data, values?)` only those that match the condition. */
    editModel: <T extends string>(
      table: T,
      ...args: [data: RowValues<T>] | [where: string, data: RowValues<T>, values?: SqlParameters]
    ): Promise<number> => {
      const [where, data, values = []] = args.length === 1 ? [undefined, args[0]] : args
      return schedule(async () =>
        runJournaledWrite({
          action: 'edit',
          table,
          journaled: [getJournalAction(data), ...(await buildJournalLines(table, data, where, values))],
          async write() {
            if (!isRecord(args[0]) && typeof args[0] !== 'string')
              throw new Error('The second parameter of Model.update should be "Object" or "String".')
            if (!isRecord(data)) throw new Error('The third parameter should be "Objrct" or "undefined".')
            return updateRows(table, data, where === undefined ? '' : ` WHERE ${where}`, values)
          },
        }),
      )
    },

    /** Deletes all rows if there is no condition. */
    delModel: (table: string, where?: string, values?: SqlParameters): Promise<number> =>
      schedule(async () =>
        runJournaledWrite({
          action: 'delete',
          table,
          // A deletion of all rows is journaled without their IDs, because there may be too many.
          journaled: [
            'physical_delete',
            ...(where ? await buildJournalLines(table, { where }, where, values) : [{}]),
          ],
          async write() {
            if (where !== undefined && typeof where !== 'string')
              throw new Error('The second parameter "String".')
            return execSql(`DELETE FROM ${quote(table)}${where ? ` WHERE ${where}` : ''}`, values)
          },
        }),
      ),

    execSql: (sql: string, values?: SqlParameters): Promise<number> => schedule(() => execSql(sql, values)),

    /** Runs the statement once for each list of values. If one run fails, nothing is stored. */
    runMany: (sql: string, valueLists: readonly SqlParameters[]): Promise<number> =>
      schedule(() => runAtomically(() => runMany(sql, valueLists))),
  }
}

/** The operations that a transaction passes to its body. */
export type Tx = ReturnType<typeof createDatabaseOperations>
