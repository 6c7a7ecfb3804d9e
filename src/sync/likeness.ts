/** Whether a record that the server shows is one that was sent. */
import { parseDay } from '@/common/dates'
import { isBlank } from '@/common/values'
import type { StoredRecord } from '@/records/stored'
import { isSameValue } from '@/records/versions'

/** A day may come back with a time. */
const agree = (sent: unknown, found: unknown) =>
  isSameValue(sent, found) || (/^\d{4}-\d\d-\d\d/.test(String(sent)) && parseDay(sent) === parseDay(found))

/** What a form keeps as a list may come back in another shape, and tells nothing. */
const isComparable = (value: unknown) => !isBlank(value) && typeof value !== 'object'

/** For each field that both have, whether it is the same. */
const compare = (sent: StoredRecord, found: StoredRecord): boolean[] =>
  Object.entries(sent)
    .filter(([field, value]) => isComparable(value) && isComparable(found[field]))
    .map(([field, value]) => agree(value, found[field]))

export const matchesSentRecord = (sent: StoredRecord, found: StoredRecord): boolean =>
  compare(sent, found).every(Boolean)

/** In how many fields they agree. */
export const countMatchingFields = (sent: StoredRecord, found: StoredRecord): number =>
  compare(sent, found).filter(Boolean).length
