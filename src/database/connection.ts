/** The local database: records, tables and indexes. Reads never wait for writes. */
import { errorText } from '@/common/errors'
import { fileLogger } from '@/logging/file-logger'
import { platform } from '@/platform'
import { escapeSqliteStringLiteral as quote } from './literals'
import { connection, execSql, operations, requireTable } from './operations'
import { waitForPreparation } from './readiness'
import { type Columns, columnsOf } from './schema'
import { createIndexSql, createTableSql } from './table-sql'
import { enqueueSqliteWriteTask, runQueuedSqliteWriteStatement } from './write-queue'

/** Pages may be opened before the database is. */
export const { sqlModel, findModel, pageModel } = operations(async (work) => {
  await waitForPreparation()
  return work()
})
/** For the preparation itself. */
export const { sqlModel: readAtOnce } = operations((work) => work())
export const { addModel, editRow, editModel, delModel } = operations(enqueueSqliteWriteTask)

export const isExist = (table: string) =>
  sqlModel<{ isExist: number }>(
    "SELECT count(*) AS isExist FROM sqlite_master WHERE type = 'table' AND name = ?",
    [table],
  )

async function tableExists(table: string, failure: string): Promise<boolean> {
  requireTable(table)
  try {
    const [found] = await isExist(table)
    return Boolean(found?.isExist)
  } catch (error) {
    fileLogger.error('SQLITE-INIT', failure, { message: errorText(error) })
    throw error
  }
}

/** Leaves a table that exists as it is. */
export const create = (table: string, columns: Columns): Promise<void> =>
  enqueueSqliteWriteTask(async () => {
    if (!(await tableExists(table, '建表失败'))) await execSql(createTableSql(table, columns))
  })

export const dropModel = (table: string): Promise<void> =>
  enqueueSqliteWriteTask(async () => {
    if (await tableExists(table, '删表失败')) await execSql(`DROP TABLE ${quote(table)}`)
  })

/** Creates a table of the schema. */
export async function initTable(table: string): Promise<void> {
  await create(table, columnsOf(table))
}

export const createIndex = (table: string, name: string, columns: readonly string[]): Promise<number> =>
  runQueuedSqliteWriteStatement(createIndexSql(table, name, columns))

export const dropIndex = (name: string): Promise<number> =>
  runQueuedSqliteWriteStatement(`DROP INDEX IF EXISTS ${quote(name)}`)

export async function connect(to = connection): Promise<void> {
  Object.assign(connection, to)
  await platform.sqlite.open(connection.name, connection.path)
}

export const close = (): Promise<void> => platform.sqlite.close(connection.name)
