/** Stores the filters of a list for the next time it opens. All lists share the selected grid. */
import { platform } from '@/platform'
import type { ChoiceStorageKey } from '@/store/choices'
import type { Filters } from './types'

const GRID_KEY = 'divisionId' satisfies ChoiceStorageKey

/**
 * Without a grid filter this is empty, so that `loadCache` adds no such field.
 */
const loadGrid = (filters: Filters): Filters =>
  GRID_KEY in filters ? { [GRID_KEY]: String(platform.storage.get(GRID_KEY) ?? '') } : {}

export function loadCache<PageFilters extends Filters>(filters: PageFilters, key = ''): PageFilters {
  const stored = platform.storage.get(key)
  const storedFilters = typeof stored === 'object' && stored !== null ? Object.entries(stored) : []
  // Drops fields that the list doesn't have, and values of another type: a stored "5" can't
  // replace a default of 5.
  const validFilters = storedFilters.filter(([field, value]) => typeof value === typeof filters[field])
  return { ...filters, ...Object.fromEntries(validFilters), ...loadGrid(filters) }
}

/**
 * Leaves out the grid, which `saveGrid` stores under its own key for all lists.
 */
export function saveCache({ divisionId: _grid, ...filters }: Filters, key = ''): void {
  if (key) platform.storage.set(key, filters)
}

export const saveGrid = (code: string): void => platform.storage.set(GRID_KEY, code)
