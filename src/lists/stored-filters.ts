/** Stores the filters of each list until it is opened again. All lists share the selected grid. */
import { platform } from '@/platform'
import type { ChoiceStorageKey } from '@/store/remembered-choices'
import type { Filters } from './types'

const GRID_KEY = 'divisionId' satisfies ChoiceStorageKey

const readGridFilter = (filters: Filters): Filters =>
  GRID_KEY in filters ? { [GRID_KEY]: String(platform.storage.get(GRID_KEY) ?? '') } : {}

export function loadCache<PageFilters extends Filters>(filters: PageFilters, storageKey = ''): PageFilters {
  const storedValue = platform.storage.get(storageKey)
  const storedEntries =
    typeof storedValue === 'object' && storedValue !== null ? Object.entries(storedValue) : []
  // A stored field without a default drops out too, because the type of its missing default is
  // "undefined".
  const validEntries = storedEntries.filter(([field, value]) => typeof value === typeof filters[field])
  // The order decides which value wins: stored entries replace defaults, and the shared grid
  // replaces both.
  return { ...filters, ...Object.fromEntries(validEntries), ...readGridFilter(filters) }
}

/**
 * Takes the grid out, so that a list's own entry doesn't hold a second copy of what
 * `saveSelectedGrid` stores for all lists.
 */
export function saveCache({ divisionId: _grid, ...filters }: Filters, storageKey = ''): void {
  if (storageKey) platform.storage.set(storageKey, filters)
}

export const saveSelectedGrid = (code: string): void => platform.storage.set(GRID_KEY, code)
