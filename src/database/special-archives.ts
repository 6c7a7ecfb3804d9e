/**
 * The special archives of one disease: a list in key-value storage, newest first, one entry a resident. A stored
 * value that can't be read as a list is never written over, because that would lose every archive in it. What waits
 * here is journaled like the records in tables, so that it outlives a damaged storage, too.
 */
import { isSameIdNumber, normalizeIdNumber } from '@/common/id-card'
import { isBlank, uniqueBy } from '@/common/values'
import { platform } from '@/platform'
import { logDataOp } from './journal'

/** For hypertension, diabetes and COPD. */
export const SPECIAL_ARCHIVES = ['gxyMindList', 'tnbMindList', 'copdMindList'] as const
export type SpecialArchiveKey = (typeof SPECIAL_ARCHIVES)[number]

export const isSpecialArchiveKey = (text: string): text is SpecialArchiveKey =>
  SPECIAL_ARCHIVES.some((key) => key === text)

export interface SpecialArchiveEntry {
  certNumId: string | number
  [field: string]: unknown
}

export function parseSpecialArchiveStorageRows(
  stored: unknown,
  key: SpecialArchiveKey,
): SpecialArchiveEntry[] {
  if (isBlank(stored)) return []
  let rows = stored
  if (typeof stored === 'string') {
    try {
      rows = JSON.parse(stored)
    } catch (cause) {
      throw new Error(`专档名单 ${key} 不是合法 JSON，已拒绝写入（防整表覆盖丢失）`, { cause })
    }
  }
  if (!Array.isArray(rows)) throw new Error(`专档名单 ${key} 内容不是数组，已拒绝写入（防整表覆盖丢失）`)
  return rows
}

const rowsOf = (key: SpecialArchiveKey) => parseSpecialArchiveStorageRows(platform.storage.get(key), key)

const isOf = (certNumId: string | number) => (entry: SpecialArchiveEntry) =>
  isSameIdNumber(certNumId, entry.certNumId)

/** One a resident: of several the newest counts. */
export const readSpecialArchives = (key: SpecialArchiveKey): SpecialArchiveEntry[] =>
  uniqueBy(rowsOf(key), (entry) => normalizeIdNumber(entry.certNumId) || entry)

/** Changes the list as it is now. Whoever answers nothing takes an archive out, for good. */
export function changeSpecialArchives(
  key: SpecialArchiveKey,
  toEntry: (entry: SpecialArchiveEntry) => SpecialArchiveEntry | undefined,
): void {
  const kept = readSpecialArchives(key).flatMap((entry) => {
    const changed = toEntry(entry)
    if (!changed) logDataOp(key, 'physical_delete', { id: entry.certNumId })
    return changed ?? []
  })
  platform.storage.set(key, JSON.stringify(kept))
}

const sentKey = (key: SpecialArchiveKey) => `${key}Sent`

const sentArchives = (key: SpecialArchiveKey): string[] =>
  (platform.storage.get(sentKey(key)) as string[] | undefined) ?? []

/** The server has taken the resident's archive, which has left the list since. */
export const wasSpecialArchiveSent = (key: SpecialArchiveKey, certNumId: string | number): boolean =>
  sentArchives(key).includes(normalizeIdNumber(certNumId))

/** What the doctor is told of another one then: the device has only what was written since. */
export const REPLACES_SENT_ARCHIVE = '平台上已有这份专档，上传后会被现在填写的整份代替'

export const markSpecialArchivesSent = (key: SpecialArchiveKey, certNumIds: readonly unknown[]): void =>
  platform.storage.set(sentKey(key), [
    ...new Set([...sentArchives(key), ...certNumIds.map(normalizeIdNumber)]),
  ])

export function deleteSpecialArchive(key: SpecialArchiveKey, certNumId: string | number): void {
  const isSame = isOf(certNumId)
  changeSpecialArchives(key, (entry) => (isSame(entry) ? undefined : entry))
}

export const findSpecialArchive = (
  key: SpecialArchiveKey,
  certNumId: string | number,
): SpecialArchiveEntry | undefined => rowsOf(key).find(isOf(certNumId))

function putFirst(key: SpecialArchiveKey, entry: SpecialArchiveEntry): SpecialArchiveEntry[] {
  const isSame = isOf(entry.certNumId)
  const rows = [entry, ...rowsOf(key).filter((row) => !isSame(row))]
  platform.storage.set(key, JSON.stringify(rows))
  return rows
}

/** Puts the resident's archive first in the list, in place of an earlier one; answers the new list. */
export function upsertSpecialArchiveStorageEntry(
  key: SpecialArchiveKey,
  entry: SpecialArchiveEntry,
): SpecialArchiveEntry[] {
  // The journal cuts long records short, but no text that holds JSON.
  logDataOp(key, 'update', { id: entry.certNumId, data: JSON.stringify(entry) })
  return putFirst(key, entry)
}

/** False when the resident has no such archive. */
export function touchSpecialArchiveEntryToTop(key: SpecialArchiveKey, certNumId: string | number): boolean {
  const entry = findSpecialArchive(key, certNumId)
  if (entry) putFirst(key, entry)
  return !!entry
}
