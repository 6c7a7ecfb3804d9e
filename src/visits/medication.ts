/** The rows in which visits list a resident's drugs. */
import type { FormRecord } from '@/forms/types'

/** By these the server knows a row of one particular visit. */
const SERVER_KEYS = ['id', 'medicineId', 'followId', 'examNum']

/** Rows for another visit, to which the server gives identifiers of its own. */
export const newMedicationRows = (rows: unknown): FormRecord[] =>
  (Array.isArray(rows) ? rows : []).map((row: FormRecord) =>
    Object.fromEntries(Object.entries(row).filter(([key]) => !SERVER_KEYS.includes(key))),
  )
