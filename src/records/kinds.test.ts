import { expect, it } from 'vitest'
import { type RecordKind, recordKinds } from './kinds'

const kinds: readonly RecordKind[] = Object.values(recordKinds)

/** Of two with the same one, the application would never find the second. */
it.each<[what: string, of: (kind: RecordKind) => unknown[]]>([
  ['address', ({ page, showPage, list, showList }) => [showPage && page, showList && list]],
  [
    'place in a menu',
    ({ menus }) => Object.entries(menus ?? {}).map(([menu, { type }]) => `${menu} ${type}`),
  ],
  ['way', ({ way }) => [way?.key]],
  ['place in a table', ({ table, type }) => [type && `${table} ${type}`]],
  ['choice in "一键上传"', ({ amongAll }) => [amongAll?.value]],
  ['turn in "一键上传"', ({ amongAll }) => [amongAll?.turn]],
])('gives no two kinds the same %s', (_, of) => {
  const given = kinds.flatMap(of).filter(Boolean)
  expect(given).toEqual([...new Set(given)])
})

it('has a list to be seen for whatever stands in a menu or is uploaded', () => {
  const unseen = kinds.filter(({ list, showList, menus, upload }) => {
    const isShown = showList !== undefined || kinds.some((other) => other.list === list && other.showList)
    return (menus || upload) && !isShown
  })
  expect(unseen.map(({ name }) => name)).toEqual([])
})
