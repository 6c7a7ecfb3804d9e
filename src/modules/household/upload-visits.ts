/** Uploads the unsent visits of whole households, one kind after another. */
import { translateError } from '@/common/errors'
import { buildTypeCondition } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { buildResidentsCondition } from '@/database/residents'
import type { FurtherUpload } from '@/lists/types'
import { platform } from '@/platform'
import { recordKinds } from '@/records/kinds'
import type { FailedRecord, Inputter } from '@/upload/types'
import { uploadRecords } from '@/upload/upload'
import { getVisitRecordKind, type VisitKindName, visitKindNames } from '@/visits/kind'
import { extractFamilyCertNumIds, type HouseholdRow } from './list-rows'
import { isVisitAllowed } from './members/visits'
import { MADE_VISIT_CONDITION, UNSENT_VISIT_CONDITION } from './visit-status'

/**
 * The ids are enough for `uploadRecords`; only the ids are selected from the tables.
 */
interface UnsentVisitsOfKind {
  kind: VisitKindName
  visits: { id: number }[]
}

/** Finds the unsent visits of all household members. Kinds without any are left out. */
export async function collectPendingFamilyFollowUp(
  rows: readonly HouseholdRow[],
): Promise<UnsentVisitsOfKind[]> {
  // `idNumbers` is the single parameter of each query below, bound as a whole list.
  const idNumbers = extractFamilyCertNumIds(rows)
  const findUnsentVisits = (kind: VisitKindName) => {
    const { table, type } = getVisitRecordKind(kind)
    // Refused visits count as unsent, so a repeated upload tries them again. Due visits that
    // nobody has made, and deleted ones, are left out.
    return sqlModel<{ id: number }>(
      `SELECT id FROM ${table}
       WHERE ${buildResidentsCondition()} AND ${UNSENT_VISIT_CONDITION} AND ${MADE_VISIT_CONDITION} AND ${buildTypeCondition(type)} ORDER BY id`,
      [idNumbers],
    )
  }
  // `Promise.all` keeps the order of `visitKindNames` whichever query ends first, and the upload
  // follows that order. Kinds without permission are dropped before they are queried.
  const visitsByKind = await Promise.all(
    visitKindNames
      .filter(isVisitAllowed)
      .map(async (kind) => ({ kind, visits: await findUnsentVisits(kind) })),
  )
  return visitsByKind.filter(({ visits }) => visits.length > 0)
}

export interface FamilyFollowUpUploadSummary {
  total: number
  success: number
  fail: number
  /** Nothing was sent, because the device has no network. */
  offline: boolean
  /** The connection broke during the upload. The remaining kinds weren't sent. */
  networkError: boolean
  /**
   * Visits of the kinds that were never started after a break. They aren't part of `fail`.
   */
  skipped: number
  failList: (Pick<FailedRecord, 'residentName' | 'reason'> & { label: string })[]
}

/**
 * Sends one kind at a time and adds up the results. Refusals and failures don't stop the loop;
 * only a lost connection does.
 */
export async function uploadFamilyFollowUp(
  visitsByKind: readonly UnsentVisitsOfKind[],
  inputter?: Inputter,
): Promise<FamilyFollowUpUploadSummary> {
  const total = visitsByKind.reduce((sum, { visits }) => sum + visits.length, 0)
  const summary: FamilyFollowUpUploadSummary = {
    total,
    success: 0,
    fail: 0,
    skipped: 0,
    offline: false,
    networkError: false,
    failList: [],
  }
  // Returns before any request. All visits count as failed, but `failList` stays empty, as none
  // has a reason of its own.
  if (platform.runtime.networkType() === 'none') return { ...summary, fail: total, offline: true }
  for (const { kind, visits } of visitsByKind) {
    // Keeps looping after a break just to count what is left, so that the message can give the
    // full number of unsent visits.
    if (summary.networkError) {
      summary.skipped += visits.length
      continue
    }
    // Must be awaited within the loop: `isOffline` of this kind decides whether the next one is
    // sent.
    const { written, fail, failed, isOffline } = await uploadRecords(kind, visits, { inputter })
    summary.success += written
    summary.fail += fail
    summary.networkError = isOffline
    // The label is added here because the list mixes visits of several kinds.
    summary.failList.push(...failed.map((record) => ({ ...record, label: recordKinds[kind].name })))
  }
  return summary
}

/**
 * With 8 failures, the dialog lists 6 and adds a line that gives the total of 8.
 */
const SHOWN_FAILURE_LIMIT = 6

/**
 * Doesn't wait for the answer, so the upload finishes while the dialog is still open.
 */
const showMessage = (title: string, ...lines: string[]): void =>
  void platform.feedback.ask({ title, content: lines.join('\n'), confirm: '知道了', cancel: false })

/**
 * If uploads failed, shows why in a dialog that stays until the doctor closes it, and returns an empty text. If none
 * failed, returns the text for a toast.
 */
function showSummary(summary: FamilyFollowUpUploadSummary): string {
  const { total, success, fail, skipped, failList } = summary
  const retryHint = '请连接网络后重新上传。'
  if (summary.offline) showMessage('网络异常', `当前网络不可用，${total}条随访未上传。`, retryHint)
  else if (summary.networkError) {
    // For example, 1 sent, 1 failed and 2 skipped reads as 1 uploaded and 3 not uploaded.
    const countText = `已上传${success}条，${fail + skipped}条未上传。`
    // The last failure comes from the latest kind that had any. `slice` yields an empty list if
    // there are none, and the line is then left out.
    const lastReason = failList.slice(-1).map(({ reason }) => `原因：${reason}`)
    showMessage('网络异常', '上传过程中网络中断。', countText, retryHint, ...lastReason)
  } else if (failList.length)
    showMessage(
      `随访上传：成功${success}条，失败${fail}条`,
      ...failList
        .slice(0, SHOWN_FAILURE_LIMIT)
        .map(
          ({ residentName, label, reason }) =>
            `${residentName || '未知居民'}（${label}）：${reason || '未知原因'}`,
        ),
      ...(failList.length > SHOWN_FAILURE_LIMIT ? [`...等共${failList.length}条失败`] : []),
    )
  else return `随访上传完成：成功${success}条，失败${fail}条`
  return ''
}

export const visitsUpload: FurtherUpload<HouseholdRow> = {
  label: '随访上传',
  hint: '请先勾选需要上传的家庭档案!',
  // Returns undefined if there is something to send. A failed query also becomes a refusal text
  // instead of an exception.
  async refusal(rows) {
    try {
      const visitsByKind = await collectPendingFamilyFollowUp(rows)
      if (visitsByKind.length) return undefined
      return `所选家庭暂无待上传的随访数据${isVisitAllowed('copd') ? '' : '（已跳过慢阻肺）'}`
    } catch (error) {
      return `查询待上传随访失败：${translateError(error)}`
    }
  },
  // Queries the visits again instead of relying on an earlier `refusal`, so it sends what is
  // unsent now. Errors end up in the message, so callers needn't catch them.
  async send(rows, inputter) {
    try {
      const summary = await uploadFamilyFollowUp(await collectPendingFamilyFollowUp(rows), inputter)
      return { message: showSummary(summary) }
    } catch (error) {
      return { message: `随访上传失败：${translateError(error)}` }
    }
  },
}
