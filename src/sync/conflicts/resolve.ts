/** Asks the doctor about households after a download, and carries out the decisions. */
import { $toast } from '@/common/toast'
import { parseRecord } from '@/records/stored-record'
import type { DuplicateHouseholdConflict } from '../merge/duplicates'
import type { MemberShrinkConflict } from '../merge/types'
import {
  executeFamilyFileDedupeResolution,
  keepFamilyFileMembers,
  overwriteFamilyFileWithServerMembers,
} from './decisions'
import {
  describeDuplicateHouseholds,
  describeMemberShrink,
  FAMILY_MEMBER_SHRINK_CHOICE_USE_SERVER,
} from './questions'
import type { AskAboutConflicts, SyncConflict } from './types'

export interface HouseholdConflicts {
  shrunk: MemberShrinkConflict[]
  duplicate: DuplicateHouseholdConflict[]
}

/** Parts of the final message. Each follows a number. */
const SERVER_DATA_USED_TEXT = '条采用服务器数据'
const LOCAL_DATA_KEPT_TEXT = '条保留本机待重新上传'
const DUPLICATES_RESOLVED_TEXT = '组重复档案已按您的选择处理'

/** Undefined if the decision couldn't be saved. */
type OutcomeText = string | undefined

interface ConflictQuestion {
  conflict: SyncConflict
  settle(key?: string): Promise<OutcomeText>
}

const getTextIfSaved = async (written: Promise<boolean>, outcome: OutcomeText) =>
  (await written) ? outcome : undefined

function createShrinkQuestion(shrunk: MemberShrinkConflict, index: number): ConflictQuestion {
  const serverRecord = parseRecord(shrunk.serverRow.data) ?? {}
  return {
    conflict: describeMemberShrink(shrunk, index),
    settle: (key) =>
      key === FAMILY_MEMBER_SHRINK_CHOICE_USE_SERVER
        ? getTextIfSaved(
            overwriteFamilyFileWithServerMembers(shrunk.localRow, serverRecord),
            SERVER_DATA_USED_TEXT,
          )
        : getTextIfSaved(keepFamilyFileMembers(shrunk.localRow, serverRecord), LOCAL_DATA_KEPT_TEXT),
  }
}

const createDuplicateQuestion = (duplicate: DuplicateHouseholdConflict, index: number): ConflictQuestion => ({
  conflict: describeDuplicateHouseholds(duplicate, index),
  settle: (key) =>
    getTextIfSaved(executeFamilyFileDedupeResolution(duplicate, key), DUPLICATES_RESOLVED_TEXT),
})

function showSummary(outcomes: readonly OutcomeText[]): void {
  const countOutcome = (wanted: OutcomeText) => outcomes.filter((outcome) => outcome === wanted).length
  const resolvedTexts = [SERVER_DATA_USED_TEXT, LOCAL_DATA_KEPT_TEXT, DUPLICATES_RESOLVED_TEXT].flatMap(
    (text) => (countOutcome(text) ? `${countOutcome(text)}${text}` : []),
  )
  const failedCount = countOutcome(undefined)
  const messageParts = [
    resolvedTexts.length && `已按您的选择处理：${resolvedTexts.join('，')}`,
    failedCount && `${failedCount}条没有保存成功，下次同步时会再次询问`,
  ]
  $toast(messageParts.filter(Boolean).join('。'), failedCount ? 'warning' : 'default')
}

export async function resolveFamilyFileMemberShrinkConflicts(
  { shrunk, duplicate }: HouseholdConflicts,
  ask: AskAboutConflicts,
): Promise<void> {
  const questions = [...shrunk.map(createShrinkQuestion), ...duplicate.map(createDuplicateQuestion)]
  if (!questions.length) return
  const pendingDecisions = ask(questions.map(({ conflict }) => conflict))
  const decisions = await pendingDecisions
  // If the doctor has closed the popup without a decision, the next synchronisation asks again.
  if (pendingDecisions && !decisions) return
  if (!decisions) console.warn('没有可用的确认弹窗，按默认项保留本机家庭档案')
  const outcomes: OutcomeText[] = []
  for (const { conflict, settle } of questions) outcomes.push(await settle(decisions?.[conflict.conflictId]))
  if (decisions) showSummary(outcomes)
}
