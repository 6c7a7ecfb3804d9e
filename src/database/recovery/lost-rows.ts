/** Finds the row of a journaled record, and fills its empty columns or inserts the whole row again. */
import { timeToDay } from '@/common/dates'
import { safeParse } from '@/common/text'
import { isBlank } from '@/common/values'
import { findBusinessTable, getRowIdColumn } from '../business-tables'
import type { DataRecord } from '../journal/snapshot'
import { escapeSqliteStringLiteral as quote } from '../literals'
import type { Tx } from '../operations'
import { notDeletedCondition } from '../soft-delete'
import { buildRevertedRowCondition, buildUnsentCondition } from '../unsent'
import { type JournaledRecord, mergeVersions } from './journaled-records'
import {
  getIdNumberColumn,
  getNameColumn,
  getRecordIdentifiers,
  getRequiredColumns,
} from './record-identifiers'

type DatabaseReader = Pick<Tx, 'sqlModel'>

/** A record from the journal, reduced to the columns of its table. */
export interface LostRow {
  table: string
  columns: readonly string[]
  values: DataRecord
  /** Tells the doctor what has to be filled in again. */
  missing?: string
  owners: readonly string[]
}

export interface RecoveryOutcome {
  status: 'skipped' | 'noop' | 'patched' | 'inserted' | 'incomplete' | 'failed'
  reason?: string
}

/** Columns that aren't recovered, because they describe what happened to a row, not what the doctor entered. */
const ROW_STATE_COLUMNS = [
  'is_deleted',
  'delete_time',
  'log_data',
  'reason',
  'syncOrphanRevertedToNotUploadedAt',
  'digest',
]

/**
 * Stored as the reason of a row, this prevents its upload until the doctor saves it: missing values must not replace
 * those on the server.
 */
export const FORM_LOST_REASON = '表单内容未能从日志完整找回，请补填并保存后再上传'
export const PICTURES_LOST_REASON = '照片和签名未能从日志找回，请核对补填后保存'

/** Returns undefined if the table doesn't exist. */
export async function readLostRow(
  { sqlModel }: DatabaseReader,
  record: JournaledRecord,
): Promise<LostRow | undefined> {
  const { table } = record
  const tableInfo = await sqlModel<{ name: string }>('SELECT name FROM pragma_table_info(?)', [table])
  if (!tableInfo.length) return undefined
  const columns = tableInfo.map(({ name }) => name)
  const { values, lost, lacksPictures, owners } = mergeVersions(record)
  const recoverableColumns = columns.filter(
    (column) => column in values && !ROW_STATE_COLUMNS.includes(column),
  )
  const isFormLost = columns.some((column) => lost.has(column) || (column === 'data' && isBlank(values.data)))
  return {
    table,
    columns,
    values: Object.fromEntries(recoverableColumns.map((column) => [column, values[column]])),
    missing: isFormLost ? FORM_LOST_REASON : lacksPictures ? PICTURES_LOST_REASON : undefined,
    owners,
  }
}

/** Returns false if the journal only has what an upload changed in the record. */
export const isRestorable = ({ table, columns, values }: LostRow): boolean =>
  getRequiredColumns(table).every((column) => column in values || !columns.includes(column))

/** Returns the ID of the row, even if it is deleted, or undefined if the record is missing. */
export async function findRowId(
  { sqlModel }: DatabaseReader,
  { table, values, owners }: LostRow,
): Promise<number | undefined> {
  const findFirstRow = async (condition: string, boundValues: unknown[]) => {
    const columns = `${getRowIdColumn(table)} AS key, ${getIdNumberColumn(table)} AS owner, ${getNameColumn(table)} AS name`
    const [row] = await sqlModel<{ key: number; owner: string | null; name: string | null }>(
      `SELECT ${columns} FROM ${quote(table)} WHERE ${condition} LIMIT 1`,
      boundValues,
    )
    return row
  }
  const { rowIds, others } = getRecordIdentifiers(table, values)
  for (const identifier of rowIds) {
    const row = await findFirstRow(identifier.condition, identifier.values)
    // Skips a row of another resident, because a rebuilt database may have reused the ID. If only the ID number differs,
    // it is the same resident, whose number was being corrected when the application ended.
    const canHaveSameOwner = !row?.owner || !owners.length || owners.includes(row.owner.toUpperCase())
    if (row && (canHaveSameOwner || row.name === values[getNameColumn(table)])) return row.key
  }
  // Ignores deleted rows with another ID, because this record has replaced them.
  const eligibleRowCondition = rowIds.length ? notDeletedCondition() : 'true'
  for (const identifier of others) {
    const row = await findFirstRow(`${identifier.condition} AND ${eligibleRowCondition}`, identifier.values)
    if (row) return row.key
  }
  return undefined
}

/** Returns the recovered columns for which the condition is true in the stored row. */
async function findColumnsWhere(
  { sqlModel }: DatabaseReader,
  { table, values }: LostRow,
  rowId: number,
  condition: (column: string) => string,
): Promise<string[]> {
  const filledColumns = Object.keys(values).filter((column) => !isBlank(values[column]))
  const flagColumns = filledColumns.map((column) => `${condition(column)} AS ${column}`)
  const [flags = {}] = await sqlModel(
    `SELECT ${flagColumns.join()} FROM ${quote(table)} WHERE ${getRowIdColumn(table)} = ?`,
    [rowId],
  )
  return filledColumns.filter((column) => flags[column])
}

/**
 * Finds unsent forms that are damaged in the database but complete in the journal. Uploaded forms come back with the
 * next synchronisation.
 */
export async function findDamagedForms(
  reader: DatabaseReader,
  lostRow: LostRow,
  rowId: number,
): Promise<string[]> {
  const entry = findBusinessTable(lostRow.table)
  if (!entry) return []
  const unsentCondition = `${buildUnsentCondition(entry)} AND NOT ${buildRevertedRowCondition(entry)}`
  const damagedColumns = await findColumnsWhere(
    reader,
    lostRow,
    rowId,
    (column) => `(${column} GLOB '[[{]*' AND NOT json_valid(${column}) AND ${unsentCondition})`,
  )
  return damagedColumns.filter((column) => safeParse(lostRow.values[column], null))
}

/** Fills empty columns and replaces damaged forms. Overwrites no readable value. */
export async function repairRow(tx: Tx, rowId: number, lostRow: LostRow): Promise<RecoveryOutcome> {
  const { table, values, missing } = lostRow
  const damagedForms = await findDamagedForms(tx, lostRow, rowId)
  const emptyColumns = await findColumnsWhere(tx, lostRow, rowId, (column) => `ifnull(${column}, '') = ''`)
  // In an uploaded row, a restored `serverData` would make the record count as edited.
  const columnsToFill = [...damagedForms, ...emptyColumns].filter((column) => column !== 'serverData')
  if (!columnsToFill.length) return { status: 'noop', reason: '已存在且无缺失字段' }
  const reason = damagedForms.length > 0 && missing
  await tx.editRow(table, rowId, {
    ...Object.fromEntries(columnsToFill.map((column) => [column, values[column]])),
    ...(reason && { reason }),
  })
  return reason
    ? { status: 'incomplete', reason }
    : { status: 'patched', reason: `补全 ${columnsToFill.length} 个字段` }
}

/** Creates a form that a page can open in place of a lost one, so that the doctor can fill it in again. */
function createFormFromColumns(values: DataRecord): string {
  const fields = Object.entries(values).flatMap(([column, value]) => {
    if (column === 'itemId') return [['id', value]]
    if (typeof value === 'string') return [[column, value]]
    const isDate = column.endsWith('Date') && typeof value === 'number' && value > 0
    return isDate ? [[column, timeToDay(value, 'local')]] : []
  })
  return JSON.stringify(Object.fromEntries(fields))
}

export async function insertLostRow(tx: Tx, lostRow: LostRow): Promise<RecoveryOutcome> {
  const { table, columns, missing } = lostRow
  if (!isRestorable(lostRow)) return { status: 'failed', reason: '日志中只有部分内容，缺少姓名、类型或日期' }
  const row: DataRecord = { ...lostRow.values, is_deleted: 0 }
  const idColumn = getRowIdColumn(table)
  const [existingRow] = await tx.sqlModel(`SELECT 1 FROM ${quote(table)} WHERE ${idColumn} = ?`, [
    row[idColumn],
  ])
  if (existingRow) delete row[idColumn]
  if (columns.includes('data') && isBlank(row.data)) {
    Object.assign(row, { data: createFormFromColumns(row), compeleteRate: '0' })
  }
  if (missing) row.reason = missing
  await tx.addModel(
    table,
    Object.fromEntries(Object.entries(row).filter(([column]) => columns.includes(column))),
  )
  return missing ? { status: 'incomplete', reason: missing } : { status: 'inserted' }
}
