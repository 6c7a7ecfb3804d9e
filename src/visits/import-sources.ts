/**
 * A form takes values over from earlier visits of any kind, but no module imports another. So the application says here
 * where each kind's map of fields is found, and it is fetched when a doctor asks for earlier visits.
 */
import { isEmptyFor } from '@/common/emptiness'
import { mapRecord } from '@/forms/map-record'
import type { FormRecord } from '@/forms/types'
import type { StoredRecord } from '@/records/stored'
import type { Places } from './history-import/place'
import type { VisitName } from './kind'

export interface ImportSource {
  /** Where it keeps what it shares with other kinds. */
  places: Places
  /** The server's names for some of its fields, and the form's. */
  serverNames?: readonly (readonly [server: string, form: string])[]
}

/** Gives a downloaded visit the keys of the form where it has no value under them yet. */
export function adaptBackendFields(
  record: StoredRecord,
  { serverNames = [] }: Pick<ImportSource, 'serverNames'>,
): FormRecord {
  const missing = serverNames.filter(([, key]) => isEmptyFor.required(record[key]))
  return { ...record, ...mapRecord(record, missing, { isEmpty: isEmptyFor.required }) }
}

type Loaders = Record<VisitName, () => Promise<ImportSource>>

let loaders: Loaders | undefined

export function registerImportSources(given: Loaders): void {
  loaders = given
}

export async function importSource(name: VisitName): Promise<ImportSource> {
  if (!loaders) throw new Error('registerImportSources was not called')
  return loaders[name]()
}
