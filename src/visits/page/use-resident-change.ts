/**
 * What becomes of an open visit when the doctor names another resident. Nobody gets the values of somebody else: the
 * other resident's visit begins with their own last one.
 */
import { type Ref, watch } from 'vue'
import { buildChangeSignature } from '@/common/change-signature'
import { isSameIdNumber } from '@/common/id-card'
import type { Form, FormRecord } from '@/forms/types'
import { platform } from '@/platform'
import { findArchive } from '@/records/archive'
import { isAboutThePerson, personIn } from '../form/resident-fields'
import type { OpenVisit } from './save-visit'

interface Named {
  residentName: string
  certNumId: string
}

interface ResidentChange {
  form: Form
  open: Ref<OpenVisit>
  /** Puts a new visit of this resident into the form. */
  beginAgain: (resident: Named) => Promise<void>
}

/** The form may still have the former name beside a number that was typed a moment ago. */
async function whoIs({ residentName, certNumId }: FormRecord): Promise<Named> {
  const archive = await findArchive(certNumId).catch(() => undefined)
  return {
    residentName: archive?.residentName || String(residentName ?? ''),
    certNumId: archive?.certNumId || String(certNumId),
  }
}

const nameOf = ({ residentName, certNumId }: FormRecord | Named) =>
  residentName ? `${residentName}（${certNumId}）` : String(certNumId)

function askWhatBecomesOfIt(before: FormRecord, now: Named, isSaved: boolean) {
  const begin = {
    answer: 'new',
    label: `为${now.residentName || now.certNumId}新建随访`,
    tip: isSaved ? '从其上次随访开始，已保存的随访不变' : '从其上次随访开始，刚才填写的内容不保留',
    tone: isSaved ? 'primary' : 'warning',
  } as const
  const correct = {
    answer: 'same',
    label: '更正原来的随访',
    tip: `改到${nameOf(now)}名下`,
    tone: 'warning',
  } as const
  return platform.feedback.decide<'new' | 'same'>({
    badge: '⚠️',
    title: '居民已更换',
    content: `${isSaved ? '已保存的' : ''}这条随访是${nameOf(before)}的`,
    options: isSaved ? [begin, correct] : [begin],
  })
}

export function useResidentChange({ form, open, beginAgain }: ResidentChange) {
  /** A visit that was begun without a name has no other person's values in it. */
  function isSomebodyElse(): boolean {
    const { certNumId } = open.value.record
    return !!certNumId && !!form.record.certNumId && !isSameIdNumber(certNumId, form.record.certNumId)
  }

  const wasEdited = () =>
    Object.entries(form.record).some(
      ([key, value]) =>
        !isAboutThePerson(key) &&
        buildChangeSignature(value) !== buildChangeSignature(open.value.record[key]),
    )

  async function settle(): Promise<boolean> {
    if (!isSomebodyElse()) return true
    const { id, isFirst, record } = open.value
    const isSaved = id !== undefined
    const now = await whoIs(form.record)
    const answer = isSaved || wasEdited() ? await askWhatBecomesOfIt(record, now, isSaved) : 'new'
    if (answer === 'cancel') form.fill(personIn(record))
    if (answer === 'new') await beginAgain(now)
    if (answer !== 'same') return false
    form.fill({ ...now })
    open.value = { id, isFirst, record: { ...record, ...personIn(form.record) } }
    return true
  }

  let latest: Promise<boolean> | undefined

  /** Answers whether the form is still about the visit that was open, so that it can be saved. */
  function settleWhoseVisit(): Promise<boolean> {
    latest ??= settle().finally(() => {
      latest = undefined
    })
    return latest
  }

  watch(
    () => form.state.named,
    () => void settleWhoseVisit(),
  )
  return settleWhoseVisit
}
