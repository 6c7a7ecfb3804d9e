import { beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { goBack, toLevel1 } from './router'
import { initInterceptor, installNavigateToHardCap, installRelaunchBack } from './stack-rules'

const LIST = '/pages/demo/followList/recordList'
const FAMILY_LIST = 'pages/demo/fang/familyList'
const FAMILY = 'pages/demo/fang/familyInfo'

vi.spyOn(console, 'warn').mockImplementation(() => {})
beforeEach(() => void installTestPlatform())

async function stackUp(...routes: string[]) {
  for (const route of routes) await platform.navigation.open(`/${route}`)
}
const routes = () =>
  platform.navigation
    .pages()
    .map(({ route }) => route.split('/').at(-1))
    .join(' ')

it.each([
  ['goes back to the open list', ['home', LIST.slice(1), 'info'], 'navigateTo', 'home recordList'],
  ['opens it on top', ['home', 'info', 'family'], 'navigateTo', 'home info family recordList'],
  ['stays on the page on top', ['home', LIST.slice(1)], 'navigateTo', 'home recordList'],
  ['clears a high stack', ['a', 'b', 'c', 'd', 'e'], 'navigateTo', 'recordList'],
  ['replaces when told to', [LIST.slice(1), 'info'], 'redirectTo', 'recordList recordList'],
] as const)('a list page %s', async (_what, open, mode, expected) => {
  await stackUp(...open)
  await toLevel1(`${LIST}?type=nav`, mode)
  expect(routes()).toBe(expected)
})

it('replaces the top page instead of opening a tenth one', async () => {
  expect([installNavigateToHardCap(), installNavigateToHardCap()]).toEqual([true, false])
  await stackUp(...'abcdefghi')
  await platform.navigation.open('/j', { item: 1 })
  expect(routes()).toBe('a b c d e f g h j')
  expect(platform.navigation.pages().at(-1)?.query).toEqual({ item: 1 })
  await platform.navigation.open('/j')
  expect(routes()).toBe('a b c d e f g h j j')
})

it.each([
  [['home', FAMILY_LIST, FAMILY], 1, 'familyList'],
  [['home', FAMILY_LIST, FAMILY], 2, 'home'],
  [['home', FAMILY_LIST, `${FAMILY}?keepsList=1`], 1, 'home familyList'],
  [['home', 'info', FAMILY], 1, 'home info'],
])('going back from %j by %i leaves %s', async (open, delta, expected) => {
  installRelaunchBack()
  await stackUp(...open)
  await platform.navigation.back(delta)
  expect(routes()).toBe(expected)
})

it('shows the missing-page page for an address that no page has, and leaves other failures to the caller', async () => {
  const { open } = platform.navigation
  platform.navigation.open = async (address, params) => {
    if (address === '/gone') throw new Error('page "/gone" is not found')
    if (address === '/broken') throw new Error('no network')
    await open(address, params)
  }
  initInterceptor()
  await platform.navigation.open('/gone')
  expect(platform.navigation.pages()).toMatchObject([
    { route: 'pages/error/404', query: { errMsg: 'page "/gone" is not found' } },
  ])
  await expect(platform.navigation.open('/broken')).rejects.toThrow('no network')
})

it('has the lists load again after going back', async () => {
  const refresh = vi.fn()
  platform.events.on('refresh', refresh)
  await stackUp('home', 'info')
  await goBack()
  expect(refresh).not.toHaveBeenCalled()
  await goBack({ needRefresh: true })
  expect(refresh).toHaveBeenCalledWith({ refresh: true })
})
