/** Finds out which of the sent records each result is about. */
import { isBlank } from '@/common/values'
import type { StoredRecord } from '@/records/stored'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import { getItemData, isFailItem, type UploadResultItem } from './results'

/** Nothing without an ID number, which identifies nobody when it is empty. */
export const buildProfileBusinessKey = (certNumId: unknown): string | undefined =>
  isBlank(certNumId) ? undefined : `cert:${certNumId}`

export function buildFollowUpBusinessKey(certNumId: unknown, followupDate: unknown): string | undefined {
  if (isBlank(certNumId)) return undefined
  const day = formatLocalSyncDateKey(followupDate)
  return day ? `fu:${certNumId}|${day}` : `fu:${certNumId}`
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

export function pairUploadResults<Sent extends Pairable>(
  results: readonly UploadResultItem[],
  records: readonly Sent[],
  keyOf: (record: StoredRecord) => string | undefined,
): Pairing<Sent> {
  const byId = new Map<string, Sent>()
  /** Two records with the same key can't be told apart by it. */
  const byKey = new Map<string | undefined, Sent | undefined>()
  for (const record of records) {
    for (const id of record.serverIds) {
      if (!isBlank(id) && !byId.has(String(id))) byId.set(String(id), record)
    }
    if (record.key) byKey.set(record.key, byKey.has(record.key) ? undefined : record)
  }

  const open = new Set(records)
  const take = (record: Sent | undefined) => (record && open.delete(record) ? record : undefined)
  const pairs: Pairing<Sent>['pairs'] = []
  const unmatched: UploadResultItem[] = []
  for (const result of results) {
    const data = getItemData(result)
    const sent = take(byId.get(String(data.id))) ?? take(byKey.get(keyOf(data)))
    if (sent) pairs.push({ result, sent })
    else unmatched.push(result)
  }

  // A refusal may name nobody. When one result and one record are left, they belong together.
  const [result] = unmatched
  const [sent] = open
  if (result && sent && unmatched.length === 1 && open.size === 1 && isFailItem(result)) {
    return { pairs: [...pairs, { result, sent }], unmatched: [] }
  }
  return { pairs, unmatched }
}
