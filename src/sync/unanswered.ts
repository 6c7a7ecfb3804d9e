/** Records that were sent, and for which no answer came. */
import type { Server } from '@/api/server'
import { toRecords, toText } from '@/common/values'
import { platform } from '@/platform'
import type { RecordKindName } from '@/records/kinds'
import type { StoredRecord } from '@/records/stored'
import { isSameValue } from '@/records/versions'
import { isSourceOfRecords } from './another-server/sources'
import { matchesSentRecord } from './likeness'

export interface UploadAttempt {
  /** The row's. */
  id: number
  /** What was sent, but for the pictures, because the doctor may correct it before somebody asks for it. */
  sent: Readonly<StoredRecord>
  /** What a doctor fills in. By these the record is told from a colleague's. */
  fields: readonly string[]
  /** Missing in what earlier versions of the application left, whose records come with every download of the table. */
  kind?: RecordKindName
  /** The server's address and the grid of the record, without which no download can show it. Also missing there. */
  server?: string
  divisionId?: string
}

/** Whether the server's record is the one that was sent. */
export const matchesAttempt = ({ sent, fields }: UploadAttempt, found: StoredRecord): boolean =>
  matchesSentRecord(Object.fromEntries(fields.map((field) => [field, sent[field]])), found)

/**
 * Whether a download of all records of these grids from this server must have shown the record, if it arrived. Records go
 * to the system server, under whichever of its addresses.
 */
export const createShownCheck =
  ({ posturl, addressKey }: Server, grids: ReadonlySet<string>) =>
  ({ server, divisionId }: UploadAttempt): boolean => {
    if (server === undefined) return true
    const isSameServer = server === posturl || (addressKey === 'sysWebUrl' && isSourceOfRecords(server))
    return isSameServer && grids.has(toText(divisionId))
  }

const storageKey = (table: string) => `unansweredUploads_${table}`

/** Earlier versions of the application kept only what a doctor fills in. */
const toAttempt = (stored: UploadAttempt): UploadAttempt => ({
  ...stored,
  fields: stored.fields ?? Object.keys(stored.sent),
})

export const readUnansweredAttempts = (table: string): UploadAttempt[] =>
  toRecords<UploadAttempt>(platform.storage.get(storageKey(table))).map(toAttempt)

export const readUnansweredRowIds = (table: string): number[] =>
  readUnansweredAttempts(table).map(({ id }) => id)

/**
 * To be called before the records leave: the application may end before the answer comes. What a row was sent as before
 * counts, too. Answers how to take it back, for when the records can't have left.
 */
export async function saveUploadAttempts(
  table: string,
  attempts: readonly UploadAttempt[],
): Promise<() => Promise<void>> {
  const store = async (waiting: readonly UploadAttempt[]) => {
    platform.storage.set(storageKey(table), waiting)
    await platform.storage.flush()
  }
  const before = readUnansweredAttempts(table)
  const isAgain = ({ id, sent }: UploadAttempt) =>
    attempts.some((one) => one.id === id && isSameValue(one.sent, sent))
  await store([...before.filter((attempt) => !isAgain(attempt)), ...attempts])
  return () => store(before)
}

export function deleteUploadAttempts(table: string, ids: readonly number[]): void {
  const waiting = readUnansweredAttempts(table)
  const left = waiting.filter(({ id }) => !ids.includes(id))
  if (left.length < waiting.length) platform.storage.set(storageKey(table), left)
}
