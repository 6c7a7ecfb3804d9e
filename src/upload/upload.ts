/** Sends records to the platform and writes back what it answers. */
import { translateError } from '@/common/errors'
import { isBlank } from '@/common/values'
import { getLoginInfo } from '@/config/cache'
import { updateUnjournaled } from '@/database/unjournaled'
import { platform } from '@/platform'
import { expectAnswers, forgetUnanswered } from '@/sync/unanswered'
import { kinds, type UploadKind } from './kinds'
import { readRecords } from './records'
import { adaptUploadResult, extractUploadFailMsg, isFailItem, type UploadResultItem } from './results'
import { settleUnanswered } from './settle-unanswered'
import { type SentRecord, writeBack } from './write-back'

export type { UploadKind }

export interface UploadOutcome {
  success: number
  fail: number
  /** What to tell the doctor: the counts, or why nothing was uploaded. Nobody else tells it. */
  message: string
}

/** Who enters the records on the platform. */
export interface Inputter {
  inputter: string
  inputterId: string
}

const NO_RESULTS = '服务器没有返回上传结果，记录仍为“未上传”'

export function buildUnmatchedFailMsgToastText(reasons: readonly string[]): string {
  const texts = reasons.filter(Boolean)
  if (!texts.length) return ''
  return `失败原因：${texts.slice(0, 2).join('；')}${texts.length > 2 ? `（共${texts.length}条）` : ''}`
}

/** Without results the message says why. */
async function send(
  kind: UploadKind,
  records: readonly SentRecord[],
): Promise<{ results: UploadResultItem[]; message: string }> {
  const { deviceId } = await platform.runtime.systemInfo()
  const forms = records.map(({ form }) => form)
  let failure = ''
  const tell = (text: string) => {
    failure = text
  }
  const reply = await kinds[kind].send({ [kinds[kind].list]: forms, deviceId }, { tell })
  const { resultList, msg } = adaptUploadResult(reply)
  return { results: resultList, message: failure || msg || NO_RESULTS }
}

const isNew = ({ form }: SentRecord) => isBlank(form.id)

async function run(
  name: UploadKind,
  ids: readonly number[],
  inputter: Inputter | undefined,
): Promise<UploadOutcome> {
  const kind = kinds[name]
  const unclear = await settleUnanswered(name, ids)
  const { records: stored, held } = await readRecords(kind, ids, unclear)
  // A record that the platform knows keeps who entered it.
  const records = stored.map((record) =>
    isNew(record) ? { ...record, form: { ...record.form, ...inputter } } : record,
  )
  await updateUnjournaled(kind.table, held)
  const reasons = held.map(({ reason }) => reason)
  if (!records.length) return summarise({ success: 0, fail: held.length, reasons })

  await expectAnswers(
    kind.table,
    records.filter(isNew).map(({ id }) => id),
  )
  const { results, message } = await send(name, records)
  if (!results.length) return { success: 0, fail: ids.length, message }
  const written = await writeBack(kind, results, records)
  forgetUnanswered(kind.table, written.answered)
  return summarise({
    success: written.success,
    fail: written.fail + held.length,
    unmatched: written.unmatchedCount,
    missing: records.length - results.length,
    // A row that is refused may leave the list that the doctor looks at.
    reasons: [...reasons, ...results.filter(isFailItem).map(extractUploadFailMsg)],
  })
}

interface Counts {
  success: number
  fail: number
  /** Results without a row. */
  unmatched?: number
  /** Rows without a result. */
  missing?: number
  /** Of failures. */
  reasons: readonly string[]
}

function summarise({ success, fail, unmatched = 0, missing = 0, reasons }: Counts): UploadOutcome {
  const message = [
    `成功：${success}条，失败：${fail}条`,
    unmatched && `另有${unmatched}条无法对位本地记录（状态未回写，请先同步核对，勿重复上传）`,
    missing > 0 && `${missing}条没有收到结果，仍为“未上传”`,
    buildUnmatchedFailMsgToastText([...new Set(reasons)]),
  ]
  return { success, fail, message: message.filter(Boolean).join('，') }
}

async function uploadRows(
  kind: UploadKind,
  ids: readonly number[],
  inputter: Inputter | undefined,
): Promise<UploadOutcome> {
  const { account, passwordMd5 } = getLoginInfo()
  const none = (message: string) => ({ success: 0, fail: ids.length, message })
  if (!account || !passwordMd5) return none('用户信息缺失，请重新登录')
  try {
    return await run(kind, ids, inputter)
  } catch (error) {
    console.error('上传失败', error)
    return none(`出错了,${translateError(error)}`)
  }
}

let latest: Promise<unknown> = Promise.resolve()

/**
 * Resolves when everything is written, and never fails. One upload at a time: whoever leaves a list and comes back
 * could send a record a second time before the platform has said what it calls it.
 */
export function uploadKind(
  kind: UploadKind,
  rows: readonly { id: number }[],
  inputter?: Inputter,
): Promise<UploadOutcome> {
  const ids = rows.map(({ id }) => id)
  const outcome = latest.then(() => uploadRows(kind, ids, inputter))
  latest = outcome
  return outcome
}
