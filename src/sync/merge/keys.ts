/** How downloaded records and stored rows recognise each other. */
import dayjs from 'dayjs'
import { parseTime, timeToDay } from '@/common/dates'
import { normalizeIdNumber } from '@/common/id-card'
import { normalizeName } from '@/common/text'
import { isBlank } from '@/common/values'
import { haveNoCommonMember } from '@/records/household'
import { parseRecord } from '@/records/stored'
import type { SyncedTable } from './types'

type Columns = Readonly<Record<string, unknown>>

interface Key {
  /** Finds the row and few others. */
  column: string
  key: string
}

const DAY_MS = 86_400_000

/** The local day of a time or a date; else the empty text. */
export function formatLocalSyncDateKey(value: unknown): string {
  const time = parseTime(value, 'local') ?? 0
  // Where no date was given, some rows have a 0 or a -1.
  return time > 0 ? timeToDay(time, 'local') : ''
}

/**
 * Two contracts may be signed on one day, at different times. A form gives only the day, which it stores as its
 * beginning in UTC; the server answers with the local one.
 */
function signingKey(value: unknown): string {
  const time = Number(value)
  const isDay = time % DAY_MS === 0 || dayjs(time).startOf('day').valueOf() === time
  return isDay ? formatLocalSyncDateKey(time) : String(value ?? '')
}

/** The letter at the end of an ID number may be small or capital. */
const keyPart = (row: Columns, column: string) =>
  column === 'signaTime' ? signingKey(row[column]) : String(row[column] ?? '').toUpperCase()

const membersOf = ({ data }: Columns) => parseRecord(data)?.familyMemberList

/**
 * Whose number alone was corrected is the same person, and so is who only got another name. A household is another one
 * when it has kept nobody.
 */
export function isAboutOtherResidents(one: Columns, other: Columns): boolean {
  if ('familyMembers' in one) return haveNoCommonMember(membersOf(one), membersOf(other))
  return Object.entries({ certNumId: normalizeIdNumber, residentName: normalizeName }).every(
    ([column, toKey]) => {
      const [own, theirs] = [toKey(one[column]), toKey(other[column])]
      return own !== '' && theirs !== '' && own !== theirs
    },
  )
}

/** What a row can be found by, the surest first. One without any key is known by its whole content. */
export function getLookupKeys({ identity }: SyncedTable, row: Columns): Key[] {
  const sets = identity.filter(([column]) => column && !isBlank(row[column]))
  if (!sets.length) return [{ column: 'data', key: String(row.data) }]
  return sets.map((columns) => ({
    column: columns[0]!,
    key: [columns[0], ...columns.map((column) => keyPart(row, column))].join('|'),
  }))
}

/** What ties a row that has no server identifier to a downloaded record; nothing when a part is missing. */
export function getLinkKey({ linkKey }: SyncedTable, row: Columns): string | undefined {
  if (!linkKey) return undefined
  const parts = linkKey.columns.map((column) => keyPart(row, column))
  if (linkKey.day) parts.push(formatLocalSyncDateKey(row[linkKey.day]))
  return parts.every(Boolean) ? parts.join('|') : undefined
}

/** Whose record it is and of when: what tells it from others as long as the server hasn't named it. */
export const getOccasionKey = (entry: SyncedTable, row: Columns): string | undefined =>
  entry.linkKey ? getLinkKey(entry, row) : getLookupKeys(entry, row).at(-1)?.key
