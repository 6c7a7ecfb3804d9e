/** The rows in which visits list a resident's drugs. */

/** By these the server knows a row of one particular visit. */
const SERVER_KEYS = ['id', 'medicineId', 'followId', 'examNum']

const withoutServerKeys = (row: object) =>
  Object.fromEntries(Object.entries(row).filter(([key]) => !SERVER_KEYS.includes(key)))

/** A copy for another visit, in which the server gives the rows identifiers of their own. */
export const newMedicationRows = (rows: unknown): unknown[] =>
  Array.isArray(rows)
    ? rows.map((row) => (row && typeof row === 'object' ? withoutServerKeys(row) : row))
    : []
