import { expect, it } from 'vitest'
import { choosePageButtons } from './page-buttons'

const act = () => {}
const toolbar = {
  batchUpload: act,
  copdActiveVisit: act,
  getProfile: { onlyGranted: true, run: act },
} as const
const row = { handleCreate: act, handleEdit: act, handleFollowup: { label: '随访', run: act } }
const granted = (...paths: string[]) => paths.map((path) => ({ path, name: `${path}!` }))

it.each([
  ['the usual ones when the server grants none', toolbar, [], ['批量上传', '新建主动随访']],
  ['its own ones under their own names', row, [], ['新建', '编辑', '随访']],
  ['no usual ones beside granted ones', toolbar, granted('handleEdit'), []],
  [
    'granted ones with parameters',
    row,
    granted('handleEdit?x=1', 'handleCreate'),
    ['handleEdit?x=1!', 'handleCreate!'],
  ],
  ['what needs a grant when it is granted', toolbar, granted('getProfile'), ['getProfile!']],
  ['nothing that the list has no answer for', row, granted('somethingNew'), []],
])('offers %s', (_, offered, grants, names) => {
  expect(choosePageButtons(offered, grants).map(({ name }) => name)).toEqual(names)
})
