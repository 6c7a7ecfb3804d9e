/** Restores deleted rows, except those whose record exists again. */
import { IN_LIST_SQL, inBatches } from '../batches'
import {
  type BusinessTable,
  type BusinessTableName,
  buildNotEmptyCondition,
  getTablesWith,
} from '../business-tables'
import { editModel, sqlModel } from '../connection'
import { notDeletedCondition } from '../soft-delete'

const ROWS_PER_BATCH = 3
const BATCH_PAUSE_MS = 280
const SLOW_COUNT_MS = 1_000

const RESTORABLE_TABLES = getTablesWith('duplicateKey')

interface LabeledTable {
  tableKey: BusinessTableName
  label: string
}

export interface RestorableRowCount extends LabeledTable {
  count: number
}

export interface RestoreProgress extends LabeledTable {
  tableRestored: number
  tableTotal: number
  grandRestored: number
  grandTotal: number
  percent: number
}

const toLabeledTable = ({ table, label }: BusinessTable): LabeledTable => ({ tableKey: table, label })

/**
 * Returns SQL for a value in capitals, because an ID number may end in "x" or "X". Without a value, it is an empty text.
 */
const buildNormalizedValueSql = (column: string) =>
  `iif(${buildNotEmptyCondition(column)}, upper(trim(${column})), '')`

const HAS_SERVER_ID_CONDITION = buildNotEmptyCondition('itemId')

/**
 * Matches a row if an undeleted row has the same values. The values are joined to one text, because SQLite doesn't use
 * an index for a list of values.
 */
function buildSameValuesCondition(table: string, columns: readonly string[], condition = 'true'): string {
  const joinedValuesSql = columns.map(buildNormalizedValueSql).join(" || '|' || ")
  return `${joinedValuesSql} IN (SELECT ${joinedValuesSql} FROM ${table} WHERE ${notDeletedCondition()} AND ${condition})`
}

/** Returns the columns that identify a record without a server identifier, such as the resident and the day. */
const getLinkColumns = ({ linkKey }: BusinessTable): readonly string[] =>
  linkKey ? [...linkKey.columns, linkKey.day ?? []].flat() : []

/**
 * Matches rows whose record exists again: a household with the same head, a row with the same `duplicateKey` values, or,
 * for rows without a server identifier, a record from the server with the same resident and day. Another local record
 * doesn't count, because both can stay.
 */
function buildExistsAgainCondition(entry: BusinessTable): string {
  const { table, headKey, linkKey, duplicateKey = [] } = entry
  if (headKey) return buildSameValuesCondition(table, [headKey])
  const duplicateCondition = buildSameValuesCondition(table, duplicateKey)
  if (!linkKey) return duplicateCondition
  return `iif(${HAS_SERVER_ID_CONDITION}, ${duplicateCondition}, ${buildSameValuesCondition(table, getLinkColumns(entry), HAS_SERVER_ID_CONDITION)})`
}

function buildRestorableRowsSql(entry: BusinessTable): string {
  const headCondition = entry.headKey ? buildNotEmptyCondition(entry.headKey) : 'true'
  return `${entry.table} WHERE is_deleted = 1 AND ${headCondition} AND NOT ${buildExistsAgainCondition(entry)}`
}

async function countMatchingRows({ table, label }: BusinessTable, rowsSql: string): Promise<number> {
  try {
    const [result] = await sqlModel<{ count: number }>(`SELECT count(*) AS count FROM ${rowsSql}`)
    return result?.count ?? 0
  } catch (error) {
    console.error(`[数据恢复] 统计 ${label}(${table}) 失败`, error)
    return 0
  }
}

/** Calls `onProgress` before each table is counted. `index` starts at 1. */
export async function countRestorableDeletedRowsByTable(
  onProgress?: (at: LabeledTable & { index: number; total: number }) => void,
): Promise<RestorableRowCount[]> {
  const counts: RestorableRowCount[] = []
  for (const [index, entry] of RESTORABLE_TABLES.entries()) {
    onProgress?.({ ...toLabeledTable(entry), index: index + 1, total: RESTORABLE_TABLES.length })
    const startedAt = Date.now()
    counts.push({
      ...toLabeledTable(entry),
      count: await countMatchingRows(entry, buildRestorableRowsSql(entry)),
    })
    const costMs = Date.now() - startedAt
    if (costMs > SLOW_COUNT_MS) console.error(`[数据恢复] 统计 ${entry.label} 较慢：${costMs}ms`)
  }
  return counts
}

/** Counts the restorable rows that would duplicate a record of the same resident and day. */
export async function countRestoreIdentityConflictsByTable(): Promise<
  (LabeledTable & { conflictCount: number })[]
> {
  const conflictCounts = []
  for (const entry of getTablesWith('duplicateKey', 'linkKey')) {
    const linkColumns = getLinkColumns(entry)
    const conflictsSql = `${buildRestorableRowsSql(entry)} AND ${buildNotEmptyCondition(linkColumns[0]!)} AND ${buildSameValuesCondition(entry.table, linkColumns)}`
    conflictCounts.push({
      ...toLabeledTable(entry),
      conflictCount: await countMatchingRows(entry, conflictsSql),
    })
  }
  return conflictCounts
}

async function readRestorableIds(entry: BusinessTable): Promise<number[]> {
  try {
    const rows = await sqlModel<{ id: number }>(`SELECT id FROM ${buildRestorableRowsSql(entry)} ORDER BY id`)
    return rows.map(({ id }) => id)
  } catch (error) {
    console.error(`[数据恢复] 读取 ${entry.table} 待恢复行失败`, error)
    return []
  }
}

async function restoreRows({ table }: BusinessTable, ids: readonly number[]): Promise<number> {
  try {
    return await editModel(table, `id ${IN_LIST_SQL}`, { is_deleted: 0, delete_time: null }, [ids])
  } catch (error) {
    console.error(`[数据恢复] 恢复 ${table} 批次失败`, error)
    return 0
  }
}

/** Uses small batches with pauses, so that the pages stay responsive. Calls `onProgress` after each batch. */
export async function restoreDeletedRowsWithProgress(onProgress?: (at: RestoreProgress) => void) {
  const tablesWithRestorableIds = []
  for (const entry of RESTORABLE_TABLES)
    tablesWithRestorableIds.push({ entry, ids: await readRestorableIds(entry) })
  const grandTotal = tablesWithRestorableIds.reduce((total, { ids }) => total + ids.length, 0)
  let grandRestored = 0
  const tables: (LabeledTable & { restored: number; total: number })[] = []
  for (const { entry, ids } of tablesWithRestorableIds) {
    const tableResult = { ...toLabeledTable(entry), restored: 0, total: ids.length }
    for await (const batch of inBatches(ids, ROWS_PER_BATCH, BATCH_PAUSE_MS)) {
      const restoredCount = await restoreRows(entry, batch)
      tableResult.restored += restoredCount
      grandRestored += restoredCount
      onProgress?.({
        ...toLabeledTable(entry),
        tableRestored: tableResult.restored,
        tableTotal: tableResult.total,
        grandRestored,
        grandTotal,
        percent: Math.round((grandRestored / grandTotal) * 100),
      })
    }
    tables.push(tableResult)
  }
  return { grandTotal, grandRestored, tables }
}
