/**
 * The special archives of one disease: a list in key-value storage, newest first, with one entry per resident. A damaged
 * list is never overwritten, because that would lose all its archives. Changes are also written to the journal, from
 * which a lost list can be recovered.
 */
import { isSameIdNumber, normalizeIdNumber } from '@/common/id-card'
import { isBlank, uniqueBy } from '@/common/values'
import { platform } from '@/platform'
import { logDataOp } from './journal'

/** Storage keys for hypertension, diabetes and COPD. */
export const SPECIAL_ARCHIVE_KEYS = ['gxyMindList', 'tnbMindList', 'copdMindList'] as const
export type SpecialArchiveKey = (typeof SPECIAL_ARCHIVE_KEYS)[number]

export const isSpecialArchiveKey = (text: string): text is SpecialArchiveKey =>
  SPECIAL_ARCHIVE_KEYS.some((key) => key === text)

export interface SpecialArchiveEntry {
  certNumId: string | number
  [field: string]: unknown
}

export function parseSpecialArchiveStorageRows(
  storedValue: unknown,
  key: SpecialArchiveKey,
): SpecialArchiveEntry[] {
  if (isBlank(storedValue)) return []
  let entries = storedValue
  if (typeof storedValue === 'string') {
    try {
      entries = JSON.parse(storedValue)
    } catch (cause) {
      throw new Error(`专档名单 ${key} 不是合法 JSON，已拒绝写入（防整表覆盖丢失）`, { cause })
    }
  }
  if (!Array.isArray(entries)) throw new Error(`专档名单 ${key} 内容不是数组，已拒绝写入（防整表覆盖丢失）`)
  return entries
}

const readEntries = (key: SpecialArchiveKey) => parseSpecialArchiveStorageRows(platform.storage.get(key), key)

const filterByResident = (certNumId: string | number) => (entry: SpecialArchiveEntry) =>
  isSameIdNumber(certNumId, entry.certNumId)

/** Returns only the newest entry of each resident. */
export const readSpecialArchives = (key: SpecialArchiveKey): SpecialArchiveEntry[] =>
  uniqueBy(readEntries(key), (entry) => normalizeIdNumber(entry.certNumId) || entry)

/** Replaces each entry with the result of `updateEntry`, and deletes the entry if the result is undefined. */
export function updateSpecialArchives(
  key: SpecialArchiveKey,
  updateEntry: (entry: SpecialArchiveEntry) => SpecialArchiveEntry | undefined,
): void {
  const remainingEntries = readSpecialArchives(key).flatMap((entry) => {
    const updatedEntry = updateEntry(entry)
    if (!updatedEntry) logDataOp(key, 'physical_delete', { id: entry.certNumId })
    return updatedEntry ?? []
  })
  platform.storage.set(key, JSON.stringify(remainingEntries))
}

const getSentStorageKey = (key: SpecialArchiveKey) => `${key}Sent`

const readSentIdNumbers = (key: SpecialArchiveKey): string[] =>
  (platform.storage.get(getSentStorageKey(key)) as string[] | undefined) ?? []

/** Returns true if the resident's archive was uploaded, which has removed it from the list. */
export const wasSpecialArchiveSent = (key: SpecialArchiveKey, certNumId: string | number): boolean =>
  readSentIdNumbers(key).includes(normalizeIdNumber(certNumId))

/**
 * Shown when the doctor creates an archive that was uploaded before. The device no longer has the values of that one.
 */
export const REPLACES_SENT_ARCHIVE_MESSAGE = '平台上已有这份专档，上传后会被现在填写的整份代替'

export const markSpecialArchivesSent = (key: SpecialArchiveKey, certNumIds: readonly unknown[]): void =>
  platform.storage.set(getSentStorageKey(key), [
    ...new Set([...readSentIdNumbers(key), ...certNumIds.map(normalizeIdNumber)]),
  ])

export function deleteSpecialArchive(key: SpecialArchiveKey, certNumId: string | number): void {
  const isSameResident = filterByResident(certNumId)
  updateSpecialArchives(key, (entry) => (isSameResident(entry) ? undefined : entry))
}

export const findSpecialArchive = (
  key: SpecialArchiveKey,
  certNumId: string | number,
): SpecialArchiveEntry | undefined => readEntries(key).find(filterByResident(certNumId))

function saveAtTop(key: SpecialArchiveKey, entry: SpecialArchiveEntry): SpecialArchiveEntry[] {
  const isSameResident = filterByResident(entry.certNumId)
  const entries = [entry, ...readEntries(key).filter((existingEntry) => !isSameResident(existingEntry))]
  platform.storage.set(key, JSON.stringify(entries))
  return entries
}

/** Puts the entry first in the list, in place of the resident's former one. Returns the new list. */
export function upsertSpecialArchiveStorageEntry(
  key: SpecialArchiveKey,
  entry: SpecialArchiveEntry,
): SpecialArchiveEntry[] {
  // JSON text, because the journal would shorten a long record.
  logDataOp(key, 'update', { id: entry.certNumId, data: JSON.stringify(entry) })
  return saveAtTop(key, entry)
}

/** Returns false if the resident has no such archive. */
export function touchSpecialArchiveEntryToTop(key: SpecialArchiveKey, certNumId: string | number): boolean {
  const entry = findSpecialArchive(key, certNumId)
  if (entry) saveAtTop(key, entry)
  return !!entry
}
