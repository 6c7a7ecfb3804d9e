import { expect, it } from 'vitest'
import { choosePageButtons, DEFAULT_PAGE_BUTTONS, type PageButton } from './page-buttons'

const usual = DEFAULT_PAGE_BUTTONS['follow-05-03']!
const button = (path: string): PageButton => ({ path, name: path })

it.each([
  ['the usual ones when the server grants none', [], 'toolbar', ['batchUpload', 'copdActiveVisit']],
  ['no usual ones beside granted ones', [button('handleDel')], 'toolbar', []],
  ['granted ones with parameters', [button('handleEdit?x=1')], 'table', ['handleEdit?x=1']],
  ['unknown ones in the rows', [button('somethingNew')], 'table', ['somethingNew']],
] as const)('offers %s', (_, granted, location, paths) => {
  expect(choosePageButtons(granted, usual, location).map(({ path }) => path)).toEqual(paths)
})
