/** How downloaded records and stored rows recognise each other. */
import dayjs from 'dayjs'
import { isEmpty } from './compare'
import type { SyncedTable } from './types'

type Columns = Readonly<Record<string, unknown>>

interface Identity {
  /** Finds the row and few others. */
  column: string
  key: string
}

/** These say a day, whatever time of it the server, a form or an earlier version wrote. */
const DAYS = ['followupDate', 'signaTime']

/** The local day of a time in milliseconds, as a number or a text, or of a date text; else the empty text. */
export function formatLocalSyncDateKey(time: unknown): string {
  const date = dayjs(Number(time) || String(time))
  return date.isValid() ? date.format('YYYY-MM-DD') : ''
}

/** The letter at the end of an ID number may be small or capital. */
const keyPart = (row: Columns, column: string) =>
  DAYS.includes(column) ? formatLocalSyncDateKey(row[column]) : String(row[column] ?? '').toUpperCase()

/** The keys by which a row can be found, the best first. One without any is known by its whole content. */
export function identitiesOf({ identity }: SyncedTable, row: Columns): Identity[] {
  const sets = identity.filter(([column]) => column && !isEmpty(row[column]))
  if (!sets.length) return [{ column: 'data', key: String(row.data) }]
  return sets.map((columns) => ({
    column: columns[0]!,
    key: [columns[0], ...columns.map((column) => keyPart(row, column))].join('|'),
  }))
}

export const identityOf = (entry: SyncedTable, row: Columns): string => identitiesOf(entry, row)[0]!.key

/** What ties a row that the server never confirmed to a downloaded record; nothing when a part is missing. */
export function linkKeyOf({ linkKey }: SyncedTable, row: Columns): string | undefined {
  if (!linkKey) return undefined
  const columns = linkKey.day ? [...linkKey.columns, linkKey.day] : linkKey.columns
  const parts = columns.map((column) => keyPart(row, column))
  return parts.every(Boolean) ? parts.join('|') : undefined
}
