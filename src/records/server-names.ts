/** Between the server's names for fields and ours, as the kinds of records tell them. */
import { isEmptyFor } from '@/common/emptiness'
import { type RecordKind, type RecordKindName, recordKinds } from './kinds'
import type { StoredRecord } from './stored'

const isEmpty = isEmptyFor.required

const namesOf = (kind: RecordKindName, way: 'given' | 'instead' | 'taken') => {
  const { serverNames: names }: RecordKind = recordKinds[kind]
  return Object.entries({ ...(way !== 'instead' && names?.both), ...names?.[way] })
}

/**
 * A record as the server gave it, under our names. The server's names go: they would bring back what a doctor has
 * emptied since.
 */
export function withLocalKeys(kind: RecordKindName, record: StoredRecord): StoredRecord {
  const given = namesOf(kind, 'given')
  const names = [...given, ...namesOf(kind, 'instead')].filter(([server]) => server in record)
  if (!names.length) return record
  const translated = { ...record }
  for (const [server, own] of names) {
    if (isEmpty(translated[own]) && !isEmpty(record[server])) translated[own] = record[server]
  }
  for (const [server] of given) delete translated[server]
  return translated
}

/** With its values also under the names by which the server takes them. */
export function withServerKeys(kind: RecordKindName, record: StoredRecord): StoredRecord {
  const names = namesOf(kind, 'taken').filter(([, own]) => record[own] !== undefined)
  return { ...record, ...Object.fromEntries(names.map(([server, own]) => [server, record[own]])) }
}
