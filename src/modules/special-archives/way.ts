/*
 * Looks up whether a resident has a special archive, and returns either the page to open or an
 * error text. The ID numbers come from a stored list, which is parsed again only after its text
 * has changed.
 */
import { normalizeIdNumber } from '@/common/id-card'
import { parseSpecialArchiveStorageRows, type SpecialArchiveKey } from '@/database/special-archives'
import type { KindDetailResolver } from '@/navigation/way-to-record'
import { platform } from '@/platform'

/** By the stored text: the lists are long, and a menu click must not parse one again while it is unchanged. */
const known = new Map<SpecialArchiveKey, { text: string; ids: Set<string> }>()

function readArchiveIds(stored: unknown, storageKey: SpecialArchiveKey): Set<string> {
  try {
    const rows = parseSpecialArchiveStorageRows(stored, storageKey)
    // A row whose number normalizes to nothing usable becomes an empty array, which `flatMap`
    // drops.
    return new Set(rows.flatMap(({ certNumId }) => normalizeIdNumber(certNumId) || []))
  } catch (error) {
    console.warn('专档名单读取失败', error)
    return new Set()
  }
}

function getArchiveIdSet(storageKey: SpecialArchiveKey): Set<string> {
  const stored = platform.storage.get(storageKey)
  const cached = known.get(storageKey)
  if (cached && cached.text === stored) return cached.ids
  const ids = readArchiveIds(stored, storageKey)
  // The empty set of a failed read is kept too, so the warning isn't repeated until the stored
  // text changes.
  if (typeof stored === 'string') known.set(storageKey, { text: stored, ids })
  return ids
}

export const specialArchiveRoute: KindDetailResolver = async ({ certNum }, { storedAs, page }) =>
  storedAs && getArchiveIdSet(storedAs).has(normalizeIdNumber(certNum))
    ? { url: page, params: { mode: 'info', type: 'edit', certNumId: certNum } }
    : { error: '暂无数据' }
