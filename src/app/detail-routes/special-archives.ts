/*
 * Tells whether a resident has a special archive by looking up the ID number in a set built from
 * the stored list.
 */
import { parseSpecialArchiveStorageRows, type SpecialArchiveKey } from '@/common/special-archives'
import { platform } from '@/platform'
import type { DetailResolver } from './types'

/** The lists are long and a menu click must not parse one again while it is unchanged. */
const known = new Map<string, { stored: unknown; ids: Set<string> }>()

function getArchiveIdSet(storageKey: SpecialArchiveKey): Set<string> {
  const stored = platform.storage.get(storageKey)
  const cached = known.get(storageKey)
  // Text is compared by content, but an object only by identity.
  if (cached && cached.stored === stored) return cached.ids
  let ids = new Set<string>()
  try {
    const rows = parseSpecialArchiveStorageRows(stored, storageKey)
    // Numbers become strings to match `certNum`, and rows without one are left out.
    ids = new Set(rows.flatMap(({ certNumId }) => (certNumId ? [String(certNumId)] : [])))
  } catch (error) {
    console.warn('专档名单读取失败', error)
  }
  // Also remembers the empty set of a damaged list, so the warning isn't repeated until the stored
  // value changes.
  known.set(storageKey, { stored, ids })
  return ids
}

export const specialArchiveRoute =
  (storageKey: SpecialArchiveKey, page: string): DetailResolver =>
  async ({ certNum }) =>
    getArchiveIdSet(storageKey).has(certNum)
      ? { url: page, params: { mode: 'info', type: 'edit', certNumId: certNum } }
      : { error: '暂无数据' }
