/*
 * Gives `choosePageButtons` two sets of list buttons with different grants from the server, and
 * compares the names of the resulting buttons, including their order.
 */
import { expect, it } from 'vitest'
import { choosePageButtons } from './page-buttons'

const doNothing = () => {}
/**
 * `getProfile` is missing from the expected default names because of `onlyGranted`.
 */
const toolbarButtons = {
  batchUpload: doNothing,
  copdActiveVisit: doNothing,
  getProfile: { onlyGranted: true, run: doNothing },
} as const
const rowButtons = {
  handleCreate: doNothing,
  handleEdit: doNothing,
  handleFollowup: { label: '随访', run: doNothing },
}
/**
 * The exclamation mark shows where a name comes from: a granted `handleEdit` appears as
 * "handleEdit!", whereas the default label would be "编辑".
 */
const grantButtons = (...paths: string[]) => paths.map((path) => ({ path, name: `${path}!` }))

it.each([
  ['the default buttons if the server grants none', toolbarButtons, [], ['批量上传', '新建主动随访']],
  ['the label that the list gives a button', rowButtons, [], ['新建', '编辑', '随访']],
  ['no default buttons if the server grants another one', toolbarButtons, grantButtons('handleEdit'), []],
  [
    'granted buttons, with or without parameters',
    rowButtons,
    grantButtons('handleEdit?x=1', 'handleCreate'),
    ['handleEdit?x=1!', 'handleCreate!'],
  ],
  [
    'a button that is hidden by default, if the server grants it',
    toolbarButtons,
    grantButtons('getProfile'),
    ['getProfile!'],
  ],
  ['nothing for a granted button that the list doesn’t have', rowButtons, grantButtons('somethingNew'), []],
])('shows %s', (_, listButtons, grantedButtons, names) => {
  expect(choosePageButtons(listButtons, grantedButtons).map(({ name }) => name)).toEqual(names)
})
