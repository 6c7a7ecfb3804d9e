/** Records that were sent, and for which no answer came. */
import type { Server } from '@/api/server'
import { recordsOf, text } from '@/common/values'
import { platform } from '@/platform'
import type { RecordKindName } from '@/records/kinds'
import type { StoredRecord } from '@/records/stored'
import { isSame } from '@/records/versions'
import { isSource } from './another-server/sources'
import { isWhatWasSent } from './likeness'

export interface Attempt {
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
export const isSentAs = ({ sent, fields }: Attempt, found: StoredRecord): boolean =>
  isWhatWasSent(Object.fromEntries(fields.map((field) => [field, sent[field]])), found)

/**
 * Whether a download of all records of these grids from this server must have shown the record, if it arrived. Records go
 * to the system server, under whichever of its addresses.
 */
export const isShownBy =
  ({ posturl, addressKey }: Server, grids: ReadonlySet<string>) =>
  ({ server, divisionId }: Attempt): boolean => {
    if (server === undefined) return true
    const isSameServer = server === posturl || (addressKey === 'sysWebUrl' && isSource(server))
    return isSameServer && grids.has(text(divisionId))
  }

const storageKey = (table: string) => `unansweredUploads_${table}`

/** Earlier versions of the application kept only what a doctor fills in. */
const toAttempt = (stored: Attempt): Attempt => ({
  ...stored,
  fields: stored.fields ?? Object.keys(stored.sent),
})

export const unansweredAttempts = (table: string): Attempt[] =>
  recordsOf<Attempt>(platform.storage.get(storageKey(table))).map(toAttempt)

export const unansweredRows = (table: string): number[] => unansweredAttempts(table).map(({ id }) => id)

/**
 * To be called before the records leave: the application may end before the answer comes. What a row was sent as before
 * counts, too. Answers how to take it back, for when the records can't have left.
 */
export async function expectAnswers(
  table: string,
  attempts: readonly Attempt[],
): Promise<() => Promise<void>> {
  const store = async (waiting: readonly Attempt[]) => {
    platform.storage.set(storageKey(table), waiting)
    await platform.storage.flush()
  }
  const before = unansweredAttempts(table)
  const isAgain = ({ id, sent }: Attempt) => attempts.some((one) => one.id === id && isSame(one.sent, sent))
  await store([...before.filter((attempt) => !isAgain(attempt)), ...attempts])
  return () => store(before)
}

export function forgetAttempts(table: string, ids: readonly number[]): void {
  const waiting = unansweredAttempts(table)
  const left = waiting.filter(({ id }) => !ids.includes(id))
  if (left.length < waiting.length) platform.storage.set(storageKey(table), left)
}
