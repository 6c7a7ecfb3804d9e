/** Runs the steps that follow a saved visit. If one fails, the others still run. */
import { errorText } from '@/common/errors'
import type { UserInfo } from '@/config/types'
import { deleteFulfilledDueVisits } from '@/database/due-visits'
import { runInTransaction } from '@/database/write-queue'
import type { Form } from '@/forms/types'
import type { VisitKind } from '../kind'
import type { SavedVisit } from './save-visit'
import {
  hasSentSpecialArchive,
  moveSpecialArchiveToTop,
  saveSpecialArchiveFromVisit,
  updateSpecialArchiveIdNumber,
} from './special-archive'

export async function runStepsAfterSave(
  { archive, ...kind }: VisitKind,
  form: Form,
  { isFirst, formerNumber }: Pick<SavedVisit, 'isFirst' | 'formerNumber'>,
  user: UserInfo,
): Promise<void> {
  // Each step is a function, so nothing starts before the loop calls it. The ID number is updated
  // before the archive is saved or moved with the same record. Without `archive`, the last two
  // steps yield a falsy value and do nothing.
  const steps = [
    () => runInTransaction(deleteFulfilledDueVisits),
    () => kind.afterSave?.(form),
    () => archive && formerNumber && updateSpecialArchiveIdNumber(archive, formerNumber, form.record),
    () =>
      archive &&
      !kind.unscheduled &&
      (isFirst && !hasSentSpecialArchive(archive, form.record)
        ? saveSpecialArchiveFromVisit(archive, form.record, user)
        : moveSpecialArchiveToTop(archive, form.record)),
  ]
  for (const step of steps) {
    try {
      // Awaiting inside the `try` catches rejections as well as direct throws, and ends one step
      // before the next begins.
      await step()
    } catch (error) {
      // The promise still resolves, so callers can't tell that a step failed.
      console.error('随访已保存，后续更新失败', errorText(error))
    }
  }
}
