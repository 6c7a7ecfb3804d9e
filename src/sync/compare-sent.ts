/** Compares a record as it was sent with one from the server. */
import { parseDay } from '@/common/dates'
import { isBlank } from '@/common/values'
import type { StoredRecord } from '@/records/stored-record'
import { isSameValue } from '@/records/versions'

/** Ignores the time that a server may add to a day. */
const isSameFieldValue = (sentValue: unknown, serverValue: unknown) =>
  isSameValue(sentValue, serverValue) ||
  (/^\d{4}-\d\d-\d\d/.test(String(sentValue)) && parseDay(sentValue) === parseDay(serverValue))

/** Lists and objects aren't compared, because servers return them in another form. */
const isComparable = (value: unknown) => !isBlank(value) && typeof value !== 'object'

/** Returns for each field that both records have whether its values are equal. */
const compareFields = (sentRecord: StoredRecord, serverRecord: StoredRecord): boolean[] =>
  Object.entries(sentRecord)
    .filter(([field, value]) => isComparable(value) && isComparable(serverRecord[field]))
    .map(([field, value]) => isSameFieldValue(value, serverRecord[field]))

export const matchesSentRecord = (sentRecord: StoredRecord, serverRecord: StoredRecord): boolean =>
  compareFields(sentRecord, serverRecord).every(Boolean)

export const countMatchingFields = (sentRecord: StoredRecord, serverRecord: StoredRecord): number =>
  compareFields(sentRecord, serverRecord).filter(Boolean).length
