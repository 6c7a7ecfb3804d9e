/**
 * Brings back what the journal has and the database lacks, after a crash or a failed write. What is in the database
 * is never overwritten.
 */
import { errorText } from '@/common/errors'
import { fileLogger } from '@/logging/file-logger'
import { clearDayOfUntouchedVisits } from '../awaited-visits'
import { inBatches } from '../batches'
import { sqlModel } from '../connection'
import { bumpDataVersion } from '../data-version'
import { journal } from '../journal'
import type { JournalOp } from '../journal/reader'
import { runInTransaction } from '../write-queue'
import { aggregateByRecord, isDeleted, type JournaledRecord } from './journaled-records'
import { findStoredList, restoreEntry } from './lost-entries'
import {
  FORM_LOST,
  fillRow,
  findBrokenForms,
  findRow,
  insertRow,
  isRestorable,
  type Outcome,
  readLostRow,
} from './lost-rows'

export { aggregateByRecord, FORM_LOST, findStoredList, type JournaledRecord }

const LOOKUPS_PER_BATCH = 5
const LOOKUP_PAUSE_MS = 25

export type RestoreResult = Outcome & { recordId: string }

export const collectDataOps = journal.readOps

/** How much the journal itself lost when too much was written at once. */
export async function getRecoveryGap(days = 30): Promise<{ dropped: number; gaps: number }> {
  const { droppedTotal, gaps } = await collectDataOps(days)
  return { dropped: droppedTotal, gaps: gaps.length }
}

/** Today's log of data operations, for the person. */
export const exportDataOpLogs = () => fileLogger.exportDataOpLogs()

interface TablePreview {
  count: number
  records: (Pick<JournalOp, 'action' | 'ts' | 'account'> & { recordId: string; versions: number })[]
}

/** What the journal knows, whether it is missing or not. */
export async function getRecoverablePreview(
  days = 30,
): Promise<{ total: number; tables: Record<string, TablePreview> }> {
  const records = aggregateByRecord(await collectDataOps(days))
  const tables: Record<string, TablePreview> = {}
  for (const { table, recordId, versions, latest } of records) {
    const { action, ts, account } = latest
    const previews = tables[table]?.records ?? []
    previews.push({ recordId, action, ts, account, versions: versions.length })
    tables[table] = { count: previews.length, records: previews }
  }
  return { total: records.length, tables }
}

async function isMissing(record: JournaledRecord): Promise<boolean> {
  if (isDeleted(record)) return false
  try {
    const list = findStoredList(record.table)
    if (list) return !list.has(record.recordId)
    const lost = await readLostRow({ sqlModel }, record)
    if (!lost || !isRestorable(lost)) return false
    const key = await findRow({ sqlModel }, lost)
    return key === undefined || (await findBrokenForms({ sqlModel }, lost, key)).length > 0
  } catch (error) {
    console.warn(`无法核对「${record.table}」的记录 ${record.recordId}`, error)
    return false
  }
}

/** Takes its time, because it runs while the doctor works. */
export async function findMissingSnapshotRecords(
  days = 3,
): Promise<Pick<JournaledRecord, 'table' | 'recordId' | 'latest'>[]> {
  const records = aggregateByRecord(await collectDataOps(days))
  const missing = []
  for await (const batch of inBatches(records, LOOKUPS_PER_BATCH, LOOKUP_PAUSE_MS)) {
    for (const record of batch) {
      const { table, recordId, latest } = record
      if (await isMissing(record)) missing.push({ table, recordId, latest })
    }
  }
  return missing
}

/** Never rejects: what goes wrong with one record is its result. */
export async function restoreOne(record: JournaledRecord): Promise<RestoreResult> {
  const { table, recordId } = record
  if (isDeleted(record)) return { recordId, status: 'skipped', reason: '已被删除' }
  try {
    const list = findStoredList(table)
    if (list) return { recordId, ...restoreEntry(list, record) }
    // One step, so that a record which is saved meanwhile doesn't come twice.
    const outcome = await runInTransaction(async (tx): Promise<Outcome> => {
      const lost = await readLostRow(tx, record)
      if (!lost) return { status: 'skipped', reason: `表 ${table} 不存在` }
      const key = await findRow(tx, lost)
      return key === undefined ? insertRow(tx, lost) : fillRow(tx, key, lost)
    })
    return { recordId, ...outcome }
  } catch (error) {
    return { recordId, status: 'failed', reason: errorText(error) }
  }
}

/** Lines are built a moment after their write: those that wait still belong to the other mode. */
function setRestoreMode(on: boolean): void {
  journal.drainPending()
  journal.setRestoreMode(on)
}

/** `incomplete` counts those of the recovered records that the doctor has to look at. */
export async function restoreFromLogs(days = 30, onProgress?: (done: number, total: number) => void) {
  // The youngest first: what was entered again after a failure counts, not the first attempt.
  const records = aggregateByRecord(await collectDataOps(days)).reverse()
  const total = records.length
  const results: RestoreResult[] = []
  setRestoreMode(true)
  try {
    for (const record of records) {
      results.push(await restoreOne(record))
      onProgress?.(results.length, total)
    }
  } finally {
    setRestoreMode(false)
    // The journal may still have those of former versions.
    await runInTransaction(clearDayOfUntouchedVisits)
    bumpDataVersion()
  }
  const count = (...statuses: Outcome['status'][]) =>
    results.filter(({ status }) => statuses.includes(status)).length
  const recovered = count('inserted', 'patched', 'incomplete')
  const incomplete = count('incomplete')
  const skipped = count('skipped', 'noop')
  const failed = count('failed')
  fileLogger.info('LOG-RECOVERY', `恢复完成: 共${total}条, 恢复${recovered}, 跳过${skipped}, 失败${failed}`)
  return { total, recovered, incomplete, skipped, failed, results }
}
