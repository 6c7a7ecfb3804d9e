/**
 * Urine tests and ECG records. Each kind is a list in key-value storage, with one entry per exam number. Every change
 * rereads the list and is written to the journal. Pictures are stored in files, because the whole storage is read at
 * each start.
 */
import { isBlank, isRecord, toText } from '@/common/values'
import { platform } from '@/platform'
import { logDataOp } from './journal'
import type { DataRecord } from './journal/snapshot'

/** Storage key of each list, and the key under which its entries hold the exam record. */
export const EXAM_RECORD_KEYS = {
  pushDatasOther: 'newUrineCheckList',
  pushDatasEcgs: 'newElectrocardiogramList',
} as const
export type ExamListKey = keyof typeof EXAM_RECORD_KEYS

export const isExamListKey = (text: string): text is ExamListKey => Object.hasOwn(EXAM_RECORD_KEYS, text)

export interface ExamEntry extends DataRecord {
  barcodeNum: string
  statusName: string
  reason: string
}

const IDENTITY_KEYS = ['barcodeNum', 'residentName', 'certNumId', 'sex', 'age', 'examDate']

/** Returns the exam record, completed with the resident's data from the entry. */
export const getExamRecord = (key: ExamListKey, entry: ExamEntry): DataRecord => {
  const record = entry[EXAM_RECORD_KEYS[key]]
  const identityFields = Object.fromEntries(IDENTITY_KEYS.map((name) => [name, toText(entry[name])]))
  // Empty values of the record count, too: a wrong ID number that the doctor deleted stays deleted. Only an empty date
  // is replaced by that of the entry.
  const { examDate, ...recordValues } = isRecord(record) ? record : {}
  const { barcodeNum } = identityFields
  return { ...identityFields, ...recordValues, ...(!isBlank(examDate) && { examDate }), barcodeNum }
}

function parseStoredExams(key: ExamListKey): ExamEntry[] | undefined {
  const storedValue = platform.storage.get(key)
  if (isBlank(storedValue)) return []
  try {
    const list = typeof storedValue === 'string' ? JSON.parse(storedValue) : storedValue
    return Array.isArray(list) ? (list.filter(isRecord) as ExamEntry[]) : undefined
  } catch (error) {
    console.error('JSON解析失败', error)
    return undefined
  }
}

export const readExams = (key: ExamListKey): ExamEntry[] => parseStoredExams(key) ?? []

function writeExams(key: ExamListKey, entries: readonly ExamEntry[]): void {
  // Keeps a copy of a damaged list, from which support may still recover entries.
  if (!parseStoredExams(key)) platform.storage.set(`${key}Damaged`, platform.storage.get(key))
  platform.storage.set(key, JSON.stringify(entries))
}

export const findExam = (key: ExamListKey, barcodeNum: unknown): ExamEntry | undefined =>
  readExams(key).find((entry) => toText(entry.barcodeNum) === toText(barcodeNum))

/**
 * Returns the exams whose exam number, ID number and name contain the search values. An empty value matches every exam.
 */
export function searchExams(key: ExamListKey, searchValues: DataRecord): ExamEntry[] {
  const getSearchText = (record: DataRecord, name: string) => toText(record[name]).trim().toUpperCase()
  const matchingExams = readExams(key).filter((entry) => {
    const record = getExamRecord(key, entry)
    return ['barcodeNum', 'certNumId', 'residentName'].every((name) =>
      getSearchText(record, name).includes(getSearchText(searchValues, name)),
    )
  })
  // Prefers the exam with exactly this number: a search for 1 also matches 11.
  const exactMatches = matchingExams.filter(
    (entry) => getSearchText(entry, 'barcodeNum') === getSearchText(searchValues, 'barcodeNum'),
  )
  return exactMatches.length ? exactMatches : matchingExams
}

function writeExamToJournal(key: ExamListKey, entry: ExamEntry): ExamEntry {
  // JSON text, because the journal would shorten a long record.
  logDataOp(key, 'update', { id: toText(entry.barcodeNum), data: JSON.stringify(entry) })
  return entry
}

/** Replaces each entry with the result of `updateEntry`, and deletes the entry if the result is undefined. */
export function updateExams(
  key: ExamListKey,
  updateEntry: (entry: ExamEntry) => ExamEntry | undefined,
): void {
  const remainingExams = readExams(key).flatMap((entry) => {
    const updatedExam = updateEntry(entry)
    if (!updatedExam) logDataOp(key, 'physical_delete', { id: toText(entry.barcodeNum) })
    else if (updatedExam !== entry) writeExamToJournal(key, updatedExam)
    return updatedExam ?? []
  })
  writeExams(key, remainingExams)
}

/** Puts the exam first in the list. A recovery begins with the newest exam, so the list ends up in its former order. */
export const restoreExam = (key: ExamListKey, entry: ExamEntry): void =>
  writeExams(key, [writeExamToJournal(key, entry), ...readExams(key)])

/** Stores an exam as not uploaded. An existing entry keeps its date and the resident's data. */
export function saveExam(key: ExamListKey, record: DataRecord, day: string): void {
  const changedFields = { [EXAM_RECORD_KEYS[key]]: record, reason: '', statusName: '未上传' }
  if (findExam(key, record.barcodeNum)) {
    const hasSameExamNumber = ({ barcodeNum }: ExamEntry) => toText(barcodeNum) === toText(record.barcodeNum)
    updateExams(key, (entry) => (hasSameExamNumber(entry) ? { ...entry, ...changedFields } : entry))
    return
  }
  const identityFields = Object.fromEntries(IDENTITY_KEYS.map((name) => [name, toText(record[name])]))
  const examDate = identityFields.examDate || `${day} 12:00:00`
  const entry = { ...identityFields, barcodeNum: toText(record.barcodeNum), examDate, ...changedFields }
  writeExams(key, [...readExams(key), writeExamToJournal(key, entry)])
}
