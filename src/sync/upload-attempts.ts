/** Uploads that got no reply, although the server may have received them. */
import type { SyncServer } from '@/api/server'
import { toRecords, toText } from '@/common/values'
import { platform } from '@/platform'
import type { RecordKindName } from '@/records/kinds'
import type { StoredRecord } from '@/records/stored-record'
import { isSameValue } from '@/records/versions'
import { isSourceOfRecords } from './another-server/sources'
import { matchesSentRecord } from './compare-sent'

export interface UploadAttempt {
  /** The ID of the row on this device. */
  id: number
  /** The record as sent, without pictures. Its row may be edited before the next synchronisation. */
  sent: Readonly<StoredRecord>
  /** Keys that doctors fill in. They distinguish the record from one that a colleague has entered. */
  fields: readonly string[]
  /** Undefined in attempts that earlier versions have stored. */
  kind?: RecordKindName
  /**
   * The server's address and the record's grid. Only a download of this grid from this server can return the record.
   * Also undefined in attempts of earlier versions.
   */
  server?: string
  divisionId?: string
}

/** Compares only the keys that doctors fill in. */
export const matchesAttempt = ({ sent, fields }: UploadAttempt, serverRecord: StoredRecord): boolean =>
  matchesSentRecord(Object.fromEntries(fields.map((field) => [field, sent[field]])), serverRecord)

/**
 * Returns a function that tells whether a download of these grids must have returned an uploaded record, if the server
 * has received it. Uploads go to the system server, which can have several addresses.
 */
export const createDownloadCoverageCheck =
  ({ posturl, addressKey }: SyncServer, downloadedGrids: ReadonlySet<string>) =>
  ({ server, divisionId }: UploadAttempt): boolean => {
    if (server === undefined) return true
    const isSameServer = server === posturl || (addressKey === 'sysWebUrl' && isSourceOfRecords(server))
    return isSameServer && downloadedGrids.has(toText(divisionId))
  }

const getAttemptsStorageKey = (table: string) => `unansweredUploads_${table}`

/** Earlier versions stored only the keys that doctors fill in, and no `fields`. */
const upgradeStoredAttempt = (storedAttempt: UploadAttempt): UploadAttempt => ({
  ...storedAttempt,
  fields: storedAttempt.fields ?? Object.keys(storedAttempt.sent),
})

export const readUnansweredAttempts = (table: string): UploadAttempt[] =>
  toRecords<UploadAttempt>(platform.storage.get(getAttemptsStorageKey(table))).map(upgradeStoredAttempt)

export const readUnansweredRowIds = (table: string): number[] =>
  readUnansweredAttempts(table).map(({ id }) => id)

/**
 * Saves the attempts before they are sent, because the application may be closed before the reply comes. Earlier
 * attempts of the same rows stay if they sent other values. Returns a function that restores the former list, for
 * uploads that never left the device.
 */
export async function saveUploadAttempts(
  table: string,
  attempts: readonly UploadAttempt[],
): Promise<() => Promise<void>> {
  const saveAttempts = async (allAttempts: readonly UploadAttempt[]) => {
    platform.storage.set(getAttemptsStorageKey(table), allAttempts)
    await platform.storage.flush()
  }
  const storedAttempts = readUnansweredAttempts(table)
  const isRepeated = ({ id, sent }: UploadAttempt) =>
    attempts.some((attempt) => attempt.id === id && isSameValue(attempt.sent, sent))
  await saveAttempts([...storedAttempts.filter((attempt) => !isRepeated(attempt)), ...attempts])
  return () => saveAttempts(storedAttempts)
}

export function deleteUploadAttempts(table: string, rowIds: readonly number[]): void {
  const storedAttempts = readUnansweredAttempts(table)
  const remainingAttempts = storedAttempts.filter(({ id }) => !rowIds.includes(id))
  if (remainingAttempts.length < storedAttempts.length)
    platform.storage.set(getAttemptsStorageKey(table), remainingAttempts)
}
