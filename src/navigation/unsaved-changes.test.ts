/*
 * Checks when page changes and `confirmLeaving` ask about unsaved changes of pages and their
 * popups. Tests open a stack of pages, queue the doctor's answers in `feedback.answers`, then
 * compare the routes still open with the number of questions. The guards wrap methods of
 * `platform.navigation`, so the test platform has to be installed before them.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { installRelaunchBack } from './stack-rules'
import { confirmLeaving, guardPopup, guardUnsavedChanges, installNavigationGuards } from './unsaved-changes'

let feedback: TestFeedback

beforeEach(() => {
  feedback = installTestPlatform().feedback
  installNavigationGuards()
  installRelaunchBack()
})

const getOpenRoutes = () =>
  platform.navigation
    .pages()
    .map(({ route }) => route)
    .join(' ')

/** Opens pages. Those with names in capitals have unsaved changes. */
async function openPages(names: string, save = async () => true) {
  const droppedRoutes: string[] = []
  for (const route of names.split(' ')) {
    await platform.navigation.open(`/${route}`)
    let isChanged = route === route.toUpperCase()
    guardUnsavedChanges(platform.navigation.pages().at(-1)!, {
      hasUnsavedChanges: () => isChanged,
      async save() {
        const saved = await save()
        // A failed save leaves the flag set, so the next `confirmLeaving` asks again.
        isChanged &&= !saved
        return saved
      },
      dropChanges: () => {
        droppedRoutes.push(route)
        isChanged = false
      },
    })
  }
  return droppedRoutes
}

/**
 * The table below is built before `beforeEach` runs, so these functions look up
 * `platform.navigation` only when called.
 */
const { replace, relaunch, back } = {
  replace: () => platform.navigation.replace('/next'),
  relaunch: () => platform.navigation.relaunch('/next'),
  back: (delta?: number) => () => platform.navigation.back(delta),
}

// In the last row, `back(3)` on four pages must leave one. Returning to `A` for the question
// already closes `settings`, so the guard then goes back 3 - 1 = 2 steps.
it.each<[what: string, open: string, changePage: () => Promise<void>, answers: string[], end: string]>([
  ['closes only unchanged pages', 'home LIST a', replace, [], 'home LIST next'],
  ['closes a changed page', 'home A', back(), ['cancel'], 'home A'],
  ['closes several changed pages', 'home A B', relaunch, ['secondary', 'primary'], 'next'],
  ['closes a changed page below the top one', 'home A settings', relaunch, ['cancel'], 'home A'],
  ['goes back past a changed page', 'home list A settings', back(3), ['secondary'], 'home'],
])('asks only about unsaved changes when a page change %s', async (_what, open, changePage, answers, end) => {
  await openPages(open)
  feedback.answers = [...answers]
  await changePage()
  expect([getOpenRoutes(), feedback.questions.length]).toEqual([end, answers.length])
})

it('stays on the page if saving fails, and doesn’t ask again about discarded changes', async () => {
  const droppedRoutes = await openPages('home A', async () => false)
  feedback.answers = ['primary', 'secondary']
  expect(await confirmLeaving()).toBe(false)
  expect(await confirmLeaving()).toBe(true)
  await relaunch()
  expect([getOpenRoutes(), feedback.questions.length, droppedRoutes]).toEqual(['next', 2, ['A']])
})

it('starts a page change at once if there are no unsaved changes', async () => {
  await openPages('home a')
  const openSpy = vi.spyOn(platform.navigation, 'open')
  // Not awaited: without changes the guard calls the real `replace` in the same tick, so `/after`
  // opens on top of `/next`. Any wait before it would let `/after` open first.
  void replace()
  void platform.navigation.open('/after')
  await vi.waitFor(() => expect(openSpy).toHaveBeenCalled())
  expect(getOpenRoutes()).toBe('home next after')
})

it('asks about the popups of a page first, starting with the topmost', async () => {
  await openPages('home A')
  const askedPopups: string[] = []
  let doctorStays = true
  const removeGuards = ['contract', 'services'].map((name) =>
    guardPopup(platform.navigation.pages().at(-1)!, {
      name,
      hasUnsavedChanges: () => true,
      read: () => '',
      // `push` returns the new length, which is at least 1, so the result depends on `doctorStays`
      // alone.
      requestClose: async () => askedPopups.push(name) > 0 && !doctorStays,
    }),
  )
  expect([await confirmLeaving(), askedPopups]).toEqual([false, ['services']])
  doctorStays = false
  feedback.answers = ['secondary']
  // `services` appears twice because it still reports changes after the first refusal. The single
  // question is the one about page `A` itself.
  expect([await confirmLeaving(), askedPopups]).toEqual([true, ['services', 'services', 'contract']])
  expect(feedback.questions).toHaveLength(1)
  // The popups are kept in a map of the module, which outlives this test.
  for (const removeGuard of removeGuards) removeGuard()
})
