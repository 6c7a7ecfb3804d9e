/*
 * Checks that the list of a disease keeps one entry per resident with the newest first, and that a
 * damaged list stays as it was. The tests put lists straight into the storage to create states
 * such as duplicates, and read the raw JSON back, because `readSpecialArchives` would hide
 * duplicates that are still stored.
 */
import { beforeEach, expect, it } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import {
  deleteSpecialArchive,
  readSpecialArchives,
  touchSpecialArchiveEntryToTop,
  upsertSpecialArchiveStorageEntry,
} from './special-archives'

const key = 'gxyMindList'
const readStoredEntries = () => JSON.parse(String(platform.storage.get(key)))

// `void` drops the result, because Vitest would run a function returned from `beforeEach` as a
// cleanup.
beforeEach(() => void installTestPlatform())

it('keeps one entry per resident, the newest first', () => {
  const firstEntry = { certNumId: 'A', year: 1 }
  expect(upsertSpecialArchiveStorageEntry(key, firstEntry)).toEqual([firstEntry])

  // A stored list with a duplicate and a numeric ID. Saving `'1'` replaces the entry with the
  // number 1, and saving `A` then removes both of its old entries.
  platform.storage.set(key, JSON.stringify([firstEntry, { certNumId: 1 }, firstEntry]))
  upsertSpecialArchiveStorageEntry(key, { certNumId: '1', year: 2 })
  upsertSpecialArchiveStorageEntry(key, { certNumId: 'A', year: 3 })
  expect(readStoredEntries()).toEqual([
    { certNumId: 'A', year: 3 },
    { certNumId: '1', year: 2 },
  ])

  expect(touchSpecialArchiveEntryToTop(key, '1')).toBe(true)
  expect(touchSpecialArchiveEntryToTop(key, 'B')).toBe(false)
  expect(readStoredEntries()[0].certNumId).toBe('1')
})

it('recognises a resident whose ID number ends in a lower-case x', () => {
  upsertSpecialArchiveStorageEntry(key, { certNumId: '11010519491231002X', year: 1 })
  upsertSpecialArchiveStorageEntry(key, { certNumId: '11010519491231002x', year: 2 })
  expect(readStoredEntries()).toEqual([{ certNumId: '11010519491231002x', year: 2 }])
})

it('shows and deletes duplicate entries of a resident as one', () => {
  const [newerEntry, olderEntry, otherEntry] = [
    { certNumId: '1X', year: 2 },
    { certNumId: '1x', year: 1 },
    { certNumId: '2' },
  ]
  // The duplicates differ in case and aren't adjacent, so comparing neighbours or exact text would
  // miss them.
  platform.storage.set(key, JSON.stringify([newerEntry, otherEntry, olderEntry]))
  expect(readSpecialArchives(key)).toEqual([newerEntry, otherEntry])
  deleteSpecialArchive(key, '1x')
  expect(readStoredEntries()).toEqual([otherEntry])
})

it('keeps all entries without an ID number', () => {
  upsertSpecialArchiveStorageEntry(key, { certNumId: '', name: 'a' })
  upsertSpecialArchiveStorageEntry(key, { certNumId: '', name: 'b' })
  expect(readStoredEntries()).toHaveLength(2)
  // An empty ID number matches nothing, not even another empty one.
  expect(touchSpecialArchiveEntryToTop(key, '')).toBe(false)
})

it.each([
  ['{"certNumId":"A"}', '专档名单 gxyMindList 内容不是数组，已拒绝写入（防整表覆盖丢失）'],
  ['[{"certNumId":"A"', '专档名单 gxyMindList 不是合法 JSON，已拒绝写入（防整表覆盖丢失）'],
])('refuses to overwrite a damaged list: %s', (damaged, message) => {
  platform.storage.set(key, damaged)
  expect(() => upsertSpecialArchiveStorageEntry(key, { certNumId: 'B' })).toThrow(message)
  // Reading the old list throws before anything is set, so the damaged text survives for a
  // recovery.
  expect(platform.storage.get(key)).toBe(damaged)
})
