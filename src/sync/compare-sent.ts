/** Compares a record as it was sent with one from the server. */
import { parseDay } from '@/common/dates'
import { isBlank } from '@/common/values'
import type { StoredRecord } from '@/records/stored-record'
import { isSameValue } from '@/records/versions'

/** Ignores the time that a server may add to a day. */
const isSameFieldValue = (sent: unknown, serverValue: unknown) =>
  isSameValue(sent, serverValue) ||
  (/^\d{4}-\d\d-\d\d/.test(String(sent)) && parseDay(sent) === parseDay(serverValue))

/** Lists and objects aren't compared, because servers return them in another form. */
const isComparable = (value: unknown) => !isBlank(value) && typeof value !== 'object'

/** Returns for each field that both records have whether its values are equal. */
const compareFields = (sent: StoredRecord, serverRecord: StoredRecord): boolean[] =>
  Object.entries(sent)
    .filter(([field, value]) => isComparable(value) && isComparable(serverRecord[field]))
    .map(([field, value]) => isSameFieldValue(value, serverRecord[field]))

export const matchesSentRecord = (sent: StoredRecord, serverRecord: StoredRecord): boolean =>
  compareFields(sent, serverRecord).every(Boolean)

export const countMatchingFields = (sent: StoredRecord, serverRecord: StoredRecord): number =>
  compareFields(sent, serverRecord).filter(Boolean).length
