import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { HOME, registerPages } from '@/navigation/registry'
import { navigationState } from '@/navigation/shared-state'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { useAppStore } from '@/store/app'
import type { MenuEntry } from '@/store/menu'
import type { DetailAnswer } from '../detail-routes/types'
import { useHeaderNavigation } from './use-header-navigation'

const answers = vi.hoisted(() => ({}) as Record<string, () => Promise<DetailAnswer>>)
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
  Object.assign(navigationState, { switchMenuGuardPage: undefined, unsavedChangesExitGuardPage: undefined })
  const load = () => Promise.reject(new Error('not opened here'))
  registerPages([{ path: '/record/visit', title: '', savesOnSwitch: true, load }])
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

function editOpenRecord(save?: () => boolean) {
  const { key } = platform.navigation.pages().at(-1)!
  navigationState.switchMenuGuardPage = { key, hasUnsavedChanges: () => true }
  if (!save) return
  platform.events.on('app:saveCurrentForm', () => {
    const answer = { page: key, saved: save() }
    platform.events.emit('app:savedCurrentForm', answer)
  })
}

it('takes one tap at a time, and the record of the latest one', async () => {
  navigationState.switchMenuGuardPage = { key: 0, hasUnsavedChanges: () => false }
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

it.each<[string, MenuEntry, () => Promise<DetailAnswer>, string[], string]>([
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

it.each<[string, (() => boolean) | undefined, string, string[]]>([
  ['cancel', undefined, 'record/visit', []],
  ['discard', undefined, 'record/archive', []],
  ['save', () => true, 'record/archive', []],
  ['save', () => false, 'record/visit', []],
  ['save', undefined, 'record/visit', ['还没有保存完成，已留在当前页面']],
])('with unsaved changes and the answer "%s" (saving: %o) ends on %s', async (answer, save, end, toasts) => {
  editOpenRecord(save)
  feedback.answers.push(answer)
  const followed = header.gotoPage(archive)
  await vi.advanceTimersByTimeAsync(8_000)
  await followed
  expect(feedback.questions).toMatchObject([{ title: '切换到「archive」' }])
  expect([route(), feedback.toasts]).toEqual([end, toasts])
  expect(navigationState.pendingSwitchAfterSave).toBeUndefined()
})

it('asks once: who left the changes behind is not asked again on the way to another record', async () => {
  editOpenRecord()
  const exits: (() => void)[] = []
  navigationState.unsavedChangesExitGuardPage = {
    key: platform.navigation.pages().at(-1)!.key,
    interceptUnsavedChangesExit: ({ exit }) => exits.push(exit!) > 0,
  }
  await header.gotoPage(archive)
  expect([route(), exits.length]).toEqual(['record/visit', 1])
  exits[0]!()
  await vi.waitFor(() => expect(route()).toBe('record/archive'))
  expect(feedback.questions).toEqual([])
})

it('goes home from a record, and back to the list, which loads again', async () => {
  const refresh = vi.fn()
  platform.events.on('refresh', refresh)
  await header.gotoBack()
  expect([route(), refresh.mock.calls]).toEqual(['list/visit', [[{ refresh: true }]]])

  await vi.advanceTimersByTimeAsync(400)
  await header.gotoPage('home')
  expect(platform.navigation.pages()).toMatchObject([{ route: HOME.slice(1) }])
  expect(useAppStore()).toMatchObject({ moudleMenu: [], pageActive: '0', isDetailMenu: false })
})

it('notes a click that led nowhere, and keeps only the latest ones', async () => {
  platform.navigation.relaunch = () => new Promise(() => {})
  for (let click = 0; click < 20; click++) {
    void header.gotoPage('home')
    await vi.advanceTimersByTimeAsync(800)
  }
  expect(outcomes(24)).toEqual(Array(12).fill('no-result'))
})
