/** Sends records in batches, and stores the results of each batch before sending the next one. */
import { type FailureReason, mayHaveReachedServer } from '@/api/request'
import { isBlank, toText } from '@/common/values'
import { businessTables } from '@/database/business-tables'
import { platform } from '@/platform'
import { type RecordKind, recordKinds } from '@/records/kinds'
import { withLocalKeys, withServerKeys } from '@/records/server-keys'
import { isPicture, type StoredRecord } from '@/records/stored-record'
import { releaseDoubtfulRows } from '@/sync/doubt-reasons'
import { saveUploadAttempts, type UploadAttempt } from '@/sync/upload-attempts'
import { splitIntoBatches } from './batches'
import type { UploadKindName } from './kinds'
import { defaultUploadMessages } from './messages'
import { pairUploadResults } from './results/pairing'
import {
  adaptUploadResult,
  extractUploadFailMsg,
  getItemData,
  isFailItem,
  isInconclusive,
  omitDuplicateResults,
  shortenReason,
  type UploadResultItem,
} from './results/results'
import { getRecordStore } from './stores/store'
import type { FailedRow, MatchedResult, SentRecord, UploadKind, UploadOptions } from './types'

/**
 * `why` decides whether the records may still have reached the server, and `message` is the text
 * for the user.
 */
interface RequestFailure {
  why: FailureReason
  message: string
}

/**
 * After a failure this still contains everything that the earlier batches achieved.
 */
export interface TransferResult {
  results: UploadResultItem[]
  matchedResults: MatchedResult[]
  /** Results that couldn't be assigned to a record. */
  unmatchedCount: number
  /** Rows to which the server assigned the identifier of another row. */
  clashing: FailedRow[]
  /** The records of the failed request and of all later ones. */
  unsent: readonly SentRecord[]
  /**
   * Missing if each batch got a usable answer, even if single records in it were refused.
   */
  failure?: RequestFailure
}

/**
 * Returns the results if at least one of them is conclusive, otherwise a failure. An empty list is
 * a failure too, since `every` is true for it.
 */
async function uploadBatch(
  kind: UploadKind,
  items: readonly StoredRecord[],
  options: UploadOptions,
): Promise<UploadResultItem[] | RequestFailure> {
  const { deviceId } = await platform.runtime.systemInfo()
  // `deviceId` is left out only for an explicit `false`. Where names coincide, the later part
  // wins, so `beside` can replace what `sender` contains.
  const requestBody = {
    [kind.list]: items,
    ...(options.deviceId !== false && { deviceId }),
    ...options.sender,
    ...kind.beside?.(options),
  }
  // Remains like this if the request itself reports no failure but its answer is of no use.
  let failure: RequestFailure = { why: 'unclear', message: '' }
  const onFailure = (message: string, why: FailureReason) => {
    failure = { why, message: shortenReason(message) }
  }
  const { resultList, msg } = adaptUploadResult(await kind.send(requestBody, { tell: onFailure }))
  const normalizedResults = kind.readResult ? resultList.map(kind.readResult) : resultList
  const results = omitDuplicateResults(normalizedResults, items.length)
  if (!results.every(isInconclusive)) return results
  const { noResults } = { ...defaultUploadMessages, ...kind.words }
  const reasonInResults = results.map(extractUploadFailMsg).find(Boolean)
  // The first text that isn't empty wins: that of the request, a reason in the results, the
  // message of the whole answer, then the kind's own wording or the default.
  return { ...failure, message: failure.message || reasonInResults || msg || noResults }
}

/**
 * Marks the records as unanswered. Returns a function that restores the former marks, for requests that never left the
 * device.
 */
async function saveAttempts(
  name: UploadKindName,
  { fields = [] }: UploadKind,
  records: readonly SentRecord[],
): Promise<() => Promise<void>> {
  const { table }: RecordKind = recordKinds[name]
  // The caller gets a function in this case too, so it can restore the marks without asking
  // whether any were made.
  if (!table || !businessTables[table].keepsServerData) return async () => {}
  const serverAddress = toText(platform.storage.get('sysWebUrl'))
  const attempts = records.map(
    ({ id, row: { certNumId, followupDate, divisionId }, form }): UploadAttempt => {
      // The form comes last, so its values replace those of the columns. Pictures are left out of
      // what is noted as sent.
      const sentValues = Object.entries({ certNumId, followupDate, ...form }).filter(
        ([, value]) => !isPicture(value),
      )
      return {
        ...{ id: Number(id), kind: name, fields, sent: Object.fromEntries(sentValues) },
        ...{ server: serverAddress, divisionId: toText(divisionId) },
      }
    },
  )
  return saveUploadAttempts(table, attempts)
}

/** False if a new record was accepted without an identifier, because another upload could duplicate it. */
const isOutcomeCertain = ({ ifUnanswered }: UploadKind, { result, sent }: MatchedResult) =>
  !sent.isNew || ifUnanswered === 'send-again' || isFailItem(result) || !isBlank(getItemData(result).id)

/**
 * Batches go one after the other, and the first failure ends the transfer. For each batch the
 * marks are saved before the request, so they exist even if the app is closed while waiting for
 * the answer.
 */
export async function sendRecords(
  name: UploadKindName,
  kind: UploadKind,
  records: readonly SentRecord[],
  options: UploadOptions,
): Promise<TransferResult> {
  const { table }: RecordKind = recordKinds[name]
  const releaseFromDoubt = async (sentRecords: readonly SentRecord[]) => {
    const ids = sentRecords.map(({ id }) => Number(id))
    if (table) await releaseDoubtfulRows(table, ids)
  }
  // The inputter is set on new records, and on existing ones only with `replacesInputter`.
  // `toItem` works with local keys, so the server's keys are put in last.
  const createRequestItem = (sent: SentRecord) => {
    const form = sent.isNew || options.replacesInputter ? { ...sent.form, ...options.inputter } : sent.form
    // Earlier versions stored records under the server's keys.
    const localForm = withLocalKeys(name, form)
    return { sent, item: withServerKeys(name, kind.toItem?.(localForm, sent.row) ?? localForm) }
  }

  const transfer: TransferResult = {
    results: [],
    matchedResults: [],
    unmatchedCount: 0,
    clashing: [],
    unsent: records,
  }
  // Items are built before splitting because the batches are measured by what is really sent. Each
  // one travels with its record, which keeps the two in step.
  for (const batch of splitIntoBatches(records.map(createRequestItem), ({ item }) => item)) {
    const sentRecords = batch.map((one) => one.sent)
    const restoreFormerAttempts = await saveAttempts(name, kind, sentRecords)
    const requestItems = batch.map(({ item }) => item)
    const resultsOrFailure = await uploadBatch(kind, requestItems, options)
    if (!Array.isArray(resultsOrFailure)) {
      // If the server may have received the batch, the new marks must stay, because the records
      // could already be stored there.
      if (!mayHaveReachedServer(resultsOrFailure.why)) await restoreFormerAttempts()
      return { ...transfer, failure: resultsOrFailure }
    }
    // Pairing and the stores expect local keys, so the answers are translated first.
    const results = resultsOrFailure.map((result) => ({
      ...result,
      data: withLocalKeys(name, getItemData(result)),
    }))
    const { pairs, unmatched } = pairUploadResults(results, sentRecords, kind.keyOf, kind.keepsOrder)
    const clashingRows = await getRecordStore(name).write(kind, pairs)
    const clashingIds = new Set(clashingRows.map(({ row }) => row.id))
    // A record stays in doubt if its row clashes with another one, or if it is new and was
    // accepted without an identifier, unless its kind may simply be sent again.
    await releaseFromDoubt(
      pairs
        .filter((pair) => isOutcomeCertain(kind, pair))
        .flatMap((pair) => (clashingIds.has(pair.sent.id) ? [] : pair.sent)),
    )
    const acceptedRecords = pairs.filter(({ result }) => !isFailItem(result)).map((pair) => pair.sent)
    // The server may have stored only a part of these records, so they stay marked as unanswered.
    if (kind.confirmed) await saveAttempts(name, kind, acceptedRecords)
    // A batch with one usable result can contain inconclusive ones as well, which aren't reported
    // as results.
    transfer.results.push(...results.filter((result) => !isInconclusive(result)))
    transfer.matchedResults.push(...pairs)
    transfer.unmatchedCount += unmatched.length
    transfer.clashing.push(...clashingRows)
    // Relies on the batches following the order of `records`. With 5 records and a first batch of
    // 2, 3 remain unsent and the progress is 2.
    transfer.unsent = transfer.unsent.slice(batch.length)
    options.onProgress?.(records.length - transfer.unsent.length)
  }
  if (transfer.unmatchedCount) {
    console.warn(
      `[上传回写] ${transfer.unmatchedCount} 条服务端结果无法对位本地行（业务键缺失或同键歧义），状态未回写；请先执行一次数据同步核对后再处理，勿直接重复上传（重复上传会在服务端产生重复记录）`,
    )
  }
  return transfer
}
