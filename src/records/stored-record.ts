/** Reads the whole record, which a row contains as JSON in its column `data`. */
import { isBlank, isRecord } from '@/common/values'
import type { BusinessTableName } from '@/database/business-tables'
import { parseExactJson } from '@/platform/exact-json'

export type StoredRecord = Record<string, unknown>

/** Keys that keep their local values if the server's are empty. */
const PRESERVED_FIELDS: Partial<Record<BusinessTableName, readonly string[]>> = {
  profile: ['inputter', 'inputterId'],
  followUp: ['photo', 'residentSigna', 'residentSignaImg', 'inputter', 'inputterId', 'examNum', 'divisionId'],
  commonFollowUp: ['photo', 'residentSigna', 'inputter', 'inputterId', 'divisionId'],
  familyFile: ['inputter', 'inputterId'],
  personSign: ['inputter', 'inputterId'],
}

export const isPicture = (value: unknown) => typeof value === 'string' && value.startsWith('data:')

/**
 * Parses a record from a row. A record that is already parsed is returned as it is. Long identifiers keep all their
 * digits. Returns undefined if the data can't be read, because it must not count as an empty record.
 */
export function parseRecord(data: unknown): StoredRecord | undefined {
  const record = typeof data === 'string' ? parseExactJson(data) : data
  return isRecord(record) ? record : undefined
}

/** Matches placeholders for a missing identifier. Two records with the same placeholder aren't the same record. */
const EMPTY_ID_PATTERN = /^\s*(null|undefined|0|-1)?\s*$/i

export function getServerId({ id }: StoredRecord): string | number | undefined {
  const canBeId = typeof id === 'string' || (typeof id === 'number' && Number.isFinite(id))
  return canBeId && !EMPTY_ID_PATTERN.test(String(id)) ? id : undefined
}

/**
 * Completes the server's record with pictures and other values that only this device has. Returns the same object if
 * there are none.
 */
export function addPreservedFields(
  table: BusinessTableName,
  serverRecord: StoredRecord,
  localRecord: StoredRecord,
): StoredRecord {
  const preservedEntries = Object.entries(localRecord).filter(
    ([name, value]) =>
      isBlank(serverRecord[name]) &&
      !isBlank(value) &&
      (isPicture(value) || PRESERVED_FIELDS[table]?.includes(name)),
  )
  return preservedEntries.length ? { ...serverRecord, ...Object.fromEntries(preservedEntries) } : serverRecord
}
