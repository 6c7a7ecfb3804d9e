/** Brings deleted rows back, except those whose record exists again. */
import { IN_LIST, inBatches } from '../batches'
import {
  type BusinessTable,
  type BusinessTableName,
  buildNotEmptyCondition,
  tablesWith,
} from '../business-tables'
import { editModel, sqlModel } from '../connection'
import { notDeletedCondition } from '../soft-delete'

const BATCH_SIZE = 3
const BATCH_PAUSE_MS = 280
const SLOW_COUNT_MS = 1_000

const RESTORED = tablesWith('duplicateKey')

interface Named {
  tableKey: BusinessTableName
  label: string
}

export interface RestorableCount extends Named {
  count: number
}

export interface RestoreProgress extends Named {
  tableRestored: number
  tableTotal: number
  grandRestored: number
  grandTotal: number
  percent: number
}

const nameOf = ({ table, label }: BusinessTable): Named => ({ tableKey: table, label })

/** Empty when nothing was given; the letter at the end of an ID number may be small or capital. */
const keyPart = (column: string) => `iif(${buildNotEmptyCondition(column)}, upper(trim(${column})), '')`

const IS_KNOWN_TO_SERVER = buildNotEmptyCondition('itemId')

/** Whether a row that isn't deleted has the same values. One text is found by an index, a list of values is not. */
function isTaken(table: string, columns: readonly string[], among = 'true'): string {
  const key = columns.map(keyPart).join(" || '|' || ")
  return `${key} IN (SELECT ${key} FROM ${table} WHERE ${notDeletedCondition()} AND ${among})`
}

const occasionOf = ({ linkKey }: BusinessTable): readonly string[] =>
  linkKey ? [...linkKey.columns, linkKey.day ?? []].flat() : []

/**
 * A record with a server identifier exists again when the identifier does. One without is taken to exist when the
 * server knows a record of the same resident and day; beside another local one it can stand.
 */
function existsAgain(entry: BusinessTable): string {
  const { table, headKey, linkKey, duplicateKey = [] } = entry
  if (headKey) return isTaken(table, [headKey])
  const hasCopy = isTaken(table, duplicateKey)
  if (!linkKey) return hasCopy
  return `iif(${IS_KNOWN_TO_SERVER}, ${hasCopy}, ${isTaken(table, occasionOf(entry), IS_KNOWN_TO_SERVER)})`
}

function restorableRows(entry: BusinessTable): string {
  const hasIdentity = entry.headKey ? buildNotEmptyCondition(entry.headKey) : 'true'
  return `${entry.table} WHERE is_deleted = 1 AND ${hasIdentity} AND NOT ${existsAgain(entry)}`
}

async function count({ table, label }: BusinessTable, rows: string): Promise<number> {
  try {
    const [result] = await sqlModel<{ count: number }>(`SELECT count(*) AS count FROM ${rows}`)
    return result?.count ?? 0
  } catch (error) {
    console.error(`[数据恢复] 统计 ${label}(${table}) 失败`, error)
    return 0
  }
}

/** Reports each table before it is counted; `index` begins at 1. */
export async function countRestorableDeletedRowsByTable(
  onProgress?: (at: Named & { index: number; total: number }) => void,
): Promise<RestorableCount[]> {
  const counts: RestorableCount[] = []
  for (const [done, entry] of RESTORED.entries()) {
    onProgress?.({ ...nameOf(entry), index: done + 1, total: RESTORED.length })
    const startedAt = Date.now()
    counts.push({ ...nameOf(entry), count: await count(entry, restorableRows(entry)) })
    const costMs = Date.now() - startedAt
    if (costMs > SLOW_COUNT_MS) console.error(`[数据恢复] 统计 ${entry.label} 较慢：${costMs}ms`)
  }
  return counts
}

/** How many restorable rows would stand beside one of the same resident and day. */
export async function countRestoreIdentityConflictsByTable(): Promise<(Named & { conflictCount: number })[]> {
  const conflicts = []
  for (const entry of tablesWith('duplicateKey', 'linkKey')) {
    const occasion = occasionOf(entry)
    const rows = `${restorableRows(entry)} AND ${buildNotEmptyCondition(occasion[0]!)} AND ${isTaken(entry.table, occasion)}`
    conflicts.push({ ...nameOf(entry), conflictCount: await count(entry, rows) })
  }
  return conflicts
}

async function readRestorableIds(entry: BusinessTable): Promise<number[]> {
  try {
    const rows = await sqlModel<{ id: number }>(`SELECT id FROM ${restorableRows(entry)} ORDER BY id`)
    return rows.map(({ id }) => id)
  } catch (error) {
    console.error(`[数据恢复] 读取 ${entry.table} 待恢复行失败`, error)
    return []
  }
}

async function restoreRows({ table }: BusinessTable, ids: readonly number[]): Promise<number> {
  try {
    return await editModel(table, `id ${IN_LIST}`, { is_deleted: 0, delete_time: null }, [ids])
  } catch (error) {
    console.error(`[数据恢复] 恢复 ${table} 批次失败`, error)
    return 0
  }
}

/** Small steps with pauses: slow, but the pages stay quick meanwhile. Reports after each of them. */
export async function restoreDeletedRowsWithProgress(onProgress?: (at: RestoreProgress) => void) {
  const found = []
  for (const entry of RESTORED) found.push({ entry, ids: await readRestorableIds(entry) })
  const grandTotal = found.reduce((total, { ids }) => total + ids.length, 0)
  let grandRestored = 0
  const tables: (Named & { restored: number; total: number })[] = []
  for (const { entry, ids } of found) {
    const result = { ...nameOf(entry), restored: 0, total: ids.length }
    for await (const batch of inBatches(ids, BATCH_SIZE, BATCH_PAUSE_MS)) {
      const restored = await restoreRows(entry, batch)
      result.restored += restored
      grandRestored += restored
      onProgress?.({
        ...nameOf(entry),
        tableRestored: result.restored,
        tableTotal: result.total,
        grandRestored,
        grandTotal,
        percent: Math.round((grandRestored / grandTotal) * 100),
      })
    }
    tables.push(result)
  }
  return { grandTotal, grandRestored, tables }
}
