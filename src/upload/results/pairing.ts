/** Matches the server's results with the sent records. */
import { normalizeIdNumber } from '@/common/id-card'
import { isBlank } from '@/common/values'
import type { StoredRecord } from '@/records/stored-record'
import { countMatchingFields } from '@/sync/compare-sent'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import {
  extractUploadFailMsg,
  getItemData,
  isFailItem,
  isInconclusive,
  type UploadResultItem,
} from './results'

/** Undefined without an ID number, because an empty one would match other residents. */
export const buildProfileBusinessKey = (certNumId: unknown): string | undefined =>
  isBlank(certNumId) ? undefined : `cert:${normalizeIdNumber(certNumId)}`

export function buildFollowUpBusinessKey(certNumId: unknown, followupDate: unknown): string | undefined {
  if (isBlank(certNumId)) return undefined
  const day = formatLocalSyncDateKey(followupDate)
  return day ? `fu:${normalizeIdNumber(certNumId)}|${day}` : `fu:${normalizeIdNumber(certNumId)}`
}

export interface PairableRecord {
  /** The record's identifiers on the server, if the device has received any. */
  serverIds: readonly unknown[]
  key: string | undefined
  form?: StoredRecord
}

interface PairingResult<Sent> {
  pairs: { result: UploadResultItem; sent: Sent }[]
  unmatched: UploadResultItem[]
}

const getResidentPart = (key: string) => key.split('|')[0]

const isOfOtherResident = (key: string | undefined, { key: recordKey }: PairableRecord) =>
  !!key && !!recordKey && getResidentPart(key) !== getResidentPart(recordKey)

/** A refusal may name the resident without the day. It then matches all visits of the resident. */
function findRecordsByKey<Sent extends PairableRecord>(records: readonly Sent[], key: string): Sent[] {
  const exactMatches = records.filter((record) => record.key === key)
  const includesDay = key !== getResidentPart(key)
  return exactMatches.length || includesDay
    ? exactMatches
    : records.filter(({ key: recordKey }) => recordKey !== undefined && getResidentPart(recordKey) === key)
}

/**
 * Finds the record with the most values that agree with the server's version. If several have as many, prefers the one
 * in the same place.
 */
function findMostSimilar<Sent extends PairableRecord>(
  records: readonly Sent[],
  serverRecord: StoredRecord,
  recordInSamePlace: Sent | undefined,
): Sent | undefined {
  // No record has the server's identifier yet, so the server has assigned it to a new one.
  const isNew = ({ serverIds }: PairableRecord) => serverIds.every(isBlank)
  const newRecords = isBlank(serverRecord.id) ? [] : records.filter(isNew)
  const ratedRecords = (newRecords.length ? newRecords : records).map((record) => ({
    record,
    rate: countMatchingFields(record.form ?? {}, serverRecord),
  }))
  const bestRate = Math.max(...ratedRecords.map(({ rate }) => rate))
  const bestRecords = ratedRecords.filter(({ rate }) => rate === bestRate).map(({ record }) => record)
  return bestRecords.find((record) => record === recordInSamePlace) ?? bestRecords[0]
}

/**
 * Pairs each record with one result at most, and never with an accepted result about another resident. Results with a
 * known identifier come first, then those with a matching key. If the server keeps the order, a result without a key
 * belongs to the record in the same place.
 */
export function pairUploadResults<Sent extends PairableRecord>(
  results: readonly UploadResultItem[],
  records: readonly Sent[],
  keyOf: (record: StoredRecord) => string | undefined,
  keepsOrder = false,
): PairingResult<Sent> {
  const unpairedRecords = new Set(records)
  const recordsByResultIndex = new Map<number, Sent>()
  const indexedResults = results.map((result, index) => {
    const serverRecord = getItemData(result)
    return { result, index, serverRecord, key: keyOf(serverRecord) }
  })
  const getUnpairedResults = () =>
    indexedResults.filter(({ result, index }) => !recordsByResultIndex.has(index) && !isInconclusive(result))

  function pairRemainingResults(
    findRecord: (indexedResult: (typeof indexedResults)[number]) => Sent | undefined,
  ): void {
    for (const indexedResult of getUnpairedResults()) {
      const sent = findRecord(indexedResult)
      if (sent && unpairedRecords.delete(sent)) recordsByResultIndex.set(indexedResult.index, sent)
    }
  }

  pairRemainingResults(({ serverRecord: { id }, key }) =>
    isBlank(id)
      ? undefined
      : [...unpairedRecords].find(
          (record) =>
            record.serverIds.some((serverId) => String(serverId) === String(id)) &&
            !isOfOtherResident(key, record),
        ),
  )
  // Accepted results come first, because they contain their record. A refusal may match several.
  for (const isRefused of [false, true]) {
    pairRemainingResults(({ result, serverRecord, key, index }) => {
      if (!key || isFailItem(result) !== isRefused) return undefined
      const recordsWithKey = findRecordsByKey(records, key)
      if (recordsWithKey.length < 2) return recordsWithKey[0]
      const unpairedCandidates = recordsWithKey.filter((record) => unpairedRecords.has(record))
      return keepsOrder ? findMostSimilar(unpairedCandidates, serverRecord, records[index]) : undefined
    })
  }
  // If results are missing, the remaining ones may be out of place.
  if (keepsOrder && results.length >= records.length)
    pairRemainingResults(({ key, index }) => (key ? undefined : records[index]))

  // If one refusal and one record remain, they belong together. If the refusal names another resident, only its reason
  // is used.
  const [remainingResult, ...otherResults] = getUnpairedResults()
  const [remainingRecord] = unpairedRecords
  if (
    remainingResult &&
    remainingRecord &&
    !otherResults.length &&
    unpairedRecords.size === 1 &&
    isFailItem(remainingResult.result)
  ) {
    recordsByResultIndex.set(remainingResult.index, remainingRecord)
    if (isOfOtherResident(remainingResult.key, remainingRecord)) {
      remainingResult.result = { code: '1', failMsg: extractUploadFailMsg(remainingResult.result) }
    }
  }
  return {
    pairs: indexedResults.flatMap(({ result, index }) => {
      const sent = recordsByResultIndex.get(index)
      return sent ? { result, sent } : []
    }),
    unmatched: getUnpairedResults().map(({ result }) => result),
  }
}
