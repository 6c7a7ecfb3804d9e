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

const routes = () =>
  platform.navigation
    .pages()
    .map(({ route }) => route)
    .join(' ')

/** Opens pages; those in capitals have unsaved changes. */
async function openPages(names: string, save = async () => true) {
  const dropped: string[] = []
  for (const route of names.split(' ')) {
    await platform.navigation.open(`/${route}`)
    let isChanged = route === route.toUpperCase()
    guardUnsavedChanges(platform.navigation.pages().at(-1)!, {
      hasUnsavedChanges: () => isChanged,
      async save() {
        const saved = await save()
        isChanged &&= !saved
        return saved
      },
      dropChanges: () => {
        dropped.push(route)
        isChanged = false
      },
    })
  }
  return dropped
}

const { replace, relaunch, back } = {
  replace: () => platform.navigation.replace('/next'),
  relaunch: () => platform.navigation.relaunch('/next'),
  back: (delta?: number) => () => platform.navigation.back(delta),
}

it.each<[what: string, open: string, move: () => Promise<void>, answers: string[], end: string]>([
  ['closes only unchanged pages', 'home LIST a', replace, [], 'home LIST next'],
  ['closes a changed page', 'home A', back(), ['cancel'], 'home A'],
  ['closes several', 'home A B', relaunch, ['secondary', 'primary'], 'next'],
  ['closes a changed page that others cover', 'home A settings', relaunch, ['cancel'], 'home A'],
  ['goes back over it', 'home list A settings', back(3), ['secondary'], 'home'],
])('a move that %s (%s) asks %j and ends on "%s"', async (_what, open, move, answers, end) => {
  await openPages(open)
  feedback.answers = [...answers]
  await move()
  expect([routes(), feedback.questions.length]).toEqual([end, answers.length])
})

it("stays when saving fails, and doesn't ask again about what was dropped", async () => {
  const dropped = await openPages('home A', async () => false)
  feedback.answers = ['primary', 'secondary']
  expect(await confirmLeaving()).toBe(false)
  expect(await confirmLeaving()).toBe(true)
  await relaunch()
  expect([routes(), feedback.questions.length, dropped]).toEqual(['next', 2, ['A']])
})

it('moves at once when there is nothing to ask', async () => {
  await openPages('home a')
  const started = vi.spyOn(platform.navigation, 'open')
  void replace()
  void platform.navigation.open('/after')
  await vi.waitFor(() => expect(started).toHaveBeenCalled())
  expect(routes()).toBe('home next after')
})

it('leaves it to the popups above a page to ask first, the topmost before the others', async () => {
  await openPages('home A')
  const asked: string[] = []
  let stays = true
  const stop = ['contract', 'services'].map((name) =>
    guardPopup(platform.navigation.pages().at(-1)!, {
      name,
      hasUnsavedChanges: () => true,
      read: () => '',
      leave: async () => asked.push(name) > 0 && !stays,
    }),
  )
  expect([await confirmLeaving(), asked]).toEqual([false, ['services']])
  stays = false
  feedback.answers = ['secondary']
  expect([await confirmLeaving(), asked]).toEqual([true, ['services', 'services', 'contract']])
  expect(feedback.questions).toHaveLength(1)
  for (const end of stop) end()
})
