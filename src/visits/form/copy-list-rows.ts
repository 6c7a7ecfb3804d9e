/** Copies drugs and other rows of a visit's lists into another visit. */

import type { FormRecord } from '@/forms/types'

/** Keys that identify a row on the server. */
const ROW_SERVER_ID_KEYS = ['id', 'medicineId', 'followId', 'visitId', 'examNum']

const omitRowServerIds = (row: object) =>
  Object.fromEntries(Object.entries(row).filter(([key]) => !ROW_SERVER_ID_KEYS.includes(key)))

/** Copies rows without their server identifiers, because the server assigns new ones to the copies. */
export const copyRowsWithoutServerIds = (rows: unknown): unknown[] =>
  Array.isArray(rows) ? rows.map((row) => (row && typeof row === 'object' ? omitRowServerIds(row) : row)) : []

/** Returns the record with copies of all its lists. */
export const copyListRows = (record: FormRecord): FormRecord =>
  Object.fromEntries(
    Object.entries(record).map(([key, value]) => [
      key,
      Array.isArray(value) ? copyRowsWithoutServerIds(value) : value,
    ]),
  )
