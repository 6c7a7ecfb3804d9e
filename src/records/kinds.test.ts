import { expect, it } from 'vitest'
import type { VNode } from 'vue'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import type { UploadKind } from '@/upload/types'
import type { VisitKind } from '@/visits/kind'
import { kindsWith, type RecordKind, recordKinds } from './kinds'

const kinds: readonly RecordKind[] = Object.values(recordKinds)

/** Urine tests and ECG records share an address, where each has a list of its own. */
async function uploadAddress({ upload }: RecordKind) {
  const { requests } = installTestPlatform()
  for (const server of ['sysWebUrl', 'pcWebUrl']) platform.storage.set(server, 'http://server')
  const kind = (await upload?.()) as UploadKind | undefined
  await kind?.send({})
  return requests.map(({ url, body }) => {
    const { pushDatas = {} } = body as { pushDatas?: object }
    return [url, ...Object.keys(pushDatas)].join(' ')
  })
}

async function savedFilters({ showList }: RecordKind) {
  const list = (await showList?.()) as { default: object | (() => VNode) } | undefined
  const page = list?.default
  // Lists with a page of their own save no filters.
  return typeof page === 'function' ? [page().props?.config.filterStorageKey] : []
}

/** Of two with the same one, the application would never find the second, or mix them up. */
it.each<[what: string, of: (kind: RecordKind) => unknown[] | Promise<unknown[]>]>([
  ['address', ({ page, showPage, list, showList }) => [showPage && page, showList && list]],
  [
    'place in a menu',
    ({ menus }) => Object.entries(menus ?? {}).map(([menu, { type }]) => `${menu} ${type}`),
  ],
  ['way', ({ way }) => [way?.key]],
  ['place in a table', ({ table, type }) => [type && `${table} ${type}`]],
  ['list in storage', ({ storedAs, examsIn }) => [storedAs, examsIn]],
  ['upload address', uploadAddress],
  ['saved filters', savedFilters],
  ['choice in "一键上传"', ({ amongAll }) => [amongAll?.value]],
  ['turn in "一键上传"', ({ amongAll }) => [amongAll?.turn]],
])('gives no two kinds the same %s', async (_, of) => {
  const values: unknown[] = []
  for (const kind of kinds) values.push(...(await of(kind)))
  const given = values.filter(Boolean)
  expect(given).toEqual([...new Set(given)])
})

it('opens each special archive from the regular visits of one kind', () => {
  const modules = import.meta.glob<Record<string, VisitKind>>('@/modules/*/kind.ts', { eager: true })
  const visits = Object.values(modules).flatMap((module) => Object.values(module))
  const opened = visits.flatMap(({ archive, unscheduled }) => (archive && !unscheduled ? archive.name : []))
  expect(opened.sort()).toEqual(kindsWith('storedAs').sort())
})

it('has a list to be seen for whatever stands in a menu or is uploaded', () => {
  const unseen = kinds.filter(({ list, showList, menus, upload }) => {
    const isShown = showList !== undefined || kinds.some((other) => other.list === list && other.showList)
    return (menus || upload) && !isShown
  })
  expect(unseen.map(({ name }) => name)).toEqual([])
})
