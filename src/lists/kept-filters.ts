/** A list opens again with the filters of its last query. The grid is the same for all lists. */
import { platform } from '@/platform'
import type { ChoiceStorageKey } from '@/store/choices'
import type { Filters } from './types'

const GRID_KEY = 'divisionId' satisfies ChoiceStorageKey

const ownGrid = (filters: Filters): Filters =>
  GRID_KEY in filters ? { [GRID_KEY]: String(platform.storage.get(GRID_KEY) ?? '') } : {}

export function loadCache<Chosen extends Filters>(filters: Chosen, key = ''): Chosen {
  const stored = platform.storage.get(key)
  const kept = typeof stored === 'object' && stored !== null ? Object.entries(stored) : []
  const known = kept.filter(([field, value]) => typeof value === typeof filters[field])
  return { ...filters, ...Object.fromEntries(known), ...ownGrid(filters) }
}

export function saveCache({ divisionId: _grid, ...filters }: Filters, key = ''): void {
  if (key) platform.storage.set(key, filters)
}

export const saveGrid = (code: string): void => platform.storage.set(GRID_KEY, code)
