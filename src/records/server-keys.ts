/** Translates between the server's keys and the local ones, as each kind of records defines them. */
import { isEmptyFor } from '@/common/emptiness'
import { type RecordKind, type RecordKindName, recordKinds } from './kinds'
import type { StoredRecord } from './stored-record'

const isEmpty = isEmptyFor.required

/** Returns pairs of a server key and the local key. `RecordKind.serverNames` explains the key maps. */
const getKeyPairs = (kind: RecordKindName, keyMapName: 'given' | 'instead' | 'taken') => {
  const { serverNames: names }: RecordKind = recordKinds[kind]
  return Object.entries({ ...(keyMapName !== 'instead' && names?.both), ...names?.[keyMapName] })
}

/**
 * Replaces the server's keys in a received record with the local ones. If the server's keys stayed, they would restore
 * values that the doctor has deleted since.
 */
export function withLocalKeys(kind: RecordKindName, record: StoredRecord): StoredRecord {
  const replacedKeyPairs = getKeyPairs(kind, 'given')
  const keyPairs = [...replacedKeyPairs, ...getKeyPairs(kind, 'instead')].filter(
    ([serverKey]) => serverKey in record,
  )
  if (!keyPairs.length) return record
  const translatedRecord = { ...record }
  for (const [serverKey, localKey] of keyPairs) {
    if (isEmpty(translatedRecord[localKey]) && !isEmpty(record[serverKey]))
      translatedRecord[localKey] = record[serverKey]
  }
  for (const [serverKey] of replacedKeyPairs) delete translatedRecord[serverKey]
  return translatedRecord
}

/** Adds the server's keys to a record that is sent. */
export function withServerKeys(kind: RecordKindName, record: StoredRecord): StoredRecord {
  const keyPairs = getKeyPairs(kind, 'taken').filter(([, localKey]) => record[localKey] !== undefined)
  return {
    ...record,
    ...Object.fromEntries(keyPairs.map(([serverKey, localKey]) => [serverKey, record[localKey]])),
  }
}
