/** Finds out which of the sent records each result is about. */
import { isBlank } from '@/common/values'
import type { StoredRecord } from '@/records/stored'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import { getItemData, isFailItem, type UploadResultItem } from './results'

/** The letter at its end may be small or capital. */
const normalized = (certNumId: unknown) => String(certNumId).trim().toUpperCase()

/** Nothing without an ID number, which identifies nobody when it is empty. */
export const buildProfileBusinessKey = (certNumId: unknown): string | undefined =>
  isBlank(certNumId) ? undefined : `cert:${normalized(certNumId)}`

export function buildFollowUpBusinessKey(certNumId: unknown, followupDate: unknown): string | undefined {
  if (isBlank(certNumId)) return undefined
  const day = formatLocalSyncDateKey(followupDate)
  return day ? `fu:${normalized(certNumId)}|${day}` : `fu:${normalized(certNumId)}`
}

export interface Pairable {
  /** The server's identifiers for it, as far as they are known. */
  serverIds: readonly unknown[]
  key: string | undefined
}

interface Pairing<Sent> {
  pairs: { result: UploadResultItem; sent: Sent }[]
  unmatched: UploadResultItem[]
}

type KeyOf = (record: StoredRecord) => string | undefined

/** Each result gets the record that is found for it, if no other result has that one already. */
function pairEach<Sent extends Pairable>(
  results: readonly UploadResultItem[],
  records: readonly Sent[],
  candidates: (result: UploadResultItem, index: number) => (Sent | undefined)[],
): Pairing<Sent> & { open: Set<Sent> } {
  const open = new Set(records)
  const pairs: Pairing<Sent>['pairs'] = []
  const unmatched: UploadResultItem[] = []
  for (const [index, result] of results.entries()) {
    const sent = candidates(result, index).find((record) => record && open.delete(record))
    if (sent) pairs.push({ result, sent })
    else unmatched.push(result)
  }
  return { pairs, unmatched, open }
}

function indexById<Sent extends Pairable>(records: readonly Sent[]): Map<string, Sent> {
  const byId = new Map<string, Sent>()
  for (const record of records) {
    for (const id of record.serverIds) {
      if (!isBlank(id) && !byId.has(String(id))) byId.set(String(id), record)
    }
  }
  return byId
}

export function pairUploadResults<Sent extends Pairable>(
  results: readonly UploadResultItem[],
  records: readonly Sent[],
  keyOf: KeyOf,
): Pairing<Sent> {
  const byId = indexById(records)
  /** Two records with the same key can't be told apart by it. */
  const byKey = new Map<string | undefined, Sent | undefined>()
  for (const record of records) {
    if (record.key) byKey.set(record.key, byKey.has(record.key) ? undefined : record)
  }
  const { pairs, unmatched, open } = pairEach(results, records, (result) => {
    const data = getItemData(result)
    return [byId.get(String(data.id)), byKey.get(keyOf(data))]
  })

  // A refusal may name nobody. When one result and one record are left, they belong together.
  const [result] = unmatched
  const [sent] = open
  if (result && sent && unmatched.length === 1 && open.size === 1 && isFailItem(result)) {
    return { pairs: [...pairs, { result, sent }], unmatched: [] }
  }
  return { pairs, unmatched }
}

/** For answers that name no record: the server keeps the order in which the records came. */
export const pairByPosition: typeof pairUploadResults = (results, records) =>
  pairEach(results, records, (_result, index) => [records[index]])

/** For answers that may lack the key. Of two records with one key the one that is new to the server comes first. */
export const pairByKeyOrPosition: typeof pairUploadResults = (results, records, keyOf) => {
  const byId = indexById(records)
  const isKnown = ({ serverIds }: Pairable) => serverIds.some((id) => !isBlank(id))
  return pairEach(results, records, (result, index) => {
    const data = getItemData(result)
    const key = keyOf(data)
    const sameKey = records.filter((record) => key && record.key === key)
    return [
      byId.get(String(data.id)),
      ...sameKey.filter((record) => !isKnown(record)),
      ...sameKey,
      records[index],
    ]
  })
}
