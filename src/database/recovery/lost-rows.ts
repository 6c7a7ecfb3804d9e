/** Finds the row of a journaled record, fills what is empty in it, or brings the whole row back. */
import { timeToDay } from '@/common/dates'
import { safeParse } from '@/common/text'
import { isBlank } from '@/common/values'
import { findBusinessTable, keyOf } from '../business-tables'
import type { DataRecord } from '../journal/snapshot'
import { escapeSqliteStringLiteral as quote } from '../literals'
import type { Tx } from '../operations'
import { notDeletedCondition } from '../soft-delete'
import { buildRevertedRowCondition, buildUnsentCondition } from '../unsent'
import { type JournaledRecord, mergeVersions } from './journaled-records'
import { getRecordIdentifiers, getRequiredColumns, nameColumnOf, ownerColumnOf } from './marks'

type Reads = Pick<Tx, 'sqlModel'>

/** A journaled record in the columns of its table. */
export interface LostRow {
  table: string
  columns: readonly string[]
  values: DataRecord
  /** What the doctor has to fill in again. */
  missing?: string
  owners: readonly string[]
}

export interface Outcome {
  status: 'skipped' | 'noop' | 'patched' | 'inserted' | 'incomplete' | 'failed'
  reason?: string
}

/** They tell what happened to a row, not what the doctor wrote. */
const FATE = [
  'is_deleted',
  'delete_time',
  'log_data',
  'reason',
  'syncOrphanRevertedToNotUploadedAt',
  'digest',
]

/** Stands as the reason of a row until it is saved again. What it lacks must not replace what the server has. */
export const FORM_LOST = '表单内容未能从日志完整找回，请补填并保存后再上传'
export const PICTURES_LOST = '照片和签名未能从日志找回，请核对补填后保存'

/** Undefined when the table doesn't exist. */
export async function readLostRow(
  { sqlModel }: Reads,
  record: JournaledRecord,
): Promise<LostRow | undefined> {
  const { table } = record
  const info = await sqlModel<{ name: string }>('SELECT name FROM pragma_table_info(?)', [table])
  if (!info.length) return undefined
  const columns = info.map(({ name }) => name)
  const { values, lost, lacksPictures, owners } = mergeVersions(record)
  const known = columns.filter((column) => column in values && !FATE.includes(column))
  const isFormLost = columns.some((column) => lost.has(column) || (column === 'data' && isBlank(values.data)))
  return {
    table,
    columns,
    values: Object.fromEntries(known.map((column) => [column, values[column]])),
    missing: isFormLost ? FORM_LOST : lacksPictures ? PICTURES_LOST : undefined,
    owners,
  }
}

/** Whether the journal has more of the record than what an upload changed in it. */
export const isRestorable = ({ table, columns, values }: LostRow): boolean =>
  getRequiredColumns(table).every((column) => column in values || !columns.includes(column))

/** The key of the row, deleted or not; undefined when the record is missing. */
export async function findRow(
  { sqlModel }: Reads,
  { table, values, owners }: LostRow,
): Promise<number | undefined> {
  const find = async (condition: string, bound: unknown[]) => {
    const columns = `${keyOf(table)} AS key, ${ownerColumnOf(table)} AS owner, ${nameColumnOf(table)} AS name`
    const [row] = await sqlModel<{ key: number; owner: string | null; name: string | null }>(
      `SELECT ${columns} FROM ${quote(table)} WHERE ${condition} LIMIT 1`,
      bound,
    )
    return row
  }
  const { rowIds, others } = getRecordIdentifiers(table, values)
  for (const mark of rowIds) {
    const row = await find(mark.condition, mark.values)
    // A database that was built anew has given the id to another resident's record. Whose number alone differs is the
    // same person: the application may have ended while it was being corrected.
    const isTheirs = !row?.owner || !owners.length || owners.includes(row.owner.toUpperCase())
    if (row && (isTheirs || row.name === values[nameColumnOf(table)])) return row.key
  }
  // A deleted row with another id is one that this record took the place of.
  const isCandidate = rowIds.length ? notDeletedCondition() : 'true'
  for (const mark of others) {
    const row = await find(`${mark.condition} AND ${isCandidate}`, mark.values)
    if (row) return row.key
  }
  return undefined
}

/** The columns of a stored row of which a condition holds. */
async function columnsWhere(
  { sqlModel }: Reads,
  { table, values }: LostRow,
  key: number,
  condition: (column: string) => string,
): Promise<string[]> {
  const known = Object.keys(values).filter((column) => !isBlank(values[column]))
  const flags = known.map((column) => `${condition(column)} AS ${column}`)
  const [holds = {}] = await sqlModel(
    `SELECT ${flags.join()} FROM ${quote(table)} WHERE ${keyOf(table)} = ?`,
    [key],
  )
  return known.filter((column) => holds[column])
}

/**
 * Stored forms that a damage has hit in the middle: no page opens them any more, and the journal has them whole. What
 * was sent comes back with the next synchronisation.
 */
export async function findBrokenForms(reads: Reads, lost: LostRow, key: number): Promise<string[]> {
  const entry = findBusinessTable(lost.table)
  if (!entry) return []
  const isWaiting = `${buildUnsentCondition(entry)} AND NOT ${buildRevertedRowCondition(entry)}`
  const broken = await columnsWhere(
    reads,
    lost,
    key,
    (column) => `(${column} GLOB '[[{]*' AND NOT json_valid(${column}) AND ${isWaiting})`,
  )
  return broken.filter((column) => safeParse(lost.values[column], null))
}

/** Overwrites nothing that can be read. */
export async function fillRow(tx: Tx, key: number, lost: LostRow): Promise<Outcome> {
  const { table, values, missing } = lost
  const broken = await findBrokenForms(tx, lost, key)
  const open = await columnsWhere(tx, lost, key, (column) => `ifnull(${column}, '') = ''`)
  // Where nothing waits for its upload, a former version of the server's would make an edit of what is there.
  const filled = [...broken, ...open].filter((column) => column !== 'serverData')
  if (!filled.length) return { status: 'noop', reason: '已存在且无缺失字段' }
  const reason = broken.length > 0 && missing
  await tx.editRow(table, key, {
    ...Object.fromEntries(filled.map((column) => [column, values[column]])),
    ...(reason && { reason }),
  })
  return reason
    ? { status: 'incomplete', reason }
    : { status: 'patched', reason: `补全 ${filled.length} 个字段` }
}

/** Stands in for a form that was lost. A page can open it, so that the doctor can fill it in again. */
function beginForm(values: DataRecord): string {
  const fields = Object.entries(values).flatMap(([column, value]) => {
    if (column === 'itemId') return [['id', value]]
    if (typeof value === 'string') return [[column, value]]
    const isDay = column.endsWith('Date') && typeof value === 'number' && value > 0
    return isDay ? [[column, timeToDay(value, 'local')]] : []
  })
  return JSON.stringify(Object.fromEntries(fields))
}

export async function insertRow(tx: Tx, lost: LostRow): Promise<Outcome> {
  const { table, columns, missing } = lost
  if (!isRestorable(lost)) return { status: 'failed', reason: '日志中只有部分内容，缺少姓名、类型或日期' }
  const row: DataRecord = { ...lost.values, is_deleted: 0 }
  const key = keyOf(table)
  const [other] = await tx.sqlModel(`SELECT 1 FROM ${quote(table)} WHERE ${key} = ?`, [row[key]])
  if (other) delete row[key]
  if (columns.includes('data') && isBlank(row.data)) {
    Object.assign(row, { data: beginForm(row), compeleteRate: '0' })
  }
  if (missing) row.reason = missing
  await tx.addModel(
    table,
    Object.fromEntries(Object.entries(row).filter(([column]) => columns.includes(column))),
  )
  return missing ? { status: 'incomplete', reason: missing } : { status: 'inserted' }
}
