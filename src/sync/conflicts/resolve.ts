/** Asks about the households that a download left open, and does what the doctor says. */
import { $toast } from '@/common/toast'
import { parseRecord } from '@/records/stored'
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

/** What the doctor is told, with a number before it. */
const BY_SERVER = '条采用服务器数据'
const BY_DEVICE = '条保留本机待重新上传'
const ONE_KEPT = '组重复档案已按您的选择处理'

/** Nothing when the device could not keep the decision. */
type Outcome = string | undefined

interface OpenQuestion {
  conflict: SyncConflict
  settle(key?: string): Promise<Outcome>
}

const whenKept = async (written: Promise<boolean>, outcome: Outcome) =>
  (await written) ? outcome : undefined

function askAboutShrunk(shrunk: MemberShrinkConflict, index: number): OpenQuestion {
  const server = parseRecord(shrunk.serverRow.data) ?? {}
  return {
    conflict: describeMemberShrink(shrunk, index),
    settle: (key) =>
      key === FAMILY_MEMBER_SHRINK_CHOICE_USE_SERVER
        ? whenKept(overwriteFamilyFileWithServerMembers(shrunk.localRow, server), BY_SERVER)
        : whenKept(keepFamilyFileMembers(shrunk.localRow, server), BY_DEVICE),
  }
}

const askAboutDuplicate = (duplicate: DuplicateHouseholdConflict, index: number): OpenQuestion => ({
  conflict: describeDuplicateHouseholds(duplicate, index),
  settle: (key) => whenKept(executeFamilyFileDedupeResolution(duplicate, key), ONE_KEPT),
})

function report(outcomes: readonly Outcome[]): void {
  const count = (wanted: Outcome) => outcomes.filter((outcome) => outcome === wanted).length
  const done = [BY_SERVER, BY_DEVICE, ONE_KEPT].flatMap((text) =>
    count(text) ? `${count(text)}${text}` : [],
  )
  const failed = count(undefined)
  const texts = [
    done.length && `已按您的选择处理：${done.join('，')}`,
    failed && `${failed}条没有保存成功，下次同步时会再次询问`,
  ]
  $toast(texts.filter(Boolean).join('。'), failed ? 'warning' : 'default')
}

export async function resolveFamilyFileMemberShrinkConflicts(
  { shrunk, duplicate }: HouseholdConflicts,
  ask: AskAboutConflicts,
): Promise<void> {
  const questions = [...shrunk.map(askAboutShrunk), ...duplicate.map(askAboutDuplicate)]
  if (!questions.length) return
  const answer = ask(questions.map(({ conflict }) => conflict))
  const picks = await answer
  // Whoever has left without an answer is asked again after the next synchronisation.
  if (answer && !picks) return
  if (!picks) console.warn('没有可用的确认弹窗，按默认项保留本机家庭档案')
  const outcomes: Outcome[] = []
  for (const { conflict, settle } of questions) outcomes.push(await settle(picks?.[conflict.conflictId]))
  if (picks) report(outcomes)
}
