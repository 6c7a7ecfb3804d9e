/**
 * A form takes values over from earlier visits of any kind, but no module imports another. So the application says here
 * where each kind's map of fields is found, and it is fetched when a doctor asks for earlier visits.
 */
import type { Places } from './history-import/place'
import type { VisitName } from './kind'

type Loaders = Record<VisitName, () => Promise<Places>>

let loaders: Loaders | undefined

export function registerImportSources(given: Loaders): void {
  loaders = given
}

export async function importSource(name: VisitName): Promise<Places> {
  if (!loaders) throw new Error('registerImportSources was not called')
  return loaders[name]()
}
