/*
 * Resolves a resident's ID number to the edit page of a special archive if the stored list of that
 * kind contains the number, and to an error otherwise. The list's text is read from storage at
 * each call, but parsed again only when it differs from the cached text.
 */
import { normalizeIdNumber } from '@/common/id-card'
import { parseSpecialArchiveStorageRows, type SpecialArchiveKey } from '@/database/special-archives'
import type { KindDetailResolver } from '@/navigation/detail-resolver'
import { platform } from '@/platform'

/**
 * Caches the ID numbers of each list with its stored text. Parsing a long list at each tap on the menu would be slow.
 */
const cachedIdNumbers = new Map<SpecialArchiveKey, { text: string; ids: Set<string> }>()

function parseIdNumbers(storedText: unknown, storageKey: SpecialArchiveKey): Set<string> {
  try {
    const rows = parseSpecialArchiveStorageRows(storedText, storageKey)
    // `flatMap` drops the empty array, so a row without a usable ID number adds nothing to the
    // set.
    return new Set(rows.flatMap(({ certNumId }) => normalizeIdNumber(certNumId) || []))
  } catch (error) {
    console.warn('专档名单读取失败', error)
    return new Set()
  }
}

function getArchiveIdSet(storageKey: SpecialArchiveKey): Set<string> {
  const storedText = platform.storage.get(storageKey)
  const cacheEntry = cachedIdNumbers.get(storageKey)
  if (cacheEntry && cacheEntry.text === storedText) return cacheEntry.ids
  const idNumbers = parseIdNumbers(storedText, storageKey)
  // A damaged text is cached with its empty set too, so the warning isn't repeated until the text
  // changes.
  if (typeof storedText === 'string') cachedIdNumbers.set(storageKey, { text: storedText, ids: idNumbers })
  return idNumbers
}

export const specialArchiveRoute: KindDetailResolver = async ({ certNum }, { storedAs, page }) =>
  storedAs && getArchiveIdSet(storedAs).has(normalizeIdNumber(certNum))
    ? { url: page, params: { mode: 'info', type: 'edit', certNumId: certNum } }
    : { error: '暂无数据' }
