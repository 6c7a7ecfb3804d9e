/*
 * Checks how the stack of open pages changes when pages are opened, replaced or left, with and
 * without the stack rules. Each test starts on an empty stack and installs the rules it needs
 * itself, because they wrap the platform that was installed just before it. Stacks are compared as
 * the last parts of their routes, from bottom to top.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { goBack, toLevel1 } from './router'
import { initInterceptor, installNavigateToHardCap, installRelaunchBack } from './stack-rules'

/**
 * Has a leading slash because `toLevel1` gets it as an address. `openPages` adds its own slash, so
 * the table cuts this one off.
 */
const LIST_PAGE = '/pages/demo/followList/recordList'
const FAMILY_LIST_PAGE = 'pages/demo/fang/familyList'
const FAMILY_PAGE = 'pages/demo/fang/familyInfo'

vi.spyOn(console, 'warn').mockImplementation(() => {})
beforeEach(() => void installTestPlatform())

async function openPages(...routes: string[]) {
  for (const route of routes) await platform.navigation.open(`/${route}`)
}
const getOpenPageNames = () =>
  platform.navigation
    .pages()
    .map(({ route }) => route.split('/').at(-1))
    .join(' ')

it.each([
  [
    'goes back to it if it is still open',
    ['home', LIST_PAGE.slice(1), 'info'],
    'navigateTo',
    'home recordList',
  ],
  ['puts it on top of other pages', ['home', 'info', 'family'], 'navigateTo', 'home info family recordList'],
  ['does nothing if it is already on top', ['home', LIST_PAGE.slice(1)], 'navigateTo', 'home recordList'],
  ['closes all pages if five are open', ['a', 'b', 'c', 'd', 'e'], 'navigateTo', 'recordList'],
  ['replaces the top page on request', [LIST_PAGE.slice(1), 'info'], 'redirectTo', 'recordList recordList'],
] as const)('opening a list page %s', async (_what, open, mode, expected) => {
  await openPages(...open)
  // The query plays no part in finding the open list: with home, recordList and info open, the
  // list has index 1, so the router goes back 3 - 1 - 1 = 1 page.
  await toLevel1(`${LIST_PAGE}?type=nav`, mode)
  expect(getOpenPageNames()).toBe(expected)
})

it('replaces the top page instead of opening a tenth one', async () => {
  expect([installNavigateToHardCap(), installNavigateToHardCap()]).toEqual([true, false])
  await openPages(...'abcdefghi')
  // Nine pages are open and "j" isn't the top one, so it takes the place of "i".
  await platform.navigation.open('/j', { item: 1 })
  expect(getOpenPageNames()).toBe('a b c d e f g h j')
  expect(platform.navigation.pages().at(-1)?.query).toEqual({ item: 1 })
  // A route that is already on top is exempt from the limit, so the stack grows to ten.
  await platform.navigation.open('/j')
  expect(getOpenPageNames()).toBe('a b c d e f g h j j')
})

// The list is reopened alone only when going back exactly one page, from the family page to the
// list directly below it, without `keepsList`. Each of the other rows breaks one of these
// conditions.
it.each([
  [['home', FAMILY_LIST_PAGE, FAMILY_PAGE], 1, 'familyList'],
  [['home', FAMILY_LIST_PAGE, FAMILY_PAGE], 2, 'home'],
  [['home', FAMILY_LIST_PAGE, `${FAMILY_PAGE}?keepsList=1`], 1, 'home familyList'],
  [['home', 'info', FAMILY_PAGE], 1, 'home info'],
])('goes back from %j by %i, which leaves %s open', async (open, delta, expected) => {
  installRelaunchBack()
  await openPages(...open)
  await platform.navigation.back(delta)
  expect(getOpenPageNames()).toBe(expected)
})

it('shows the error page for an unknown address, and passes other errors on to the caller', async () => {
  const { open } = platform.navigation
  platform.navigation.open = async (address, params) => {
    if (address === '/gone') throw new Error('page "/gone" is not found')
    if (address === '/broken') throw new Error('no network')
    await open(address, params)
  }
  // Has to follow the replacement of `open` above, so that the rule wraps it and catches its
  // errors.
  initInterceptor()
  await platform.navigation.open('/gone')
  expect(platform.navigation.pages()).toMatchObject([
    { route: 'pages/error/404', query: { errMsg: 'page "/gone" is not found' } },
  ])
  await expect(platform.navigation.open('/broken')).rejects.toThrow('no network')
})

it('reloads the lists after going back, if requested', async () => {
  const onRefresh = vi.fn()
  platform.events.on('refresh', onRefresh)
  await openPages('home', 'info')
  await goBack()
  expect(onRefresh).not.toHaveBeenCalled()
  // Only "home" is left by now, but the event is still sent, because `goBack` doesn't make it
  // depend on an actual move.
  await goBack({ needRefresh: true })
  expect(onRefresh).toHaveBeenCalledWith({ refresh: true })
})
