/** Brings records of one kind to the server. */
import { explainNoAnswer, getBaseAddress } from '@/api/request'
import { errorText, isNetworkError } from '@/common/errors'
import { getLoginInfo } from '@/config/cache'
import { runLongTask } from '@/guards/at-work'
import { NotSentError, platform } from '@/platform'
import { runExclusive } from '@/sync/in-turn'
import { checkDoubtfulRows } from './answers/ask-first'
import { ANSWER_TIMEOUT_MS } from './answers/on-server'
import { summariseUpload, toFailedRecord, type UploadOutcome } from './answers/outcome'
import { saveFailures } from './failures'
import { loadUploadKind, type UploadKindName } from './kinds'
import { omitSentRows, prepareRecords } from './prepare'
import { getRecordStore } from './stores/store'
import { sendRecords } from './transfer'
import type { Inputter, RowId, UploadKind, UploadOptions } from './types'
import { defaultUploadMessages } from './words'

export type { Inputter, UploadKindName, UploadOptions, UploadOutcome }

/**
 * A record that could not leave the device is not in doubt later, so this is found out first. Any answer will do: what
 * is asked for leads elsewhere on some servers.
 */
async function reachServer({ server = 'sysWebUrl' }: UploadKind): Promise<void> {
  const url = getBaseAddress(server)
  await platform.http.request({ url, timeout: ANSWER_TIMEOUT_MS }).catch((error) => {
    // From a network that doesn't lead to an address, mostly nothing comes back at all.
    const isLost = /timeout/.test(errorText(error))
    if (isLost) throw new NotSentError(`request:fail unreachable ${new URL(url).origin}`)
    if (error instanceof NotSentError || isNetworkError(error)) throw error
  })
}

async function send(name: UploadKindName, ids: readonly RowId[], options: UploadOptions) {
  const kind: UploadKind = { ...(await loadUploadKind(name)), ...options.kind }
  const store = getRecordStore(name)
  await reachServer(kind)
  const findings = await checkDoubtfulRows(name, kind, ids, options)
  const asked = await store.read(ids, kind)
  const entries = omitSentRows(asked, findings, ids.length === 1)
  const { records, held } = prepareRecords(kind, entries, findings)
  // The reason of a refusal stays until the next answer; any other one no longer holds.
  const free = records.filter(({ row }) => row.reason && row.uploadStatus !== '上传失败')
  await store.setReasons([...held, ...free.map(({ row }) => ({ row, reason: '' }))])

  const leftOut = asked.length - entries.length
  const known = findings.filter(({ why, found, reason }) => why === 'new' && found && !reason).length
  return { kind, records, held, leftOut, known, done: await sendRecords(name, kind, records, options) }
}

async function conclude(
  name: UploadKindName,
  ids: readonly RowId[],
  { kind, records, held, leftOut, known, done }: Awaited<ReturnType<typeof send>>,
  options: UploadOptions,
): Promise<UploadOutcome> {
  const notes = [
    ...(known ? [`${known}位居民在服务器上已有档案，已与本机的合并`] : []),
    ...(leftOut ? [`${leftOut}条此前已上传且没有修改，未重复上传`] : []),
    ...((await kind.finish?.(done.answers, options)) ?? []),
  ]
  const words = { ...defaultUploadMessages, ...kind.words }
  const { refused, missing, ...outcome } = summariseUpload(records, held, done, words, notes)
  await getRecordStore(name).setReasons(missing)
  const waiting = new Set(done.unsent.map(({ id }) => id))
  const treated = ids.filter((id) => !waiting.has(id))
  if (!options.silent) saveFailures(name, treated, refused)
  return outcome
}

async function uploadRows(
  name: UploadKindName,
  ids: readonly RowId[],
  options: UploadOptions,
): Promise<UploadOutcome> {
  const none = async (message: string, isOffline = false): Promise<UploadOutcome> => {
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
  if (!account || !passwordMd5) return none('用户信息缺失，请重新登录')
  try {
    // Nobody waits until the doctor has answered what an earlier upload asks.
    // On a shared tablet another doctor may log in before the server has answered.
    const sender = { account, pwd: passwordMd5 }
    return await conclude(
      name,
      ids,
      await runExclusive(() => send(name, ids, { ...options, sender })),
      options,
    )
  } catch (error) {
    console.error('上传失败', error)
    const reason = explainNoAnswer(error)
    return isNetworkError(error) ? none(reason, true) : none(`出错了,${reason}`)
  }
}

/** Resolves when everything is written, and never fails. A restart before that would lose what the server has answered. */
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
