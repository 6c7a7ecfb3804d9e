/** One identification of an elderly resident's constitution, as the form has it and as its row does. */
import { dayToTime } from '@/common/dates'
import { flatten, unflatten } from '@/common/flatten'
import { generateLocalRowId } from '@/common/row-id'
import { isBlank, toRecords, toText } from '@/common/values'
import { keyOf } from '@/database/business-tables'
import { model, type RowValues, type TableRow } from '@/database/schema'
import type { FormRecord } from '@/forms/types'
import { parseExactJson } from '@/platform/exact-json'
import { getDefaultDoctor } from '@/widgets/usual-doctor'
import { constitutionQuestions, constitutions, evaluateAnswers } from './scoring'

const table = 'chineseMedicine'
type Row = TableRow<typeof table>

/** Where the picker of the guiding doctor keeps the last choice. */
export const DOCTOR_KEY = 'kvotcmAssesDocInfo'

/** What uploads and deletions note, and what is made anew with each save. */
const NOTES = [
  keyOf(table),
  'reason',
  'statusName',
  'examDateTamp',
  'is_deleted',
  'delete_time',
  'log_data',
  'healthineseMedicineResultList',
]

const columns = Object.keys(model[table]).filter((column) => !NOTES.includes(column))

const blankResult = { bodyTypeResult: '', careInstruction: [], deficiencyOfMass: 0, desc1: '' }

const withResults = (rows: readonly FormRecord[]): FormRecord =>
  flatten({ results: Object.fromEntries(constitutions.map((_, i) => [i, { ...blankResult, ...rows[i] }])) })

export function createBlankConstitution(): FormRecord {
  const { name, doctorNo } = getDefaultDoctor(DOCTOR_KEY)
  return {
    ...Object.fromEntries(columns.map((column) => [column, column.endsWith('Score') ? 0 : ''])),
    ...withResults([]),
    assesDocId: doctorNo,
    assesDoc: name,
  }
}

export function constitutionRowToForm(row: Row): FormRecord {
  const record = Object.fromEntries(columns.map((column) => [column, row[column as keyof Row] ?? '']))
  const results = toRecords(parseExactJson(toText(row.healthineseMedicineResultList)))
  const isLost = results.length < constitutions.length && constitutionQuestions.some(({ key }) => record[key])
  if (!isLost) return { ...record, ...withResults(results) }
  // They follow from the answers, whatever has become of them. What the doctor wrote in the columns stays.
  const written = Object.entries(record).filter(([, value]) => !isBlank(value))
  return { ...record, ...withResults(results), ...evaluateAnswers(record), ...Object.fromEntries(written) }
}

export function formToConstitutionRow(record: FormRecord): RowValues<typeof table> {
  const results = unflatten(record).results as Record<number, FormRecord>
  const rows = constitutions.map(({ bodyType }, i) => {
    const { careInstruction, desc1, ...row } = results[i] ?? {}
    const advice = Array.isArray(careInstruction) && careInstruction.length ? careInstruction : ''
    return { bodyType, ...row, careInstruction: advice, ...(desc1 ? { desc1 } : {}) }
  })
  return {
    ...Object.fromEntries(columns.map((column) => [column, record[column]])),
    id: toText(record.id) || String(generateLocalRowId()),
    examDateTamp: dayToTime(record.assesTime, 'utc') ?? null,
    healthineseMedicineResultList: JSON.stringify(rows),
  }
}
