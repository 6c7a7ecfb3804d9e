import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { type SuggestionSource, useSuggestions } from './use-suggestions'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function createSuggestions(source: SuggestionSource<string>) {
  const scope = effectScope()
  const { suggestions, search } = scope.run(() =>
    useSuggestions(
      () => source,
      (item, text) => item.includes(text),
    ),
  )!
  return { suggestions, search, closePage: () => scope.stop() }
}

it('suggests the list entries that contain the typed text', () => {
  const { suggestions, search } = createSuggestions(['130', '213', '31'])
  search('13')
  expect(suggestions.value).toEqual(['130', '213'])
})

/** Returns the results for "a" after 300 ms, and all others at once. */
const searchSlowlyForA = (text: string) =>
  new Promise<string[]>((resolve) => setTimeout(resolve, text === 'a' ? 300 : 0, [text]))

it('shows the results of the latest search only', async () => {
  const { suggestions, search } = createSuggestions(searchSlowlyForA)
  search('a')
  search('ab')
  await vi.runAllTimersAsync()
  expect(suggestions.value).toEqual(['ab'])
})

it('ignores late results for the former text while the doctor is still typing', async () => {
  const { suggestions, search } = createSuggestions(searchSlowlyForA)
  search('a')
  search('ab', 500)
  await vi.advanceTimersByTimeAsync(400)
  expect(suggestions.value).toEqual([])
  await vi.runAllTimersAsync()
  expect(suggestions.value).toEqual(['ab'])
})

it('hides the former suggestions while it searches for a shorter text', async () => {
  const { suggestions, search } = createSuggestions(['ab', 'b'])
  search('ab')
  search('b', 150)
  expect(suggestions.value).toEqual([])
  await vi.runAllTimersAsync()
  expect(suggestions.value).toEqual(['ab', 'b'])
})

it('searches once the doctor stops typing, and ignores results after the page has closed', async () => {
  const source = vi.fn(searchSlowlyForA)
  const { suggestions, search, closePage } = createSuggestions(source)
  for (const text of ['z', 'zh', 'a']) search(text, 500)
  await vi.advanceTimersByTimeAsync(500)
  expect(source.mock.calls).toEqual([['a']])
  closePage()
  await vi.runAllTimersAsync()
  expect(suggestions.value).toEqual([])
})

it('keeps its suggestions when a search fails', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { suggestions, search } = createSuggestions(async (text) => {
    if (text) throw new Error('locked')
    return ['all']
  })
  for (const text of ['', 'x']) {
    search(text)
    await vi.runAllTimersAsync()
  }
  expect(suggestions.value).toEqual(['all'])
})
