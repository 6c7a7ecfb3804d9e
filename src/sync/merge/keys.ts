/** Keys that match downloaded records to stored rows. */
import dayjs from 'dayjs'
import { parseTime, timeToDay } from '@/common/dates'
import { normalizeIdNumber } from '@/common/id-card'
import { normalizeName } from '@/common/text'
import { isBlank } from '@/common/values'
import { haveNoCommonMember } from '@/records/household'
import { parseRecord } from '@/records/stored-record'
import type { SyncedTable } from './types'

type ColumnValues = Readonly<Record<string, unknown>>

interface LookupKey {
  /** The column to search by. Rows with the same value can still have different keys. */
  column: string
  key: string
}

const DAY_MS = 86_400_000

/** Returns the local day of a time or date, or an empty text. */
export function formatLocalSyncDateKey(value: unknown): string {
  const time = parseTime(value, 'local') ?? 0
  // Some rows have 0 or -1 instead of a missing date.
  return time > 0 ? timeToDay(time, 'local') : ''
}

/**
 * Distinguishes contracts that were signed on one day at different times. Midnight means that only the day is known:
 * forms store it as midnight in UTC, and the server sends it as local midnight.
 */
function getSigningTimeKey(value: unknown): string {
  const time = Number(value)
  const isMidnight = time % DAY_MS === 0 || dayjs(time).startOf('day').valueOf() === time
  return isMidnight ? formatLocalSyncDateKey(time) : String(value ?? '')
}

/** Returns a column's part of the key. Upper case, because ID numbers end in "x" or "X". */
const getKeyPart = (row: ColumnValues, column: string) =>
  column === 'signaTime' ? getSigningTimeKey(row[column]) : String(row[column] ?? '').toUpperCase()

const getMembers = ({ data }: ColumnValues) => parseRecord(data)?.familyMemberList

/**
 * Whether two rows are about different residents: both ID number and name differ. Households are different if they have
 * no member in common.
 */
export function haveDifferentResidents(one: ColumnValues, other: ColumnValues): boolean {
  if ('familyMembers' in one) return haveNoCommonMember(getMembers(one), getMembers(other))
  return Object.entries({ certNumId: normalizeIdNumber, residentName: normalizeName }).every(
    ([column, normalize]) => {
      const [key, otherKey] = [normalize(one[column]), normalize(other[column])]
      return key !== '' && otherKey !== '' && key !== otherKey
    },
  )
}

/** Returns the keys of a row, the most reliable one first. A row without keys is found by its whole record. */
export function getLookupKeys({ identity }: SyncedTable, row: ColumnValues): LookupKey[] {
  const columnSets = identity.filter(([column]) => column && !isBlank(row[column]))
  if (!columnSets.length) return [{ column: 'data', key: String(row.data) }]
  return columnSets.map((columns) => ({
    column: columns[0]!,
    key: [columns[0], ...columns.map((column) => getKeyPart(row, column))].join('|'),
  }))
}

/**
 * Returns the key that matches rows without a server identifier to downloaded records, or undefined if a part is
 * missing.
 */
export function getLinkKey({ linkKey }: SyncedTable, row: ColumnValues): string | undefined {
  if (!linkKey) return undefined
  const keyParts = linkKey.columns.map((column) => getKeyPart(row, column))
  if (linkKey.day) keyParts.push(formatLocalSyncDateKey(row[linkKey.day]))
  return keyParts.every(Boolean) ? keyParts.join('|') : undefined
}

/** Returns the key of a record that has no server identifier yet, such as resident and day. */
export const getKeyWithoutServerId = (entry: SyncedTable, row: ColumnValues): string | undefined =>
  entry.linkKey ? getLinkKey(entry, row) : getLookupKeys(entry, row).at(-1)?.key
