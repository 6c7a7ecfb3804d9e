import { type Ref, ref } from 'vue'
import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { checkForm, type Failure, messagesOf } from '@/forms/checks'
import { showFirstError } from '@/forms/show-first-error'
import { useAppStore } from '@/store/app'
import { hasTakenPlace } from '../form/codes'
import { type VisitKind, visitSource } from '../kind'
import { afterSave } from './after-save'
import { dropDraft } from './draft'
import { VisitRefusal } from './refusal'
import { saveVisit } from './save-visit'
import type { useOpenVisit } from './use-open-visit'

const ASKED_WITHOUT_VISIT = ['residentName', 'certNumId', 'followupDate', 'followupMeth']

const reasonOf = (error: unknown) =>
  error instanceof VisitRefusal ? error.message : `保存失败:${translateError(error)}`

/** `isStillTheSame` settles whose visit it is, and answers whether it can be saved as it stands. */
export function useSaving(
  kind: VisitKind,
  { form, open, history, goOnWith }: ReturnType<typeof useOpenVisit>,
  isStillTheSame: () => Promise<boolean>,
): { root: Ref<HTMLElement | undefined>; save: () => Promise<boolean> } {
  const app = useAppStore()
  /** The element that holds the form. */
  const root = ref<HTMLElement>()

  async function tell(failures: readonly Failure[]): Promise<void> {
    if (!failures.length) $toast('请先确认个人信息')
    else if (kind.tellFailures) await kind.tellFailures(form, failures)
    else $toast(messagesOf(failures).join('\n'))
    await showFirstError(root.value)
  }

  /** Tells the doctor what is missing and shows the first place. */
  function isComplete(): boolean {
    // An outcome that the form doesn't show decides nothing.
    const isMissed = !hasTakenPlace(form.record) && form.shownKeys().includes('visitEffect')
    const rules = kind.rules(form)
    const failures = checkForm(form, rules, isMissed ? ASKED_WITHOUT_VISIT : undefined)
    if (!failures.length && form.record.certNumId) return true
    void tell(failures)
    return false
  }

  async function save(): Promise<boolean> {
    // Who leaves while looking back wants to keep what was being written.
    await history.view()
    if (!(await isStillTheSame()) || !isComplete()) return false
    try {
      const saved = await saveVisit(kind, form, open.value)
      form.fill(saved.given)
      goOnWith(saved)
      dropDraft(visitSource(kind.name), form.record.certNumId)
      $toast(saved.isMerged ? '当日已有随访记录，已更新' : '保存成功')
    } catch (error) {
      console.error('保存随访失败', errorText(error))
      $toast(reasonOf(error))
      return false
    }
    await afterSave(kind, form, open.value.isFirst, app.userInfo)
    await history.read()
    return true
  }

  return { root, save }
}
