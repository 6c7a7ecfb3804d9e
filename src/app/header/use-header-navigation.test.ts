/*
 * Runs the header's real navigation against the test platform: each test clicks through `gotoPage`
 * or `gotoBack` and then looks at the page stack, the toasts, the questions and the click log. The
 * searches for records are replaced by a table of resolvers that a test can overwrite. Fake timers
 * drive the click lock, the search limit and slow saves, so a test must advance the clock before
 * it awaits a navigation that depends on one of them. Before each test, a list and a visit record
 * of resident A above it are open.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import type { DetailResolver, DetailResult } from '@/navigation/detail-resolver'
import { getOpenRecord, setShownResident } from '@/navigation/open-record'
import { HOME_PAGE, registerPages, SETTINGS_PAGE } from '@/navigation/registry'
import { navigationState } from '@/navigation/shared-state'
import { $goLevel2 } from '@/navigation/shortcuts'
import { guardUnsavedChanges, installNavigationGuards } from '@/navigation/unsaved-changes'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { recordKinds } from '@/records/kinds'
import { useAppStore } from '@/store/app'
import { type MenuEntry, MODULE_IDS } from '@/store/menu'
import { useHeaderNavigation } from './use-header-navigation'

/**
 * Vitest moves `vi.mock` above the imports, so the table that its factory uses has to be hoisted
 * as well.
 */
const resolvers = vi.hoisted(() => ({}) as Record<string, DetailResolver>)
// The table is read at the moment of the search, so a test can exchange a resolver after the
// header has been set up.
vi.mock('../detail-routes', () => ({
  DETAIL_ROUTES: { get: (routeKey: string) => resolvers[routeKey] },
}))

/**
 * `routeKey` equals the name, which makes the name the key into `resolvers`. `url1` is the record
 * page that the switch compares with the open one.
 */
const createMenuEntry = (name: string, type: string): MenuEntry => ({
  name,
  type,
  url: `/list/${name}`,
  url1: `/record/${name}`,
  routeKey: name,
})
const archiveEntry = createMenuEntry('archive', '1')
const visitEntry = createMenuEntry('visit', '2')
const contractEntry = createMenuEntry('contract', '3')

let feedback: TestFeedback
let headerNavigation: ReturnType<typeof useHeaderNavigation>

/**
 * Routes have no leading slash, unlike the paths with which the pages are opened: `/record/visit`
 * becomes `record/visit`.
 */
const getTopRoute = () => platform.navigation.pages().at(-1)?.route
/** Returns the latest outcomes in the click log. */
const getOutcomes = (count: number) => {
  const { __navDiag } = globalThis as unknown as { __navDiag(): { stage: string; outcome?: string }[] }
  // Entries of the stage `click` only mark the start and are left out. Any other entry counts with
  // its outcome, or with its stage if it has none.
  return __navDiag()
    .flatMap(({ stage, outcome }) => (stage === 'click' ? [] : (outcome ?? stage)))
    .slice(-count)
}

beforeEach(async () => {
  // Comes before any click, so that the timers of the header are fake ones.
  vi.useFakeTimers()
  feedback = installTestPlatform().feedback
  setActivePinia(createPinia())
  useAppStore().setActiveMenuList([archiveEntry, visitEntry, contractEntry])
  installNavigationGuards()
  // These tests need the routes but not the components, so loading one is an error.
  const load = () => Promise.reject(new Error('not opened here'))
  // `savesOnSwitch` lets the switch offer saving for the visit record.
  registerPages([
    { path: '/record/visit', title: '', savesOnSwitch: true, load },
    { path: SETTINGS_PAGE, title: '', keepsMenu: true, load },
  ])
  // The table outlives a single test, so the resolvers that the previous test replaced are set
  // back here. By default each search finds the entry's own record at once.
  for (const { name, url1 = '' } of [archiveEntry, visitEntry, contractEntry])
    resolvers[name] = async () => ({ url: url1 })

  await platform.navigation.open('/list/visit')
  await $goLevel2('/record/visit', 'A')
  // The header registers a clean-up with `onScopeDispose`, which needs an active scope outside a
  // component.
  const scope = effectScope()
  headerNavigation = scope.run(useHeaderNavigation)!
  // Vitest runs the returned function after each test. The scope stops first, while `clearTimeout`
  // still belongs to the fake timers that created the unlock timer.
  return () => {
    scope.stop()
    vi.useRealTimers()
  }
})

/**
 * Plays the part of a record page: it registers a guard for the topmost page and answers the
 * request to save. Saving and discarding both end in `dropChanges`, after which the page no longer
 * counts as changed.
 */
function guardOpenRecord(isChanged: boolean, save = async () => true) {
  const page = platform.navigation.pages().at(-1)!
  let isDropped = false
  const dropChanges = () => {
    isDropped = true
  }
  guardUnsavedChanges(page, { hasUnsavedChanges: () => isChanged && !isDropped, save, dropChanges })
  // The answer carries the page's key, because the switch ignores results of other pages. A failed
  // save leaves the changes in place.
  platform.events.on('app:saveCurrentForm', async () => {
    const result = { page: page.key, saved: await save() }
    if (result.saved) dropChanges()
    platform.events.emit('app:savedCurrentForm', result)
  })
  return page
}

it('ignores an immediate second click in the menu, but follows a later one', async () => {
  // Without a guard the switch would ask about unsaved changes, even though nothing was edited.
  guardOpenRecord(false)
  resolvers.archive = () =>
    new Promise((resolve) => {
      // The third argument is handed to `resolve`. Two seconds stay below the search limit of
      // three, so this search ends with a result.
      setTimeout(resolve, 2_000, { url: '/record/archive' })
    })
  const slowNavigation = headerNavigation.gotoPage(archiveEntry)
  await headerNavigation.gotoPage(contractEntry)
  expect(getOutcomes(1)).toEqual(['debounced'])

  // 900 ms are past the menu lock of 800 ms, so the next click is accepted while the first search
  // still runs. That search ends at 2,000 ms, finds a newer click and opens nothing.
  await vi.advanceTimersByTimeAsync(900)
  await headerNavigation.gotoPage(contractEntry)
  await vi.advanceTimersByTimeAsync(2_000)
  await slowNavigation
  expect(getTopRoute()).toBe('record/contract')
  expect(getOutcomes(2)).toEqual(['navigated', 'overtaken'])
})

it('opens nothing if the doctor has gone back during the search', async () => {
  guardOpenRecord(false)
  resolvers.archive = async () => {
    // Going back changes the topmost page between the start and the end of the search, which is
    // what the switch compares.
    await platform.navigation.back()
    return { url: '/record/archive' }
  }
  await headerNavigation.gotoPage(archiveEntry)
  expect([getTopRoute(), headerNavigation.pendingEntry.value, getOutcomes(1)]).toEqual([
    'list/visit',
    undefined,
    ['overtaken'],
  ])
})

// Each row names the case, the clicked entry, its resolver, the expected toasts and the logged
// outcome. In the first row the switch stops before it searches, so the empty address is not used.
it.each<[string, MenuEntry, () => Promise<DetailResult>, string[], string]>([
  [
    'it is already the selected one',
    visitEntry,
    async () => ({ url: '' }),
    ['已在当前编辑页'],
    'already-here',
  ],
  ['there is no other record', archiveEntry, async () => ({ error: '暂无数据' }), ['暂无数据'], 'no-url'],
  [
    'the database is busy',
    archiveEntry,
    () => new Promise(() => {}),
    ['数据库繁忙，请稍后重试'],
    'precheck-timeout',
  ],
  ['the search fails', archiveEntry, () => Promise.reject(new Error('damaged')), ['跳转出错了'], 'error'],
])('keeps the open record and says why if %s', async (_case, target, resolver, toasts, outcome) => {
  resolvers[target.name] = resolver
  const navigation = headerNavigation.gotoPage(target)
  // Exactly the search limit: the resolver that never answers is given up here, while the other
  // rows need no waiting.
  await vi.advanceTimersByTimeAsync(3_000)
  await navigation
  expect(feedback.toasts).toEqual(toasts)
  expect([getTopRoute(), getOutcomes(1)]).toEqual(['record/visit', [outcome]])
})

const saveAfter = (ms: number, saved: boolean) => () =>
  new Promise<boolean>((resolve) => {
    setTimeout(resolve, ms, saved)
  })

// Each row holds the answer, how the page saves, and the page that is on top afterwards. The save
// of a minute shows that the search limit doesn't cover saving.
it.each([
  ['cancel', saveAfter(0, true), 'record/visit'],
  ['discard', saveAfter(0, true), 'record/archive'],
  // Saving takes a minute, because the doctor reads a question.
  ['save', saveAfter(60_000, true), 'record/archive'],
  ['save', saveAfter(0, false), 'record/visit'],
])(
  'asks only once about unsaved changes, and follows the answer "%s"',
  async (answer, save, expectedRoute) => {
    guardOpenRecord(true, save)
    // Queued before the click, because the question comes up during the navigation.
    feedback.answers.push(answer)
    const navigation = headerNavigation.gotoPage(archiveEntry)
    await vi.advanceTimersByTimeAsync(60_000)
    await navigation
    expect(feedback.questions).toMatchObject([{ title: '切换到「archive」' }])
    expect([getTopRoute(), feedback.toasts]).toEqual([expectedRoute, []])
    // Must be empty after a failed save too, not just after a switch.
    expect(navigationState.pendingSwitchAfterSave).toBeUndefined()
  },
)

it('searches for the records of the resident who is now selected in the form', async () => {
  const page = guardOpenRecord(false)
  const searchedIdNumbers: string[] = []
  resolvers.archive = async ({ certNum }) => {
    searchedIdNumbers.push(certNum)
    return { url: '/record/archive' }
  }
  // The page was opened for A. The search and the new page must both use B, so the number is read
  // at the time of the click.
  setShownResident(page, { certNumId: 'B' })
  await headerNavigation.gotoPage(archiveEntry)
  expect([searchedIdNumbers, getOpenRecord()?.certNum]).toEqual([['B'], 'B'])
})

it.each([
  ['the record below the settings', SETTINGS_PAGE, visitEntry],
  ['a record below another one of the resident', '/record/archive', visitEntry],
])('returns to %s instead of opening it again', async (_case, pageAbove, target) => {
  // The lower record has unsaved changes, yet no question may appear, because returning to it
  // doesn't close it.
  const { key } = guardOpenRecord(true)
  if (pageAbove === SETTINGS_PAGE) await platform.navigation.open(pageAbove)
  else await $goLevel2(pageAbove, 'A')
  guardOpenRecord(false)
  await headerNavigation.gotoPage(target)
  // The same key proves that the page is the old instance and not a second copy.
  expect(platform.navigation.pages().map((page) => page.key)).toEqual([expect.any(Number), key])
  expect(feedback.questions).toEqual([])
})

it('asks about a record’s unsaved changes when the doctor goes home from the settings', async () => {
  guardOpenRecord(true)
  await platform.navigation.open(SETTINGS_PAGE)
  // Going home would close the record below the settings too, so its guard counts although it
  // isn't on top.
  await headerNavigation.gotoPage('home')
  expect([getTopRoute(), feedback.questions.length, getOutcomes(1)]).toEqual([
    'record/visit',
    1,
    ['confirm-popup'],
  ])
})

it('goes back from several open records to the refreshed list, and from there to the home page', async () => {
  const refresh = vi.fn()
  platform.events.on('refresh', refresh)
  await platform.navigation.relaunch(recordKinds.household.list)
  await $goLevel2(recordKinds.household.page, 'A')
  await $goLevel2(recordKinds.general.page, 'A')
  await headerNavigation.gotoBack()
  expect(platform.navigation.pages()).toMatchObject([{ route: recordKinds.household.list.slice(1) }])
  expect(refresh.mock.calls).toEqual([[{ refresh: true }]])

  // Back and menu clicks share one lock. Without this wait, the click on home would be ignored.
  await vi.advanceTimersByTimeAsync(400)
  await headerNavigation.gotoPage('home')
  expect(platform.navigation.pages()).toMatchObject([{ route: HOME_PAGE.slice(1) }])
  expect(useAppStore()).toMatchObject({ moudleMenu: [], pageActive: '0' })
})

it('goes back to the list of a record that was opened from the home page, and shows the list’s menu', async () => {
  const { list, page } = recordKinds.diabetes
  const pageList = [{ name: '糖尿病', type: '5', url: list }]
  navigationState.navMenuList = [{ id: MODULE_IDS.followUps, name: '随访', index: 0, pageList }]
  // With a menu present, `gotoBack` would leave it as it is. Only an empty one is filled from the
  // record's module.
  useAppStore().clearActiveMenuList()
  await platform.navigation.relaunch(HOME_PAGE)
  await $goLevel2(page, 'A')
  await headerNavigation.gotoBack()
  expect(`/${getTopRoute()}`).toBe(list)
  expect(useAppStore()).toMatchObject({ moudleMenu: pageList, pageActive: '5' })
})

it('logs clicks that had no effect, and keeps the latest 24 entries', async () => {
  // The navigation never ends, so the clicks can't be awaited and each one expires with its lock.
  platform.navigation.relaunch = () => new Promise(() => {})
  for (let click = 0; click < 20; click++) {
    void headerNavigation.gotoPage('home')
    await vi.advanceTimersByTimeAsync(800)
  }
  // Twenty clicks write 40 entries, a `click` and a `no-result` each. The latest 24 are twelve
  // such pairs, and `getOutcomes` leaves out the `click` half.
  expect(getOutcomes(24)).toEqual(Array(12).fill('no-result'))
})
