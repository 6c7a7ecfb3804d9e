import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { getOpenRecord, setShownResident } from '@/navigation/open-record'
import { HOME_PAGE, registerPages, SETTINGS_PAGE } from '@/navigation/registry'
import { navigationState } from '@/navigation/shared-state'
import { $goLevel2 } from '@/navigation/shortcuts'
import { guardUnsavedChanges, installNavigationGuards } from '@/navigation/unsaved-changes'
import type { DetailResolver, DetailResult } from '@/navigation/way-to-record'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { recordKinds } from '@/records/kinds'
import { useAppStore } from '@/store/app'
import { type MenuEntry, MODULE_IDS } from '@/store/menu'
import { useHeaderNavigation } from './use-header-navigation'

const answers = vi.hoisted(() => ({}) as Record<string, DetailResolver>)
vi.mock('../detail-routes', () => ({
  DETAIL_ROUTES: { get: (routeKey: string) => answers[routeKey] },
}))

const entry = (name: string, type: string): MenuEntry => ({
  name,
  type,
  url: `/list/${name}`,
  url1: `/record/${name}`,
  routeKey: name,
})
const archive = entry('archive', '1')
const visit = entry('visit', '2')
const contract = entry('contract', '3')

let feedback: TestFeedback
let header: ReturnType<typeof useHeaderNavigation>

const route = () => platform.navigation.pages().at(-1)?.route
/** What the click log says of the latest clicks. */
const outcomes = (count: number) => {
  const { __navDiag } = globalThis as unknown as { __navDiag(): { stage: string; outcome?: string }[] }
  return __navDiag()
    .flatMap(({ stage, outcome }) => (stage === 'click' ? [] : (outcome ?? stage)))
    .slice(-count)
}

beforeEach(async () => {
  vi.useFakeTimers()
  feedback = installTestPlatform().feedback
  setActivePinia(createPinia())
  useAppStore().setActiveMenuList([archive, visit, contract])
  installNavigationGuards()
  const load = () => Promise.reject(new Error('not opened here'))
  registerPages([
    { path: '/record/visit', title: '', savesOnSwitch: true, load },
    { path: SETTINGS_PAGE, title: '', keepsMenu: true, load },
  ])
  for (const { name, url1 = '' } of [archive, visit, contract]) answers[name] = async () => ({ url: url1 })

  await platform.navigation.open('/list/visit')
  await $goLevel2('/record/visit', 'A')
  const scope = effectScope()
  header = scope.run(useHeaderNavigation)!
  return () => {
    scope.stop()
    vi.useRealTimers()
  }
})

function guardOpenRecord(isChanged: boolean, save = async () => true) {
  const page = platform.navigation.pages().at(-1)!
  let isDropped = false
  const dropChanges = () => {
    isDropped = true
  }
  guardUnsavedChanges(page, { hasUnsavedChanges: () => isChanged && !isDropped, save, dropChanges })
  platform.events.on('app:saveCurrentForm', async () => {
    const answer = { page: page.key, saved: await save() }
    if (answer.saved) dropChanges()
    platform.events.emit('app:savedCurrentForm', answer)
  })
  return page
}

it('takes one tap at a time, and the record of the latest one', async () => {
  guardOpenRecord(false)
  answers.archive = () =>
    new Promise((resolve) => {
      setTimeout(resolve, 2_000, { url: '/record/archive' })
    })
  const slow = header.gotoPage(archive)
  await header.gotoPage(contract)
  expect(outcomes(1)).toEqual(['debounced'])

  await vi.advanceTimersByTimeAsync(900)
  await header.gotoPage(contract)
  await vi.advanceTimersByTimeAsync(2_000)
  await slow
  expect(route()).toBe('record/contract')
  expect(outcomes(2)).toEqual(['navigated', 'overtaken'])
})

it('leaves a doctor who went back meanwhile where he is', async () => {
  guardOpenRecord(false)
  answers.archive = async () => {
    await platform.navigation.back()
    return { url: '/record/archive' }
  }
  await header.gotoPage(archive)
  expect([route(), header.sought.value, outcomes(1)]).toEqual(['list/visit', undefined, ['overtaken']])
})

it.each<[string, MenuEntry, () => Promise<DetailResult>, string[], string]>([
  ['it is open already', visit, async () => ({ url: '' }), ['已在当前编辑页'], 'already-here'],
  ['there is none', archive, async () => ({ error: '暂无数据' }), ['暂无数据'], 'no-url'],
  [
    'the database is busy',
    archive,
    () => new Promise(() => {}),
    ['数据库繁忙，请稍后重试'],
    'precheck-timeout',
  ],
  ['the look-up fails', archive, () => Promise.reject(new Error('damaged')), ['跳转出错了'], 'error'],
])('stays with the open record and says why when %s', async (_case, target, resolver, toasts, outcome) => {
  answers[target.name] = resolver
  const followed = header.gotoPage(target)
  await vi.advanceTimersByTimeAsync(3_000)
  await followed
  expect(feedback.toasts).toEqual(toasts)
  expect([route(), outcomes(1)]).toEqual(['record/visit', [outcome]])
})

const after = (ms: number, saved: boolean) => () =>
  new Promise<boolean>((resolve) => {
    setTimeout(resolve, ms, saved)
  })

it.each([
  ['cancel', after(0, true), 'record/visit'],
  ['discard', after(0, true), 'record/archive'],
  // The doctor reads a question meanwhile.
  ['save', after(60_000, true), 'record/archive'],
  ['save', after(0, false), 'record/visit'],
])('with unsaved changes and the answer "%s" asks no second question', async (answer, save, end) => {
  guardOpenRecord(true, save)
  feedback.answers.push(answer)
  const followed = header.gotoPage(archive)
  await vi.advanceTimersByTimeAsync(60_000)
  await followed
  expect(feedback.questions).toMatchObject([{ title: '切换到「archive」' }])
  expect([route(), feedback.toasts]).toEqual([end, []])
  expect(navigationState.pendingSwitchAfterSave).toBeUndefined()
})

it('looks for the records of the person that the form names by now', async () => {
  const page = guardOpenRecord(false)
  const asked: string[] = []
  answers.archive = async ({ certNum }) => {
    asked.push(certNum)
    return { url: '/record/archive' }
  }
  setShownResident(page, { certNumId: 'B' })
  await header.gotoPage(archive)
  expect([asked, getOpenRecord()?.certNum]).toEqual([['B'], 'B'])
})

it.each([
  ['the record below the settings', SETTINGS_PAGE, visit],
  ['a record that another one of the resident covers', '/record/archive', visit],
])('returns to %s instead of opening it again', async (_case, above, target) => {
  const { key } = guardOpenRecord(true)
  if (above === SETTINGS_PAGE) await platform.navigation.open(above)
  else await $goLevel2(above, 'A')
  guardOpenRecord(false)
  await header.gotoPage(target)
  expect(platform.navigation.pages().map((page) => page.key)).toEqual([expect.any(Number), key])
  expect(feedback.questions).toEqual([])
})

it('asks on the way home about a record that the settings cover, and shows it', async () => {
  guardOpenRecord(true)
  await platform.navigation.open(SETTINGS_PAGE)
  await header.gotoPage('home')
  expect([route(), feedback.questions.length, outcomes(1)]).toEqual(['record/visit', 1, ['confirm-popup']])
})

it('goes home from a record, and back to the list below all records, which loads again', async () => {
  const refresh = vi.fn()
  platform.events.on('refresh', refresh)
  await platform.navigation.relaunch(recordKinds.household.list)
  await $goLevel2(recordKinds.household.page, 'A')
  await $goLevel2(recordKinds.general.page, 'A')
  await header.gotoBack()
  expect(platform.navigation.pages()).toMatchObject([{ route: recordKinds.household.list.slice(1) }])
  expect(refresh.mock.calls).toEqual([[{ refresh: true }]])

  await vi.advanceTimersByTimeAsync(400)
  await header.gotoPage('home')
  expect(platform.navigation.pages()).toMatchObject([{ route: HOME_PAGE.slice(1) }])
  expect(useAppStore()).toMatchObject({ moudleMenu: [], pageActive: '0' })
})

it('leads to the list of a record that was opened at the home page, with the menu around it', async () => {
  const { list, page } = recordKinds.diabetes
  const pageList = [{ name: '糖尿病', type: '5', url: list }]
  navigationState.navMenuList = [{ id: MODULE_IDS.followUps, name: '随访', index: 0, pageList }]
  useAppStore().clearActiveMenuList()
  await platform.navigation.relaunch(HOME_PAGE)
  await $goLevel2(page, 'A')
  await header.gotoBack()
  expect(`/${route()}`).toBe(list)
  expect(useAppStore()).toMatchObject({ moudleMenu: pageList, pageActive: '5' })
})

it('notes a click that led nowhere, and keeps only the latest ones', async () => {
  platform.navigation.relaunch = () => new Promise(() => {})
  for (let click = 0; click < 20; click++) {
    void header.gotoPage('home')
    await vi.advanceTimersByTimeAsync(800)
  }
  expect(outcomes(24)).toEqual(Array(12).fill('no-result'))
})
