import { onScopeDispose, ref, shallowRef } from 'vue'

/** Where suggestions come from: a list that is filtered, or a search of its own. */
export type SuggestionSource<T> = readonly T[] | ((text: string) => readonly T[] | Promise<readonly T[]>)

/**
 * Finds the suggestions for a text. Searches may overtake each other: only the answer to the latest one counts. A
 * search that fails leaves the suggestions as they were.
 */
export function useSuggestions<T>(
  source: () => SuggestionSource<T>,
  matches: (item: T, text: string) => boolean,
) {
  const found = shallowRef<readonly T[]>([])
  /** Until the answer is there, they are those for an earlier text. */
  const isSearching = ref(false)
  let searched = ''
  let latest = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  async function find(text: string, asked: number) {
    const from = source()
    try {
      const items = typeof from === 'function' ? await from(text) : from.filter((item) => matches(item, text))
      if (asked === latest) found.value = items
    } catch (error) {
      console.warn('查找候选项失败', error)
    }
    if (asked === latest) isSearching.value = false
  }

  function search(text: string, delay = 0) {
    clearTimeout(timer)
    isSearching.value = true
    // To a text that doesn't go on from the one before others fit, too, and would push these away under the finger.
    if (!text.includes(searched)) found.value = []
    searched = text
    // An answer that comes during the pause belongs to an earlier text, too.
    const asked = ++latest
    if (delay) timer = setTimeout(find, delay, text, asked)
    else find(text, asked)
  }

  onScopeDispose(() => {
    clearTimeout(timer)
    latest++
  })
  return { found, isSearching, search }
}
