export type JsonRecord = Record<string, unknown>

export const toText = (value: unknown): string => (value === undefined || value === null ? '' : String(value))

export const toRecord = (value: unknown): JsonRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as JsonRecord) : {}

export const toRecords = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.map(toRecord) : [])

export const omitKeys = (record: JsonRecord, ...names: string[]): JsonRecord =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name)))
