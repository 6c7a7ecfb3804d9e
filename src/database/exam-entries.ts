/**
 * Urine tests and ECG records: a list each in key-value storage, one entry an exam number. Every change takes the list as
 * it is by then, and is journaled. Pictures stand in files, because whatever is in storage is read at each start.
 */
import { isBlank, isRecord, toText } from '@/common/values'
import { platform } from '@/platform'
import { logDataOp } from './journal'
import type { DataRecord } from './journal/snapshot'

/** The lists, and under which name their entries hold what was found. */
export const EXAM_RECORDS = {
  pushDatasOther: 'newUrineCheckList',
  pushDatasEcgs: 'newElectrocardiogramList',
} as const
export type ExamListKey = keyof typeof EXAM_RECORDS

export const isExamListKey = (text: string): text is ExamListKey => Object.hasOwn(EXAM_RECORDS, text)

export interface ExamEntry extends DataRecord {
  barcodeNum: string
  statusName: string
  reason: string
}

const IDENTITY = ['barcodeNum', 'residentName', 'certNumId', 'sex', 'age', 'examDate']

/** What was found at this examination, with the resident's name and numbers as they were written last. */
export const getExamRecord = (key: ExamListKey, entry: ExamEntry): DataRecord => {
  const record = entry[EXAM_RECORDS[key]]
  const identity = Object.fromEntries(IDENTITY.map((name) => [name, toText(entry[name])]))
  // A number that was taken out of the record as wrong stays out. The day may stand at the entry alone.
  const { examDate, ...written } = isRecord(record) ? record : {}
  const { barcodeNum } = identity
  return { ...identity, ...written, ...(!isBlank(examDate) && { examDate }), barcodeNum }
}

function parse(key: ExamListKey): ExamEntry[] | undefined {
  const stored = platform.storage.get(key)
  if (isBlank(stored)) return []
  try {
    const list = typeof stored === 'string' ? JSON.parse(stored) : stored
    return Array.isArray(list) ? (list.filter(isRecord) as ExamEntry[]) : undefined
  } catch (error) {
    console.error('JSON解析失败', error)
    return undefined
  }
}

export const readExams = (key: ExamListKey): ExamEntry[] => parse(key) ?? []

function write(key: ExamListKey, entries: readonly ExamEntry[]): void {
  // Whoever supports the doctors may still get something out of a damaged list.
  if (!parse(key)) platform.storage.set(`${key}Damaged`, platform.storage.get(key))
  platform.storage.set(key, JSON.stringify(entries))
}

export const findExam = (key: ExamListKey, barcodeNum: unknown): ExamEntry | undefined =>
  readExams(key).find((entry) => toText(entry.barcodeNum) === toText(barcodeNum))

/** The entries in which each of the three texts is found; empty ones are found in all. */
export function searchExams(key: ExamListKey, wanted: DataRecord): ExamEntry[] {
  const written = (record: DataRecord, name: string) => toText(record[name]).trim().toUpperCase()
  const found = readExams(key).filter((entry) => {
    const record = getExamRecord(key, entry)
    return ['barcodeNum', 'certNumId', 'residentName'].every((name) =>
      written(record, name).includes(written(wanted, name)),
    )
  })
  // The number 1 is in 11, too.
  const named = found.filter((entry) => written(entry, 'barcodeNum') === written(wanted, 'barcodeNum'))
  return named.length ? named : found
}

function journaled(key: ExamListKey, entry: ExamEntry): ExamEntry {
  // The journal cuts long records short, but no text that holds JSON.
  logDataOp(key, 'update', { id: toText(entry.barcodeNum), data: JSON.stringify(entry) })
  return entry
}

/** Whoever answers nothing takes an entry out, for good. */
export function updateExams(key: ExamListKey, toEntry: (entry: ExamEntry) => ExamEntry | undefined): void {
  const kept = readExams(key).flatMap((entry) => {
    const changed = toEntry(entry)
    if (!changed) logDataOp(key, 'physical_delete', { id: toText(entry.barcodeNum) })
    else if (changed !== entry) journaled(key, changed)
    return changed ?? []
  })
  write(key, kept)
}

/** Recoveries begin with the youngest. */
export const restoreExam = (key: ExamListKey, entry: ExamEntry): void =>
  write(key, [journaled(key, entry), ...readExams(key)])

/** Stores what was found, to be uploaded. An entry keeps the name and the day with which it was made. */
export function saveExam(key: ExamListKey, record: DataRecord, day: string): void {
  const content = { [EXAM_RECORDS[key]]: record, reason: '', statusName: '未上传' }
  if (findExam(key, record.barcodeNum)) {
    const isSame = ({ barcodeNum }: ExamEntry) => toText(barcodeNum) === toText(record.barcodeNum)
    updateExams(key, (entry) => (isSame(entry) ? { ...entry, ...content } : entry))
    return
  }
  const identity = Object.fromEntries(IDENTITY.map((name) => [name, toText(record[name])]))
  const examDate = identity.examDate || `${day} 12:00:00`
  const entry = { ...identity, barcodeNum: toText(record.barcodeNum), examDate, ...content }
  write(key, [...readExams(key), journaled(key, entry)])
}
