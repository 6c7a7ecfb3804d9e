/** How downloaded records and stored rows recognise each other. */
import dayjs from 'dayjs'
import { isBlank } from '@/common/values'
import type { SyncedTable } from './types'

type Columns = Readonly<Record<string, unknown>>

interface Key {
  /** Finds the row and few others. */
  column: string
  key: string
}

/** These say a day, whatever time of it the server, a form or an earlier version wrote. */
const DAYS = ['followupDate', 'signaTime']

/** The local day of a time in milliseconds, as a number or a text, or of a date text; else the empty text. */
export function formatLocalSyncDateKey(value: unknown): string {
  const time = Number(value)
  // Where no date was given, some rows have a 0 or a -1.
  if (time <= 0) return ''
  const date = dayjs(time || String(value))
  return date.isValid() ? date.format('YYYY-MM-DD') : ''
}

/** The letter at the end of an ID number may be small or capital. */
const keyPart = (row: Columns, column: string) =>
  DAYS.includes(column) ? formatLocalSyncDateKey(row[column]) : String(row[column] ?? '').toUpperCase()

/** What a row can be found by, the surest first. One without any key is known by its whole content. */
export function keysOf({ identity }: SyncedTable, row: Columns): Key[] {
  const sets = identity.filter(([column]) => column && !isBlank(row[column]))
  if (!sets.length) return [{ column: 'data', key: String(row.data) }]
  return sets.map((columns) => ({
    column: columns[0]!,
    key: [columns[0], ...columns.map((column) => keyPart(row, column))].join('|'),
  }))
}

/** What ties a row that has no server identifier to a downloaded record; nothing when a part is missing. */
export function linkKeyOf({ linkKey }: SyncedTable, row: Columns): string | undefined {
  if (!linkKey) return undefined
  const columns = linkKey.day ? [...linkKey.columns, linkKey.day] : linkKey.columns
  const parts = columns.map((column) => keyPart(row, column))
  return parts.every(Boolean) ? parts.join('|') : undefined
}
