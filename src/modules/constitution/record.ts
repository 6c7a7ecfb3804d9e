/** Converts constitution records between the form and the table. */
import { dayToTime } from '@/common/dates'
import { flatten, unflatten } from '@/common/flatten'
import { generateLocalRowId } from '@/common/row-ids'
import { isBlank, toRecords, toText } from '@/common/values'
import { getRowIdColumn } from '@/database/business-tables'
import { databaseSchema, type RowValues, type TableRow } from '@/database/schema'
import type { FormRecord } from '@/forms/types'
import { parseExactJson } from '@/platform/exact-json'
import { getDefaultDoctor } from '@/widgets/default-doctor'
import { constitutionQuestions, constitutions, evaluateAnswers } from './scoring'

const table = 'chineseMedicine'
type ConstitutionRow = TableRow<typeof table>

/** Storage key of the doctor who was last selected as assessor. */
export const LAST_ASSESSOR_KEY = 'kvotcmAssesDocInfo'

/** Columns that the form doesn't contain, because saves, uploads and deletions write them. */
const MANAGED_COLUMNS = [
  getRowIdColumn(table),
  'reason',
  'statusName',
  'examDateTamp',
  'is_deleted',
  'delete_time',
  'log_data',
  'healthineseMedicineResultList',
]

/**
 * Derived from the schema, so a new column becomes part of the form unless it is listed in
 * `MANAGED_COLUMNS`.
 */
const formColumns = Object.keys(databaseSchema[table]).filter((column) => !MANAGED_COLUMNS.includes(column))

const blankResult = { bodyTypeResult: '', careInstruction: [], deficiencyOfMass: 0, desc1: '' }

/**
 * Matches results to constitutions by position. A short or empty list still yields the fields of
 * all positions, with blank values for the missing ones.
 */
const toResultFields = (rows: readonly FormRecord[]): FormRecord =>
  flatten({ results: Object.fromEntries(constitutions.map((_, i) => [i, { ...blankResult, ...rows[i] }])) })

/**
 * Scores start at 0, which counts as unanswered. The doctor's fields come last, because the blank
 * columns would otherwise overwrite them.
 */
export function createBlankConstitution(): FormRecord {
  const { name, doctorNo } = getDefaultDoctor(LAST_ASSESSOR_KEY)
  return {
    ...Object.fromEntries(formColumns.map((column) => [column, column.endsWith('Score') ? 0 : ''])),
    ...toResultFields([]),
    assesDocId: doctorNo,
    assesDoc: name,
  }
}

export function constitutionRowToForm(row: ConstitutionRow): FormRecord {
  const record = Object.fromEntries(
    formColumns.map((column) => [column, row[column as keyof ConstitutionRow] ?? '']),
  )
  const results = toRecords(parseExactJson(toText(row.healthineseMedicineResultList)))
  // A short list counts as lost only if the record has an answer. Without one, all scores would be
  // 0, and the evaluation would still name 平和质 as the main constitution.
  const areResultsLost =
    results.length < constitutions.length && constitutionQuestions.some(({ key }) => record[key])
  if (!areResultsLost) return { ...record, ...toResultFields(results) }
  // Recalculates the lost results from the answers, and keeps the values that the other columns still have.
  const storedEntries = Object.entries(record).filter(([, value]) => !isBlank(value))
  // The order decides which value wins: evaluated results replace blank or partial ones, and
  // columns that aren't blank replace evaluated signs. A desc1 that is still in the list survives,
  // because the evaluation doesn't return it.
  return {
    ...record,
    ...toResultFields(results),
    ...evaluateAnswers(record),
    ...Object.fromEntries(storedEntries),
  }
}

/**
 * Does the reverse of `constitutionRowToForm`: the flat result fields become a JSON list again, in
 * the order of `constitutions`. Managed columns such as statusName and is_deleted are left out of
 * the returned values.
 */
export function formToConstitutionRow(record: FormRecord): RowValues<typeof table> {
  const results = unflatten(record).results as Record<number, FormRecord>
  const resultRows = constitutions.map(({ bodyType }, i) => {
    const { careInstruction, desc1, ...row } = results[i] ?? {}
    const advice = Array.isArray(careInstruction) && careInstruction.length ? careInstruction : ''
    return { bodyType, ...row, careInstruction: advice, ...(desc1 ? { desc1 } : {}) }
  })
  // An existing ID is kept, so that saving again doesn't give the record a new one. The day in
  // assesTime also determines examDateTamp, which the list filters by, so the two have to be
  // written together.
  return {
    ...Object.fromEntries(formColumns.map((column) => [column, record[column]])),
    id: toText(record.id) || String(generateLocalRowId()),
    examDateTamp: dayToTime(record.assesTime, 'utc') ?? null,
    healthineseMedicineResultList: JSON.stringify(resultRows),
  }
}
