/** Asks the doctor about households after a download, and carries out the decisions. */
import { $toast } from '@/common/toast'
import { parseRecord } from '@/records/stored-record'
import type { DuplicateHouseholdConflict } from '../merge/duplicates'
import type { MemberShrinkConflict } from '../merge/types'
import {
  executeFamilyFileDedupeResolution,
  keepLocalMembers,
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

/**
 * Pairs what the doctor sees with the action that follows. `settle` writes to the database, so it
 * may only be called once the decision is known.
 */
interface ConflictQuestion {
  conflict: SyncConflict
  settle(key?: string): Promise<OutcomeText>
}

const getTextIfSaved = async (whenSaved: Promise<boolean>, outcomeText: OutcomeText) =>
  (await whenSaved) ? outcomeText : undefined

/**
 * An unreadable server row counts as an empty record. The decision functions then rely on the last
 * server record alone.
 */
function createMemberShrinkQuestion(shrinkConflict: MemberShrinkConflict, index: number): ConflictQuestion {
  const serverRecord = parseRecord(shrinkConflict.serverRow.data) ?? {}
  return {
    conflict: describeMemberShrink(shrinkConflict, index),
    // A missing or unknown key takes the branch that removes no members.
    settle: (key) =>
      key === FAMILY_MEMBER_SHRINK_CHOICE_USE_SERVER
        ? getTextIfSaved(
            overwriteFamilyFileWithServerMembers(shrinkConflict.localRow, serverRecord),
            SERVER_DATA_USED_TEXT,
          )
        : getTextIfSaved(keepLocalMembers(shrinkConflict.localRow, serverRecord), LOCAL_DATA_KEPT_TEXT),
  }
}

const createDuplicateQuestion = (
  duplicateConflict: DuplicateHouseholdConflict,
  index: number,
): ConflictQuestion => ({
  conflict: describeDuplicateHouseholds(duplicateConflict, index),
  // The key isn't checked here, because an unmatched one makes the called function keep the
  // suggested household.
  settle: (key) =>
    getTextIfSaved(executeFamilyFileDedupeResolution(duplicateConflict, key), DUPLICATES_RESOLVED_TEXT),
})

/**
 * Outcomes are counted by comparing their texts, so the three texts have to differ from each
 * other. For two households taken from the server and one failure, the message is
 * "已按您的选择处理：2条采用服务器数据。1条没有保存成功，下次同步时会再次询问", shown as a warning.
 */
function showOutcomeSummary(outcomes: readonly OutcomeText[]): void {
  const countOutcome = (wanted: OutcomeText) => outcomes.filter((outcome) => outcome === wanted).length
  const resolvedTexts = [SERVER_DATA_USED_TEXT, LOCAL_DATA_KEPT_TEXT, DUPLICATES_RESOLVED_TEXT].flatMap(
    (text) => (countOutcome(text) ? `${countOutcome(text)}${text}` : []),
  )
  const failedCount = countOutcome(undefined)
  // A count of 0 is falsy, so `filter(Boolean)` drops its part.
  const messageParts = [
    resolvedTexts.length && `已按您的选择处理：${resolvedTexts.join('，')}`,
    failedCount && `${failedCount}条没有保存成功，下次同步时会再次询问`,
  ]
  $toast(messageParts.filter(Boolean).join('。'), failedCount ? 'warning' : 'default')
}

export async function resolveFamilyFileMemberShrinkConflicts(
  { shrunk, duplicate }: HouseholdConflicts,
  askAboutConflicts: AskAboutConflicts,
): Promise<void> {
  // Indexes start at 0 for each kind. The IDs still differ, thanks to their prefixes.
  const questions = [...shrunk.map(createMemberShrinkQuestion), ...duplicate.map(createDuplicateQuestion)]
  if (!questions.length) return
  // Kept without awaiting, because two cases have to be told apart: no promise means that there is
  // no popup, while a promise of undefined means that the doctor closed it.
  const pendingDecisions = askAboutConflicts(questions.map(({ conflict }) => conflict))
  const decisions = await pendingDecisions
  // If the doctor has closed the popup without a decision, the next synchronisation asks again.
  if (pendingDecisions && !decisions) return
  // Without a popup, every question is settled with its default: shrunk households keep their
  // local members, and of duplicates the suggested one stays while the others are soft-deleted. No
  // summary is shown then.
  if (!decisions) console.warn('没有可用的确认弹窗，按默认项保留本机家庭档案')
  const outcomes: OutcomeText[] = []
  // Settles one household after another, so that the writes for one end before the next begin. A
  // failed save adds undefined to the outcomes, and the loop goes on.
  for (const { conflict, settle } of questions) outcomes.push(await settle(decisions?.[conflict.conflictId]))
  if (decisions) showOutcomeSummary(outcomes)
}
