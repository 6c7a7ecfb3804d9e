/**
 * The special archives of one disease: a list in key-value storage, newest first, one entry a resident. A stored
 * value that can't be read as a list is never written over, because that would lose every archive in it.
 */
import { isSameIdNumber } from '@/common/id-card'
import { isBlank } from '@/common/values'
import { platform } from '@/platform'

/** For hypertension, diabetes and COPD. */
export type SpecialArchiveKey = 'gxyMindList' | 'tnbMindList' | 'copdMindList'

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

/** One a resident: earlier versions could store a second one, which the newer one replaces. */
export function readSpecialArchives(key: SpecialArchiveKey): SpecialArchiveEntry[] {
  const known = new Set<string>()
  return rowsOf(key).filter(({ certNumId }) => {
    const number = String(certNumId ?? '').toUpperCase()
    return !number || (!known.has(number) && known.add(number))
  })
}

/** All that the resident has in the list, for good. */
export function deleteSpecialArchive(key: SpecialArchiveKey, certNumId: string | number): void {
  const isSame = isOf(certNumId)
  const rows = rowsOf(key).filter((row) => !isSame(row))
  platform.storage.set(key, JSON.stringify(rows))
}

export const findSpecialArchive = (
  key: SpecialArchiveKey,
  certNumId: string | number,
): SpecialArchiveEntry | undefined => rowsOf(key).find(isOf(certNumId))

/** Puts the resident's archive first in the list, in place of an earlier one; answers the new list. */
export function upsertSpecialArchiveStorageEntry(
  key: SpecialArchiveKey,
  entry: SpecialArchiveEntry,
): SpecialArchiveEntry[] {
  const isSame = isOf(entry.certNumId)
  const rows = [entry, ...rowsOf(key).filter((row) => !isSame(row))]
  platform.storage.set(key, JSON.stringify(rows))
  return rows
}

/** False when the resident has no such archive. */
export function touchSpecialArchiveEntryToTop(key: SpecialArchiveKey, certNumId: string | number): boolean {
  const entry = findSpecialArchive(key, certNumId)
  if (entry) upsertSpecialArchiveStorageEntry(key, entry)
  return !!entry
}
