import { explainMissingReply, getBaseAddress } from '@/api/request'
import { errorText, isNetworkError } from '@/common/errors'
import { getLoginInfo } from '@/config/cache'
import { runLongTask } from '@/guards/app-busy'
import { NotSentError, platform } from '@/platform'
import { runExclusive } from '@/sync/run-exclusive'
import { saveFailures } from './failures'
import { loadUploadKind, type UploadKindName } from './kinds'
import { defaultUploadMessages } from './messages'
import { omitUploadedRows, prepareRecords } from './prepare'
import { checkDoubtfulRows } from './results/check-doubtful-rows'
import { summariseUpload, toFailedRecord, type UploadOutcome } from './results/outcome'
import { REPLY_TIMEOUT_MS } from './results/server-findings'
import { getRecordStore } from './stores/store'
import { sendRecords } from './transfer'
import type { Inputter, RowId, UploadKind, UploadOptions } from './types'

export type { Inputter, UploadKindName, UploadOptions, UploadOutcome }

/**
 * Throws if the server can't be reached. Without this check, the records would count as unanswered, although they never
 * left the device. Any HTTP reply will do, because some servers redirect this address.
 */
async function checkServerReachable({ server = 'sysWebUrl' }: UploadKind): Promise<void> {
  const url = getBaseAddress(server)
  await platform.http.request({ url, timeout: REPLY_TIMEOUT_MS }).catch((error) => {
    // In the wrong network, a request usually times out instead of failing at once.
    const isTimeout = /timeout/.test(errorText(error))
    if (isTimeout) throw new NotSentError(`request:fail unreachable ${new URL(url).origin}`)
    if (error instanceof NotSentError || isNetworkError(error)) throw error
  })
}

async function checkAndSendRecords(name: UploadKindName, ids: readonly RowId[], options: UploadOptions) {
  const kind: UploadKind = { ...(await loadUploadKind(name)), ...options.kind }
  const store = getRecordStore(name)
  await checkServerReachable(kind)
  const findings = await checkDoubtfulRows(name, kind, ids, options)
  const storedEntries = await store.read(ids, kind)
  const entriesToSend = omitUploadedRows(storedEntries, findings, ids.length === 1)
  const { records, heldBackRows } = prepareRecords(kind, entriesToSend, findings)
  // A refusal's reason stays until the next result. All other reasons are outdated now.
  const recordsWithOutdatedReason = records.filter(({ row }) => row.reason && row.uploadStatus !== '上传失败')
  await store.setReasons([
    ...heldBackRows,
    ...recordsWithOutdatedReason.map(({ row }) => ({ row, reason: '' })),
  ])

  const skippedCount = storedEntries.length - entriesToSend.length
  const mergedCount = findings.filter(({ why, found, reason }) => why === 'new' && found && !reason).length
  return {
    kind,
    records,
    heldBackRows,
    skippedCount,
    mergedCount,
    transfer: await sendRecords(name, kind, records, options),
  }
}

async function finishUpload(
  name: UploadKindName,
  ids: readonly RowId[],
  {
    kind,
    records,
    heldBackRows,
    skippedCount,
    mergedCount,
    transfer,
  }: Awaited<ReturnType<typeof checkAndSendRecords>>,
  options: UploadOptions,
): Promise<UploadOutcome> {
  const notes = [
    ...(mergedCount ? [`${mergedCount}位居民在服务器上已有档案，已与本机的合并`] : []),
    ...(skippedCount ? [`${skippedCount}条此前已上传且没有修改，未重复上传`] : []),
    ...((await kind.finish?.(transfer.matchedResults, options)) ?? []),
  ]
  const messages = { ...defaultUploadMessages, ...kind.words }
  const { failuresForNotice, rowsWithoutResult, ...outcome } = summariseUpload(
    records,
    heldBackRows,
    transfer,
    messages,
    notes,
  )
  await getRecordStore(name).setReasons(rowsWithoutResult)
  const unsentIds = new Set(transfer.unsent.map(({ id }) => id))
  const processedIds = ids.filter((id) => !unsentIds.has(id))
  if (!options.silent) saveFailures(name, processedIds, failuresForNotice)
  return outcome
}

async function uploadRows(
  name: UploadKindName,
  ids: readonly RowId[],
  options: UploadOptions,
): Promise<UploadOutcome> {
  const createFailedOutcome = async (message: string, isOffline = false): Promise<UploadOutcome> => {
    const entries = await loadUploadKind(name)
      .then((kind) => getRecordStore(name).read(ids, kind))
      .catch(() => [])
    const failed = entries.map(({ row }) => toFailedRecord({ row, reason: message }))
    return {
      success: 0,
      written: 0,
      fail: ids.length,
      isAnswered: false,
      isOffline,
      isInDoubt: false,
      failed,
      notes: [],
      message,
    }
  }
  const { account, passwordMd5 } = getLoginInfo()
  if (!account || !passwordMd5) return createFailedOutcome('用户信息缺失，请重新登录')
  try {
    // Keeps this login for the whole upload, because another doctor may log in on a shared tablet meanwhile.
    const sender = { account, pwd: passwordMd5 }
    // `finishUpload` may wait for the doctor, so it stays outside of `runExclusive` and blocks no other upload.
    return await finishUpload(
      name,
      ids,
      await runExclusive(() => checkAndSendRecords(name, ids, { ...options, sender })),
      options,
    )
  } catch (error) {
    console.error('上传失败', error)
    const reason = explainMissingReply(error)
    return isNetworkError(error) ? createFailedOutcome(reason, true) : createFailedOutcome(`出错了,${reason}`)
  }
}

/** Never rejects. `runLongTask` keeps the application from restarting before all results are stored. */
export const uploadRecords = (
  name: UploadKindName,
  rows: readonly { id: RowId }[],
  options: UploadOptions = {},
): Promise<UploadOutcome> =>
  runLongTask(() =>
    uploadRows(
      name,
      rows.map(({ id }) => id),
      options,
    ),
  )
