/**
 * What becomes of an open record when the doctor names another resident. Nobody gets the values of somebody else unless
 * the doctor says so.
 */
import { watch } from 'vue'
import { today } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { errorText } from '@/common/errors'
import { isEqualExceptTypos, isSameIdNumber, normalizeIdNumber } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { isBlank, toText } from '@/common/values'
import { platform } from '@/platform'
import { findArchive } from '@/records/archive'
import { getChanges } from '@/records/versions'
import { getIdNumberWarning } from '@/widgets/whose-number'
import { carryOverFromArchive } from './natures'
import { type Form, type FormRecord, findField } from './types'

export type ResidentIdentity = {
  residentName: string
  certNumId: string
}

/**
 * How the values came into the form. What was copied from one resident's records can't be another's. A stored record that
 * was found by naming its resident stays theirs, whoever is named next.
 */
export type ValueSource = 'typed' | 'copied' | 'stored' | 'found'

export interface ResidentChange {
  /** What doctors call the record. */
  name: string
  /** What the record notes about the person beside name and ID number. It comes and goes with them. */
  residentKeys?: readonly string[]
  /** A name alone means nobody. */
  needsNumber?: boolean
  /** What the device can say of somebody by itself. */
  findResidentValues?: (certNumId: string) => Promise<FormRecord>
  /** Whether the resident has such a record already, and can have no second one: the doctor goes on with it. */
  hasRecord?: (certNumId: string) => Promise<boolean> | boolean
  /** Puts the resident's record into the form, a new one unless they have one, and `typed` over it. */
  loadRecordFor: (person: ResidentIdentity, typed?: FormRecord) => Promise<void>
  /** The record turns out to be about somebody else, who is named in the form by now. */
  onReassigned?: (former: ResidentIdentity) => Promise<void>
  /** The device has put this into the form. It is no change of the doctor's. */
  onAutoFilled?: (values: FormRecord) => void
}

export const getResidentIdentity = ({ residentName, certNumId }: FormRecord): ResidentIdentity => ({
  residentName: toText(residentName).trim(),
  certNumId: toText(certNumId).trim(),
})

/** The form may still have the former name beside a number that was typed a moment ago. */
async function identified(named: ResidentIdentity): Promise<ResidentIdentity> {
  const archive = await findArchive(named.certNumId).catch(() => undefined)
  return {
    residentName: archive?.residentName || named.residentName,
    certNumId: archive?.certNumId || named.certNumId,
  }
}

/** Somebody without a number is known by the name. */
export function isOtherResident(one: ResidentIdentity, other: ResidentIdentity): boolean {
  if (one.certNumId && other.certNumId) return !isSameIdNumber(one.certNumId, other.certNumId)
  return !!one.residentName && !!other.residentName && one.residentName !== other.residentName
}

/** Who keeps the name and gets another digit or two was meant all the time. */
const isCorrected = (before: ResidentIdentity, now: ResidentIdentity) =>
  before.residentName === now.residentName &&
  isEqualExceptTypos(normalizeIdNumber(before.certNumId), normalizeIdNumber(now.certNumId))

const nameOf = ({ residentName, certNumId }: ResidentIdentity) =>
  residentName && certNumId ? `${residentName}（${certNumId}）` : residentName || certNumId

export const notifyRecordFound = (name: string, { residentName, certNumId }: ResidentIdentity): void =>
  $toast(`${residentName || certNumId}已有${name}，请在原来的${name}上修改`)

function askWhatBecomesOfIt(
  name: string,
  before: ResidentIdentity,
  now: ResidentIdentity,
  origin: ValueSource,
) {
  const isStored = origin === 'stored'
  const begin = {
    answer: 'new',
    label: `为${now.residentName || now.certNumId}新建${name}`,
    tip: isStored ? `已保存的${name}不变` : '刚才填写的内容不保留',
    tone: isStored ? 'primary' : 'warning',
  } as const
  const correct = {
    answer: 'same',
    label: isStored ? `更正原来的${name}` : '保留填写的内容',
    tip: `改到${nameOf(now)}名下`,
    tone: isStored ? 'warning' : 'primary',
  } as const
  return platform.feedback.decide<'new' | 'same'>({
    badge: '⚠️',
    title: '居民已更换',
    content: `${isStored ? '已保存' : '已填写'}的${name}是${nameOf(before)}的，现在选择的是${nameOf(now)}`,
    options: origin === 'copied' ? [begin] : [begin, correct],
  })
}

export function useResidentChange(
  form: Form,
  {
    name,
    residentKeys = [],
    needsNumber,
    findResidentValues,
    hasRecord,
    loadRecordFor,
    onReassigned,
    onAutoFilled,
  }: ResidentChange,
) {
  const who = ['residentName', 'certNumId', ...residentKeys]
  const pick = (isWanted: (key: string) => boolean): FormRecord =>
    Object.fromEntries(Object.entries(form.record).filter(([key]) => isWanted(key)))
  const person = () => pick((key) => who.includes(key))
  const content = () => pick((key) => !who.includes(key))

  /** Whom the values are about, and how they looked when they were begun for them. */
  let owner: FormRecord = {}
  /** What was known of each of them, by ID number: who has named a wrong one names the right one again. */
  const owners = new Map<string, FormRecord>()
  let begun: FormRecord = {}
  let origin: ValueSource = 'typed'
  let day = today()

  function own(): void {
    owner = person()
    owners.set(normalizeIdNumber(owner.certNumId), owner)
  }

  /** Once a record was opened or saved. */
  function setBaseline(from: ValueSource): void {
    own()
    begun = content()
    origin = from
    day = today()
  }

  const edited = () => getChanges(begun, content())

  /** A page can stand open for days before its resident comes. Then it is dated today, unless the doctor has chosen a day. */
  function dateToday(): void {
    const [now, before] = [today(), content()]
    if (origin === 'stored' || day === now) return
    for (const [key, value] of Object.entries(begun)) {
      if (value !== day || form.record[key] !== day) continue
      form.fill({ [key]: now })
      findField(form.definition, key)?.field.on?.change?.(form, now, { [key]: day })
    }
    const dated = getChanges(before, content())
    begun = { ...begun, ...dated }
    day = now
    onAutoFilled?.(dated)
  }

  /**
   * What was entered before it was known whose record it is. Half a pair beside the other half of a stored one would be
   * nobody's, and what a template has brought gives way to what was found.
   */
  function entered(): FormRecord {
    const isEntered = ([key, value]: [string, unknown]) =>
      !isEmptyFor.required(value) && form.origins[key]?.day === undefined
    const keys = Object.entries(edited())
      .filter(isEntered)
      .flatMap(([key]) => {
        const { field } = findField(form.definition, key) ?? {}
        return field?.kind === 'pair' ? field.keys : [key]
      })
    return pick((key) => keys.includes(key))
  }

  /** Answers whether there was one. */
  async function goOnWithOwn(named: ResidentIdentity): Promise<boolean> {
    if (origin === 'stored') return false
    const { certNumId } = form.record
    const has = await Promise.resolve(hasRecord?.(named.certNumId) ?? false).catch((error) => {
      console.warn(`查找居民的${name}失败`, errorText(error))
      return false
    })
    if (form.record.certNumId !== certNumId || (!has && origin !== 'found')) return false
    const typed = entered()
    await loadRecordFor(named, typed)
    // It was entered also where the stored record says the same. What followed from it was not.
    begun = Object.fromEntries(Object.entries(content()).filter(([key]) => !(key in typed)))
    if (has) notifyRecordFound(name, named)
    return has
  }

  /** While the device looks, the doctor may have named another resident, who is settled next. */
  const isStillNamed = ({ certNumId }: ResidentIdentity) =>
    getResidentIdentity(form.record).certNumId === certNumId

  /** What was written before the resident had a name stays. Answers false when it is somebody else's turn by now. */
  async function describe(named: ResidentIdentity): Promise<boolean> {
    if (!named.certNumId) return true
    const known = await Promise.resolve(findResidentValues?.(named.certNumId) ?? {}).catch((error) => {
      console.warn('读取居民资料失败', errorText(error))
      return {}
    })
    if (!isStillNamed(named)) return false
    const written = edited()
    const values = Object.fromEntries(Object.entries(known).filter(([key]) => !(key in written)))
    form.fill(values, carryOverFromArchive(form.definition, values).origins)
    begun = { ...begun, ...values }
    onAutoFilled?.({ ...person(), ...values })
    return true
  }

  /** Of whoever is named again as much is known as before, also when only a box was touched. */
  function knowAgain(): void {
    const known = owners.get(normalizeIdNumber(form.record.certNumId)) ?? {}
    const lost = residentKeys.filter((key) => !isBlank(known[key]) && isBlank(form.record[key]))
    form.fill(Object.fromEntries(lost.map((key) => [key, known[key]])))
  }

  async function settle(): Promise<boolean> {
    const [before, named] = [getResidentIdentity(owner), getResidentIdentity(form.record)]
    if (needsNumber && !named.certNumId) return true
    if (!before.residentName && !before.certNumId) dateToday()
    // What was written about somebody who had a name alone is asked about below.
    if (!before.certNumId && !isOtherResident(before, named)) {
      if (await goOnWithOwn(named)) return false
      if (!(await describe(named))) return true
    }
    if (isOtherResident(before, named)) {
      const now = await identified(named)
      if (!isStillNamed(named)) return true
      form.state.undecided = true
      const asks = origin === 'stored' || Object.keys(edited()).length > 0
      const answer = asks ? await askWhatBecomesOfIt(name, before, now, origin) : 'new'
      if (answer === 'cancel') {
        form.fill(owner)
        form.state.isChosen = true
      }
      if (answer === 'new') {
        dateToday()
        await loadRecordFor(now)
        // It takes the place of what was said when the number was typed.
        const told = [
          `已换成${now.residentName || now.certNumId}的${name}`,
          getIdNumberWarning(now.certNumId),
        ]
        $toast(told.filter(Boolean).join('\n'))
      }
      if (answer !== 'same' || (await goOnWithOwn(now))) return false
      form.fill(now)
      form.undoEntries.clear()
      // It was the former resident's.
      for (const value of Object.values(form.origins)) delete value.replaced
      if (!isCorrected(before, now)) await onReassigned?.(before)
      if (!(await describe(now))) return true
    }
    if (named.certNumId) knowAgain()
    if (named.residentName || named.certNumId) own()
    return true
  }

  let settling: Promise<boolean> | undefined

  /** Answers whether the record is about whom it names, so that it can be saved. Asks once at a time. */
  async function confirmResident(): Promise<boolean> {
    if (settling) return (await settling) && confirmResident()
    settling = settle().finally(() => {
      settling = undefined
      form.state.undecided = false
    })
    return settling
  }

  // Fields say by it that it is certain now whom the doctor means.
  watch(
    () => form.state.named,
    () => void confirmResident(),
  )

  return { setBaseline, confirmResident }
}
