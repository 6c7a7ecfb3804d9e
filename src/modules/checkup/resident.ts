/** Whom an open check-up is about. Nobody gets what was found on somebody else unless the doctor says so. */
import { isSameIdNumber } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { text } from '@/common/values'
import type { Form, FormRecord } from '@/forms/types'
import { platform } from '@/platform'
import { residentsCalled } from '@/widgets/residents'

export type Person = {
  residentName: string
  certNumId: string
}

export const personIn = ({ residentName, certNumId }: FormRecord): Person => ({
  residentName: text(residentName),
  certNumId: text(certNumId),
})

/** Who was typed a moment ago lacks the other half. Answers false when several residents bear the name. */
export async function completeResident(form: Form): Promise<boolean> {
  const { residentName, certNumId } = personIn(form.record)
  if (!residentName === !certNumId) return true
  const found = await residentsCalled(residentName || certNumId)
  if (found.length > 1) $toast(`有${found.length}位居民叫“${residentName}”，请选择`)
  else if (found[0]) form.fill(personIn({ ...found[0] }))
  return found.length < 2
}

/** Somebody without a number is known by the name. */
export function isSomebodyElse(one: Person, other: Person): boolean {
  if (one.certNumId && other.certNumId) return !isSameIdNumber(one.certNumId, other.certNumId)
  return !!one.residentName && !!other.residentName && one.residentName !== other.residentName
}

const nameOf = ({ residentName, certNumId }: Person) =>
  residentName && certNumId ? `${residentName}（${certNumId}）` : residentName || certNumId

/** A stored check-up can't be begun again, and what was copied from the former one's visit can't be another's. */
export function askWhatBecomesOfIt(before: Person, now: Person, origin: 'typed' | 'stored' | 'copied') {
  const clear = {
    answer: 'clear',
    label: `为${now.residentName || now.certNumId}重新填写`,
    tip: '刚才填写的内容不保留',
    tone: 'warning',
  } as const
  const keep = {
    answer: 'keep',
    label: '保留填写的内容',
    tip: `内容改到${nameOf(now)}名下`,
    tone: 'primary',
  } as const
  return platform.feedback.decide<'clear' | 'keep'>({
    badge: '⚠️',
    title: '居民已更换',
    content: `已填写的内容是${nameOf(before)}的，现在选择的是${nameOf(now)}`,
    options: { typed: [clear, keep], stored: [keep], copied: [clear] }[origin],
  })
}
