/**
 * What becomes of an open visit when the doctor names another resident. Nobody gets the values of somebody else: the
 * other resident's visit begins with their own last one.
 */
import { type Ref, watch } from 'vue'
import { buildChangeSignature } from '@/common/change-signature'
import { errorText } from '@/common/errors'
import { isSameIdNumber } from '@/common/id-card'
import { isBlank, text } from '@/common/values'
import type { Form, FormRecord } from '@/forms/types'
import { platform } from '@/platform'
import { findArchive } from '@/records/archive'
import { isAboutThePerson, personIn } from '../form/resident-fields'
import type { VisitKind } from '../kind'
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
  knownOf: VisitKind['knownOf']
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

/** Nothing of an earlier visit is in one that was begun without a name, so all of it can be the other resident's. */
type Origin = 'saved' | 'copied' | 'typed'

function askWhatBecomesOfIt(before: FormRecord, now: Named, origin: Origin) {
  const isSaved = origin === 'saved'
  const begin = {
    answer: 'new',
    label: `为${now.residentName || now.certNumId}新建随访`,
    tip: isSaved ? '已保存的随访不变' : '刚才填写的内容不保留',
    tone: isSaved ? 'primary' : 'warning',
  } as const
  const correct = {
    answer: 'same',
    label: isSaved ? '更正原来的随访' : '保留填写的内容',
    tip: `改到${nameOf(now)}名下`,
    tone: isSaved ? 'warning' : 'primary',
  } as const
  return platform.feedback.decide<'new' | 'same'>({
    badge: '⚠️',
    title: '居民已更换',
    content: `${isSaved ? '已保存的' : ''}这条随访是${nameOf(before)}的，现在选择的是${nameOf(now)}`,
    options: origin === 'copied' ? [begin] : [begin, correct],
  })
}

export function useResidentChange({ form, open, beginAgain, knownOf }: ResidentChange) {
  /** The visit that was begun without a name. It is about whoever is named first. */
  let begunBlank: OpenVisit | undefined

  async function describe(certNumId: unknown): Promise<FormRecord> {
    try {
      return (await knownOf?.(text(certNumId))) ?? {}
    } catch (error) {
      console.warn('读取居民资料失败', errorText(error))
      return {}
    }
  }

  const isEdited = (key: string) =>
    buildChangeSignature(form.record[key]) !== buildChangeSignature(open.value.record[key])

  /** What was written before the resident had a name stays. */
  async function takeFirstName(): Promise<void> {
    const person = personIn(form.record)
    if (open.value.record.certNumId || !person.certNumId) return
    const described = Object.entries(await describe(person.certNumId))
    const { record } = open.value
    const known = Object.fromEntries(described.filter(([key, value]) => !isBlank(value) && !isEdited(key)))
    form.fill(known)
    open.value = { ...open.value, record: { ...record, ...person, ...known } }
    begunBlank = open.value
  }

  function isSomebodyElse(): boolean {
    const { certNumId } = open.value.record
    return !!certNumId && !!form.record.certNumId && !isSameIdNumber(certNumId, form.record.certNumId)
  }

  function originOf(visit: OpenVisit): Origin {
    if (visit.id !== undefined) return 'saved'
    return visit === begunBlank ? 'typed' : 'copied'
  }

  async function settle(): Promise<boolean> {
    await takeFirstName()
    if (!isSomebodyElse()) return true
    const { record } = open.value
    const origin = originOf(open.value)
    const now = await whoIs(form.record)
    const wasEdited = Object.keys(form.record).some((key) => !isAboutThePerson(key) && isEdited(key))
    const asks = origin === 'saved' || wasEdited
    const answer = asks ? await askWhatBecomesOfIt(record, now, origin) : 'new'
    if (answer === 'cancel') form.fill(personIn(record))
    if (answer === 'new') await beginAgain(now)
    if (answer !== 'same') return false
    form.fill({ ...now, ...(await describe(now.certNumId)) })
    open.value = { ...open.value, record: { ...record, ...personIn(form.record) } }
    if (origin === 'typed') begunBlank = open.value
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
