/** Whom an open check-up is about. Nobody gets what was found on somebody else unless the doctor says so. */
import { buildChangeSignature } from '@/common/change-signature'
import { isSameIdNumber } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { text } from '@/common/values'
import type { Form, FormRecord } from '@/forms/types'
import { platform } from '@/platform'
import { residentsCalled } from '@/widgets/residents'
import { newCheckup } from './open'

type Person = {
  residentName: string
  certNumId: string
}

const personIn = ({ residentName, certNumId }: FormRecord): Person => ({
  residentName: text(residentName),
  certNumId: text(certNumId),
})

/** Who was typed a moment ago lacks the other half. Answers false when several residents bear the name. */
async function completeResident(form: Form): Promise<boolean> {
  const { residentName, certNumId } = personIn(form.record)
  if (!residentName === !certNumId) return true
  const found = await residentsCalled(residentName || certNumId)
  if (found.length > 1) $toast(`有${found.length}位居民叫“${residentName}”，请选择`)
  else if (found[0]) form.fill(personIn({ ...found[0] }))
  return found.length < 2
}

/** Somebody without a number is known by the name. */
function isSomebodyElse(one: Person, other: Person): boolean {
  if (one.certNumId && other.certNumId) return !isSameIdNumber(one.certNumId, other.certNumId)
  return !!one.residentName && !!other.residentName && one.residentName !== other.residentName
}

const nameOf = ({ residentName, certNumId }: Person) =>
  residentName && certNumId ? `${residentName}（${certNumId}）` : residentName || certNumId

/** How the values came into the form. */
type Origin = 'typed' | 'stored' | 'copied'

/** A stored check-up can't be begun again, and what was copied from the former one's visit can't be another's. */
function askWhatBecomesOfIt(before: Person, now: Person, origin: Origin) {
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

/** What differs between two check-ups that were begun for two people. */
const contentOf = ({ residentName: _, certNumId: __, ...content }: FormRecord) =>
  buildChangeSignature(content)

/** `begin` puts a new check-up into the form. */
export function useCheckupResident(form: Form, begin: (record: FormRecord) => Promise<void>) {
  /** Whom the values are about, and how the record looked when it was begun for them. */
  let owner = personIn({})
  let begun = ''
  let origin: Origin = 'typed'

  /** Once a check-up is in the form. */
  function remember(from: Origin): void {
    owner = personIn(form.record)
    begun = contentOf(form.record)
    origin = from
  }

  async function settle(): Promise<boolean> {
    const named = personIn(form.record)
    if (isSomebodyElse(owner, named)) {
      const isUntouched = origin !== 'stored' && contentOf(form.record) === begun
      const answer = isUntouched ? 'clear' : await askWhatBecomesOfIt(owner, named, origin)
      if (answer === 'cancel') {
        form.fill(owner)
        form.state.isChosen = true
      }
      if (answer === 'clear') await begin({ ...newCheckup(), ...named })
      if (answer !== 'keep') return isUntouched
    }
    if (named.residentName || named.certNumId) owner = named
    return true
  }

  let settling: Promise<boolean> | undefined

  /** Answers whether the check-up is about whom it names, so that it can be saved. Asks once at a time. */
  function settleResident(): Promise<boolean> {
    settling ??= settle().finally(() => {
      settling = undefined
    })
    return settling
  }

  return {
    remember,
    settleResident,
    /** Also for a name that was typed right before the save. */
    settleForSave: async () => (await completeResident(form)) && (await settleResident()),
  }
}
