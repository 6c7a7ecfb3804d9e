/** Finds out which of the sent records each result is about. */
import { normalizeIdNumber } from '@/common/id-card'
import { isBlank } from '@/common/values'
import type { StoredRecord } from '@/records/stored'
import { countMatchingFields } from '@/sync/likeness'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import {
  extractUploadFailMsg,
  getItemData,
  isFailItem,
  isInconclusive,
  type UploadResultItem,
} from './results'

/** Nothing without an ID number, which identifies nobody when it is empty. */
export const buildProfileBusinessKey = (certNumId: unknown): string | undefined =>
  isBlank(certNumId) ? undefined : `cert:${normalizeIdNumber(certNumId)}`

export function buildFollowUpBusinessKey(certNumId: unknown, followupDate: unknown): string | undefined {
  if (isBlank(certNumId)) return undefined
  const day = formatLocalSyncDateKey(followupDate)
  return day ? `fu:${normalizeIdNumber(certNumId)}|${day}` : `fu:${normalizeIdNumber(certNumId)}`
}

export interface Pairable {
  /** The server's identifiers for it, as far as they are known. */
  serverIds: readonly unknown[]
  key: string | undefined
  form?: StoredRecord
}

interface Pairing<Sent> {
  pairs: { result: UploadResultItem; sent: Sent }[]
  unmatched: UploadResultItem[]
}

const residentOf = (key: string) => key.split('|')[0]

const isOfAnother = (key: string | undefined, { key: own }: Pairable) =>
  !!key && !!own && residentOf(key) !== residentOf(own)

/** Those with the key; a refusal may name the resident without the day. */
function withKey<Sent extends Pairable>(records: readonly Sent[], key: string): Sent[] {
  const same = records.filter((record) => record.key === key)
  const isWhole = key !== residentOf(key)
  return same.length || isWhole
    ? same
    : records.filter(({ key: own }) => own !== undefined && residentOf(own) === key)
}

/** Of several records of one resident the one that the server shows. */
function mostLike<Sent extends Pairable>(
  records: readonly Sent[],
  shown: StoredRecord,
  inOrder: Sent | undefined,
): Sent | undefined {
  // An identifier that no record has yet belongs to one that is new to the server.
  const isNew = ({ serverIds }: Pairable) => serverIds.every(isBlank)
  const fresh = isBlank(shown.id) ? [] : records.filter(isNew)
  const rated = (fresh.length ? fresh : records).map((record) => ({
    record,
    rate: countMatchingFields(record.form ?? {}, shown),
  }))
  const best = Math.max(...rated.map(({ rate }) => rate))
  const alike = rated.filter(({ rate }) => rate === best).map(({ record }) => record)
  return alike.find((record) => record === inOrder) ?? alike[0]
}

/**
 * Gives each result the record that it is about, and no record to two results. Results that name their record exactly
 * come first, and none gets the record of another resident. When the server keeps the order, a result without a name
 * belongs to the record in the same place.
 */
export function pairUploadResults<Sent extends Pairable>(
  results: readonly UploadResultItem[],
  records: readonly Sent[],
  keyOf: (record: StoredRecord) => string | undefined,
  keepsOrder = false,
): Pairing<Sent> {
  const open = new Set(records)
  const partners = new Map<number, Sent>()
  const answers = results.map((result, index) => {
    const shown = getItemData(result)
    return { result, index, shown, key: keyOf(shown) }
  })
  const left = () => answers.filter(({ result, index }) => !partners.has(index) && !isInconclusive(result))

  function pairEach(find: (answer: (typeof answers)[number]) => Sent | undefined): void {
    for (const answer of left()) {
      const sent = find(answer)
      if (sent && open.delete(sent)) partners.set(answer.index, sent)
    }
  }

  pairEach(({ shown: { id }, key }) =>
    isBlank(id)
      ? undefined
      : [...open].find(
          (record) => record.serverIds.some((own) => String(own) === String(id)) && !isOfAnother(key, record),
        ),
  )
  // A refusal may fit several records of a resident, of which the others show theirs.
  for (const isRefused of [false, true]) {
    pairEach(({ result, shown, key, index }) => {
      if (!key || isFailItem(result) !== isRefused) return undefined
      const same = withKey(records, key)
      if (same.length < 2) return same[0]
      const free = same.filter((record) => open.has(record))
      return keepsOrder ? mostLike(free, shown, records[index]) : undefined
    })
  }
  // Where some are missing, nobody knows which, and those behind them stand in another's place.
  if (keepsOrder && results.length >= records.length)
    pairEach(({ key, index }) => (key ? undefined : records[index]))

  // When one refusal and one record are left, they belong together. Whom it names besides stays out of the record.
  const [last, ...others] = left()
  const [sent] = open
  if (last && sent && !others.length && open.size === 1 && isFailItem(last.result)) {
    partners.set(last.index, sent)
    if (isOfAnother(last.key, sent)) {
      last.result = { code: '1', failMsg: extractUploadFailMsg(last.result) }
    }
  }
  return {
    pairs: answers.flatMap(({ result, index }) => {
      const sent = partners.get(index)
      return sent ? { result, sent } : []
    }),
    unmatched: left().map(({ result }) => result),
  }
}
