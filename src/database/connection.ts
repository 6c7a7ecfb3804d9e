/** Access to the local database: records, tables and indexes. Reads bypass the write queue. */
import { errorText } from '@/common/errors'
import { fileLogger } from '@/logging/file-logger'
import { platform } from '@/platform'
import { escapeSqliteStringLiteral as quote } from './literals'
import { createDatabaseOperations, currentDatabase, execSql, requireTableName } from './operations'
import { waitForPreparation } from './readiness'
import { type ColumnDefinitions, getColumnDefinitions } from './schema'
import { buildCreateIndexSql, buildCreateTableSql } from './table-sql'
import { enqueueSqliteWriteTask, runQueuedSqliteWriteStatement } from './write-queue'

/** These reads wait until the database is prepared, because pages may be opened earlier. */
export const { sqlModel, findModel, pageModel } = createDatabaseOperations(async (work) => {
  await waitForPreparation()
  return work()
})
/** Used by the preparation itself, which would otherwise wait for its own end. */
export const { sqlModel: queryWithoutWaiting } = createDatabaseOperations((work) => work())
export const { addModel, editRow, editModel, delModel } = createDatabaseOperations(enqueueSqliteWriteTask)

export const isExist = (table: string) =>
  sqlModel<{ isExist: number }>(
    "SELECT count(*) AS isExist FROM sqlite_master WHERE type = 'table' AND name = ?",
    [table],
  )

async function tableExists(table: string, failureMessage: string): Promise<boolean> {
  requireTableName(table)
  try {
    const [row] = await isExist(table)
    return Boolean(row?.isExist)
  } catch (error) {
    fileLogger.error('SQLITE-INIT', failureMessage, { message: errorText(error) })
    throw error
  }
}

/** Does nothing if the table exists. */
export const createTable = (table: string, columns: ColumnDefinitions): Promise<void> =>
  enqueueSqliteWriteTask(async () => {
    if (!(await tableExists(table, '建表失败'))) await execSql(buildCreateTableSql(table, columns))
  })

export const dropModel = (table: string): Promise<void> =>
  enqueueSqliteWriteTask(async () => {
    if (await tableExists(table, '删表失败')) await execSql(`DROP TABLE ${quote(table)}`)
  })

/** Creates a table with the columns that the schema defines. */
export async function initTable(table: string): Promise<void> {
  await createTable(table, getColumnDefinitions(table))
}

export const createIndex = (table: string, name: string, columns: readonly string[]): Promise<number> =>
  runQueuedSqliteWriteStatement(buildCreateIndexSql(table, name, columns))

export const dropIndex = (name: string): Promise<number> =>
  runQueuedSqliteWriteStatement(`DROP INDEX IF EXISTS ${quote(name)}`)

export async function openDatabase(database = currentDatabase): Promise<void> {
  Object.assign(currentDatabase, database)
  await platform.sqlite.open(currentDatabase.name, currentDatabase.path)
}

export const closeDatabase = (): Promise<void> => platform.sqlite.close(currentDatabase.name)
