/** The whole record, which a row keeps as JSON in its column `data`. */
import { isBlank, isRecord } from '@/common/values'
import type { BusinessTableName } from '@/database/business-tables'
import { parseExactJson } from '@/platform/exact-json'

export type StoredRecord = Record<string, unknown>

/** What the device knows better: the server often leaves these empty. */
const PRESERVED_FIELDS: Partial<Record<BusinessTableName, readonly string[]>> = {
  profile: ['inputter', 'inputterId'],
  followUp: ['photo', 'residentSigna', 'residentSignaImg', 'inputter', 'inputterId', 'examNum', 'divisionId'],
  commonFollowUp: ['photo', 'residentSigna', 'inputter', 'inputterId', 'divisionId'],
  familyFile: ['inputter', 'inputterId'],
  personSign: ['inputter', 'inputterId'],
}

export const isPicture = (value: unknown) => typeof value === 'string' && value.startsWith('data:')

/**
 * The one way to read a record, from a row's text or as it was handed over. Identifiers stay exact. Nothing when there
 * is no record to be read: an unreadable record is not an empty one.
 */
export function parseRecord(data: unknown): StoredRecord | undefined {
  const record = typeof data === 'string' ? parseExactJson(data) : data
  return isRecord(record) ? record : undefined
}

/** Texts and numbers that stand where there is no identifier. All records that have one of them would be one. */
const NO_ID = /^\s*(null|undefined|0|-1)?\s*$/i

/** Under which the server knows the record. */
export function getServerId({ id }: StoredRecord): string | number | undefined {
  const canBeId = typeof id === 'string' || (typeof id === 'number' && Number.isFinite(id))
  return canBeId && !NO_ID.test(String(id)) ? id : undefined
}

/** The server's record with the pictures and fields that only the device has; the same object when there are none. */
export function addPreservedFields(
  table: BusinessTableName,
  server: StoredRecord,
  local: StoredRecord,
): StoredRecord {
  const preserved = Object.entries(local).filter(
    ([name, value]) =>
      isBlank(server[name]) &&
      !isBlank(value) &&
      (isPicture(value) || PRESERVED_FIELDS[table]?.includes(name)),
  )
  return preserved.length ? { ...server, ...Object.fromEntries(preserved) } : server
}
