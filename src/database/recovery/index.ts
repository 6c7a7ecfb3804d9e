/**
 * Recovers records that the journal has but the database lacks, after a crash or a failed write. Readable values in the
 * database are never overwritten.
 */
import { errorText } from '@/common/errors'
import { fileLogger } from '@/logging/file-logger'
import { inBatches } from '../batches'
import { sqlModel } from '../connection'
import { bumpDataVersion } from '../data-version'
import { clearDayOfUntouchedVisits } from '../due-visits'
import { journal } from '../journal'
import type { JournalOp } from '../journal/reader'
import { runInTransaction } from '../write-queue'
import { aggregateByRecord, isDeleted, type JournaledRecord } from './journaled-records'
import { findStoredList, restoreListEntry } from './lost-entries'
import {
  FORM_LOST_REASON,
  findDamagedForms,
  findRowId,
  insertLostRow,
  isRestorable,
  type RecoveryOutcome,
  readLostRow,
  repairRow,
} from './lost-rows'

export { aggregateByRecord, FORM_LOST_REASON, findStoredList, type JournaledRecord }

const LOOKUPS_PER_BATCH = 5
const LOOKUP_PAUSE_MS = 25

export type RestoreResult = RecoveryOutcome & { recordId: string }

export const collectDataOps = journal.readOps

/** Returns how many operations are missing from the journal, because too many came at once. */
export async function getRecoveryGap(days = 30): Promise<{ dropped: number; gaps: number }> {
  const { droppedTotal, gaps } = await collectDataOps(days)
  return { dropped: droppedTotal, gaps: gaps.length }
}

/** Exports today's log of data operations as a file. */
export const exportDataOpLogs = () => fileLogger.exportDataOpLogs()

interface TablePreview {
  count: number
  records: (Pick<JournalOp, 'action' | 'ts' | 'account'> & { recordId: string; versions: number })[]
}

/** Lists all records in the journal, whether the database has them or not. */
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

async function needsRecovery(record: JournaledRecord): Promise<boolean> {
  if (isDeleted(record)) return false
  try {
    const storedList = findStoredList(record.table)
    if (storedList) return !storedList.has(record.recordId)
    const lostRow = await readLostRow({ sqlModel }, record)
    if (!lostRow || !isRestorable(lostRow)) return false
    const rowId = await findRowId({ sqlModel }, lostRow)
    return rowId === undefined || (await findDamagedForms({ sqlModel }, lostRow, rowId)).length > 0
  } catch (error) {
    console.warn(`无法核对「${record.table}」的记录 ${record.recordId}`, error)
    return false
  }
}

/** Searches in small batches with pauses, because the doctor is working meanwhile. */
export async function findMissingSnapshotRecords(
  days = 3,
): Promise<Pick<JournaledRecord, 'table' | 'recordId' | 'latest'>[]> {
  const records = aggregateByRecord(await collectDataOps(days))
  const missingRecords = []
  for await (const batch of inBatches(records, LOOKUPS_PER_BATCH, LOOKUP_PAUSE_MS)) {
    for (const record of batch) {
      const { table, recordId, latest } = record
      if (await needsRecovery(record)) missingRecords.push({ table, recordId, latest })
    }
  }
  return missingRecords
}

/** Never rejects: an error becomes the result of the record. */
export async function restoreOne(record: JournaledRecord): Promise<RestoreResult> {
  const { table, recordId } = record
  if (isDeleted(record)) return { recordId, status: 'skipped', reason: '已被删除' }
  try {
    const storedList = findStoredList(table)
    if (storedList) return { recordId, ...restoreListEntry(storedList, record) }
    // Uses a transaction, so that a record which is saved meanwhile isn't inserted twice.
    const outcome = await runInTransaction(async (tx): Promise<RecoveryOutcome> => {
      const lostRow = await readLostRow(tx, record)
      if (!lostRow) return { status: 'skipped', reason: `表 ${table} 不存在` }
      const rowId = await findRowId(tx, lostRow)
      return rowId === undefined ? insertLostRow(tx, lostRow) : repairRow(tx, rowId, lostRow)
    })
    return { recordId, ...outcome }
  } catch (error) {
    return { recordId, status: 'failed', reason: errorText(error) }
  }
}

/** Writes pending journal lines before switching the mode, because they belong to the former one. */
function setRestoreMode(on: boolean): void {
  journal.drainPending()
  journal.setRestoreMode(on)
}

/**
 * Recovers the records of the last `days` days from the journal. In the result, `recovered` includes the `incomplete`
 * records, which the doctor has to complete.
 */
export async function restoreFromLogs(days = 30, onProgress?: (done: number, total: number) => void) {
  // Starts with the newest record: if the doctor has entered a record again after a failed save, the first attempt is
  // skipped.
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
    // The journal may have due visits of earlier versions, which still have a date.
    await runInTransaction(clearDayOfUntouchedVisits)
    bumpDataVersion()
  }
  const countByStatus = (...statuses: RecoveryOutcome['status'][]) =>
    results.filter(({ status }) => statuses.includes(status)).length
  const recoveredCount = countByStatus('inserted', 'patched', 'incomplete')
  const incompleteCount = countByStatus('incomplete')
  const skippedCount = countByStatus('skipped', 'noop')
  const failedCount = countByStatus('failed')
  fileLogger.info(
    'LOG-RECOVERY',
    `恢复完成: 共${total}条, 恢复${recoveredCount}, 跳过${skippedCount}, 失败${failedCount}`,
  )
  return {
    total,
    recovered: recoveredCount,
    incomplete: incompleteCount,
    skipped: skippedCount,
    failed: failedCount,
    results,
  }
}
