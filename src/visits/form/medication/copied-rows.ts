/** Copies the drug rows of one visit for another. */

import type { FormRecord } from '@/forms/types'

/** Keys that identify a drug row on the server. */
const ROW_SERVER_KEYS = ['id', 'medicineId', 'followId', 'visitId', 'examNum']

const omitRowServerKeys = (row: object) =>
  Object.fromEntries(Object.entries(row).filter(([key]) => !ROW_SERVER_KEYS.includes(key)))

/** Omits the server identifiers, because the server assigns new ones to the copy. */
export const copyMedicationRows = (rows: unknown): unknown[] =>
  Array.isArray(rows)
    ? rows.map((row) => (row && typeof row === 'object' ? omitRowServerKeys(row) : row))
    : []

/** Copies all lists of a record. */
export const copyListRows = (record: FormRecord): FormRecord =>
  Object.fromEntries(
    Object.entries(record).map(([key, value]) => [
      key,
      Array.isArray(value) ? copyMedicationRows(value) : value,
    ]),
  )
