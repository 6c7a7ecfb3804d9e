/** Recovers entries of lists in key-value storage, which are journaled like the records in tables. */
import { type ExamEntry, type ExamListKey, findExam, isExamListKey, restoreExam } from '../exams'
import {
  findSpecialArchive,
  isSpecialArchiveKey,
  type SpecialArchiveEntry,
  upsertSpecialArchiveStorageEntry,
} from '../special-archives'
import { type JournaledRecord, mergeVersions } from './journaled-records'
import { PICTURES_LOST_REASON, type RecoveryOutcome } from './lost-rows'

/**
 * Lets `restoreListEntry` treat both kinds of list alike. `findStoredList` binds the two functions
 * to one storage key, so callers pass only the ID or the entry.
 */
interface StoredList {
  /** Shown to the doctor. */
  label: string
  has(id: string): boolean
  add(entry: unknown): void
}

const EXAM_LABELS: Record<ExamListKey, string> = { pushDatasOther: '尿检', pushDatasEcgs: '心电图' }

export function findStoredList(name: string): StoredList | undefined {
  if (isSpecialArchiveKey(name)) {
    return {
      label: '专档',
      has: (certNumId) => !!findSpecialArchive(name, certNumId),
      add: (entry) => upsertSpecialArchiveStorageEntry(name, entry as SpecialArchiveEntry),
    }
  }
  if (!isExamListKey(name)) return undefined
  return {
    label: EXAM_LABELS[name],
    has: (barcodeNum) => !!findExam(name, barcodeNum),
    add: (entry) => restoreExam(name, entry as ExamEntry),
  }
}

export function restoreListEntry(list: StoredList, record: JournaledRecord): RecoveryOutcome {
  // An existing entry is left alone as a whole. Unlike in `repairRow`, its empty fields are not
  // compared with the journal.
  if (list.has(record.recordId)) return { status: 'noop', reason: '已存在且无缺失字段' }
  const { values, lacksPictures } = mergeVersions(record)
  // Has to precede the parsing, because `String(undefined)` gives `undefined` as text, which
  // `JSON.parse` rejects with an exception.
  if (!values.data) return { status: 'failed', reason: '日志中没有记录内容' }
  const entry = JSON.parse(String(values.data))
  // The reason is spread last, so it replaces one that the journaled entry already carries.
  list.add(lacksPictures ? { ...entry, reason: PICTURES_LOST_REASON } : entry)
  return lacksPictures ? { status: 'incomplete', reason: PICTURES_LOST_REASON } : { status: 'inserted' }
}
