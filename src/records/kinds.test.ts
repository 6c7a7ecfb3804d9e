/*
 * Checks the table of record kinds for entries that would collide or can't be reached. One
 * parametrized test collects values from each kind, either by reading its properties or by running
 * its upload or list loader, and expects no value twice. Two further tests compare the kinds with
 * the visit kinds that the modules export, and look for kinds in a menu or with an upload that
 * have no list to show.
 */
import { expect, it } from 'vitest'
import type { VNode } from 'vue'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import type { UploadKind } from '@/upload/types'
import type { VisitKind } from '@/visits/kind'
import { getKindNamesWith, type RecordKind, recordKinds } from './kinds'

const kinds: readonly RecordKind[] = Object.values(recordKinds)

/** Urine tests and ECG records have the same URL, but are sent in different lists. */
async function getUploadAddresses({ upload }: RecordKind) {
  const { requests } = installTestPlatform()
  // Both settings get the same value, so that two URLs can't differ merely by the server that a
  // kind uses.
  for (const server of ['sysWebUrl', 'pcWebUrl']) platform.storage.set(server, 'http://server')
  const kind = (await upload?.()) as UploadKind | undefined
  // An empty record is enough, because only the URL and the list names are compared. Without an
  // `upload`, nothing is sent here.
  await kind?.send({})
  return requests.map(({ url, body }) => {
    const { pushDatas = {} } = body as { pushDatas?: object }
    // A body with the list `a` in `pushDatas`, sent to `/x`, gives `/x a`. Without `pushDatas`,
    // the URL stands alone.
    return [url, ...Object.keys(pushDatas)].join(' ')
  })
}

async function getFilterKeys({ showList }: RecordKind) {
  const list = (await showList?.()) as { default: object | (() => VNode) } | undefined
  const page = list?.default
  // Lists with a page of their own don't save filters.
  return typeof page === 'function' ? [page().props?.config.filterStorageKey] : []
}

/** If two kinds had the same value, the application would mix them up, or never find the second one. */
it.each<[what: string, of: (kind: RecordKind) => unknown[] | Promise<unknown[]>]>([
  ['pages', ({ page, showPage, list, showList }) => [showPage && page, showList && list]],
  ['menu entries', ({ menus }) => Object.entries(menus ?? {}).map(([menu, { type }]) => `${menu} ${type}`)],
  ['route key', ({ way }) => [way?.key]],
  ['table and type', ({ table, type }) => [type && `${table} ${type}`]],
  ['list in storage', ({ storedAs, examsIn }) => [storedAs, examsIn]],
  ['upload URL', getUploadAddresses],
  ['saved filters', getFilterKeys],
  ['option in "一键上传"', ({ amongAll }) => [amongAll?.value]],
  ['place in the order of "一键上传"', ({ amongAll }) => [amongAll?.turn]],
])('gives each kind its own %s', async (_, of) => {
  const values: unknown[] = []
  for (const kind of kinds) values.push(...(await of(kind)))
  // Kinds without the property yield undefined, which would otherwise count as a duplicate.
  const usedValues = values.filter(Boolean)
  expect(usedValues).toEqual([...new Set(usedValues)])
})

it('has exactly one kind of scheduled visits for each special archive', () => {
  const modules = import.meta.glob<Record<string, VisitKind>>('@/modules/*/kind.ts', { eager: true })
  const visits = Object.values(modules).flatMap((module) => Object.values(module))
  const archiveNames = visits.flatMap(({ archive, unscheduled }) =>
    archive && !unscheduled ? archive.name : [],
  )
  // Sorted, because one side follows the modules and the other the menus. Duplicates stay in, so a
  // second scheduled kind for the same archive fails, too.
  expect(archiveNames.sort()).toEqual(getKindNamesWith('storedAs').sort())
})

it('has a list for each kind that is in a menu or can be uploaded', () => {
  const kindsWithoutList = kinds.filter(({ list, showList, menus, upload }) => {
    // Kinds can share a list, so it is enough if one kind with the same `list` can show it.
    const isShown = showList !== undefined || kinds.some((other) => other.list === list && other.showList)
    return (menus || upload) && !isShown
  })
  expect(kindsWithoutList.map(({ name }) => name)).toEqual([])
})
