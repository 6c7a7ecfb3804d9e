import { onScopeDispose, ref, shallowRef } from 'vue'

/** A list to filter, or a function that searches. */
export type SuggestionSource<T> = readonly T[] | ((text: string) => readonly T[] | Promise<readonly T[]>)

/**
 * Finds suggestions for a text. Only the results of the latest search count. If a search fails, the former suggestions
 * stay.
 */
export function useSuggestions<T>(
  source: () => SuggestionSource<T>,
  matches: (item: T, text: string) => boolean,
) {
  const suggestions = shallowRef<readonly T[]>([])
  /** While true, the suggestions belong to an earlier text. */
  const isSearching = ref(false)
  let lastSearchText = ''
  let searchCount = 0
  let searchTimer: ReturnType<typeof setTimeout> | undefined

  async function updateSuggestions(text: string, searchNumber: number) {
    const suggestionSource = source()
    try {
      const matchingItems =
        typeof suggestionSource === 'function'
          ? await suggestionSource(text)
          : suggestionSource.filter((item) => matches(item, text))
      if (searchNumber === searchCount) suggestions.value = matchingItems
    } catch (error) {
      console.warn('查找候选项失败', error)
    }
    if (searchNumber === searchCount) isSearching.value = false
  }

  function search(text: string, delay = 0) {
    clearTimeout(searchTimer)
    isSearching.value = true
    // Clears the suggestions if the new text can have further matches. These would move a suggestion just before the
    // doctor taps it.
    if (!text.includes(lastSearchText)) suggestions.value = []
    lastSearchText = text
    // Incremented before the delay, so that results for an earlier text are ignored meanwhile.
    const searchNumber = ++searchCount
    if (delay) searchTimer = setTimeout(updateSuggestions, delay, text, searchNumber)
    else updateSuggestions(text, searchNumber)
  }

  onScopeDispose(() => {
    clearTimeout(searchTimer)
    searchCount++
  })
  return { suggestions, isSearching, search }
}
