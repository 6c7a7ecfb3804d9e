import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { type SuggestionSource, useSuggestions } from './use-suggestions'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function suggestions(source: SuggestionSource<string>) {
  const scope = effectScope()
  const { found, search } = scope.run(() =>
    useSuggestions(
      () => source,
      (item, text) => item.includes(text),
    ),
  )!
  return { found, search, leave: () => scope.stop() }
}

it('filters a list', () => {
  const { found, search } = suggestions(['130', '213', '31'])
  search('13')
  expect(found.value).toEqual(['130', '213'])
})

/** Answers "a" after 300 ms and everything else at once. */
const slowForA = (text: string) =>
  new Promise<string[]>((resolve) => setTimeout(resolve, text === 'a' ? 300 : 0, [text]))

it('shows the answer to the latest search only', async () => {
  const { found, search } = suggestions(slowForA)
  search('a')
  search('ab')
  await vi.runAllTimersAsync()
  expect(found.value).toEqual(['ab'])
})

it('offers nobody who was found for the text before, also while the doctor is still typing', async () => {
  const { found, search } = suggestions(slowForA)
  search('a')
  search('ab', 500)
  await vi.advanceTimersByTimeAsync(400)
  expect(found.value).toEqual([])
  await vi.runAllTimersAsync()
  expect(found.value).toEqual(['ab'])
})

it('offers nobody among whom others are about to appear', async () => {
  const { found, search } = suggestions(['ab', 'b'])
  search('ab')
  search('b', 150)
  expect(found.value).toEqual([])
  await vi.runAllTimersAsync()
  expect(found.value).toEqual(['ab', 'b'])
})

it('searches once in a pause, and never after its page is gone', async () => {
  const source = vi.fn(slowForA)
  const { found, search, leave } = suggestions(source)
  for (const text of ['z', 'zh', 'a']) search(text, 500)
  await vi.advanceTimersByTimeAsync(500)
  expect(source.mock.calls).toEqual([['a']])
  leave()
  await vi.runAllTimersAsync()
  expect(found.value).toEqual([])
})

it('keeps its suggestions when a search fails', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { found, search } = suggestions(async (text) => {
    if (text) throw new Error('locked')
    return ['all']
  })
  for (const text of ['', 'x']) {
    search(text)
    await vi.runAllTimersAsync()
  }
  expect(found.value).toEqual(['all'])
})
