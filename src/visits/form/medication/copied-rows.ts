/** The rows in which visits list a resident's drugs. */

import type { FormRecord } from '@/forms/types'

/** By these the server knows a row of one particular visit. */
const SERVER_KEYS = ['id', 'medicineId', 'followId', 'visitId', 'examNum']

const withoutServerKeys = (row: object) =>
  Object.fromEntries(Object.entries(row).filter(([key]) => !SERVER_KEYS.includes(key)))

/** A copy for another visit, in which the server gives the rows identifiers of their own. */
export const copyMedicationRows = (rows: unknown): unknown[] =>
  Array.isArray(rows)
    ? rows.map((row) => (row && typeof row === 'object' ? withoutServerKeys(row) : row))
    : []

/** Whatever lists a record has. */
export const copyListRows = (record: FormRecord): FormRecord =>
  Object.fromEntries(
    Object.entries(record).map(([key, value]) => [
      key,
      Array.isArray(value) ? copyMedicationRows(value) : value,
    ]),
  )
