/**
 * Checks whose record is open when the doctor changes the resident. Values of one resident are never used for another
 * one, unless the doctor confirms it.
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
import { getIdNumberWarning } from '@/widgets/id-number-owner'
import { carryOverFromArchive } from './carry-over'
import { type Form, type FormRecord, findField } from './types'

export type ResidentIdentity = {
  residentName: string
  certNumId: string
}

/**
 * How the values came into the form:
 * - `typed`: entered into a new record
 * - `copied`: from earlier records of the resident, so they can't be kept for another one
 * - `stored`: from a stored record
 * - `found`: from a stored record that was opened because the doctor entered its resident. It can't be reassigned.
 */
export type ValueSource = 'typed' | 'copied' | 'stored' | 'found'

export interface ResidentChangeOptions {
  /** The name of the record in messages, such as "体检". */
  name: string
  /** The keys of further values about the resident, such as the address. They change together with the resident. */
  residentKeys?: readonly string[]
  /** Ignores a typed name until an ID number is entered, too. */
  needsNumber?: boolean
  /** Returns values about the resident that are already on the device. */
  findResidentValues?: (certNumId: string) => Promise<FormRecord>
  /** Returns whether the resident already has such a record and can't get another one. That record is then opened. */
  hasRecord?: (certNumId: string) => Promise<boolean> | boolean
  /** Loads the resident's record, or a new one, into the form, and adds the entered values. */
  loadRecordFor: (resident: ResidentIdentity, enteredValues?: FormRecord) => Promise<void>
  /** Runs when the open record was reassigned from the former resident to the entered one. */
  onReassigned?: (formerResident: ResidentIdentity) => Promise<void>
  /** Receives values that were filled in automatically, and aren't the doctor's changes. */
  onAutoFilled?: (values: FormRecord) => void
}

export const getResidentIdentity = ({ residentName, certNumId }: FormRecord): ResidentIdentity => ({
  residentName: toText(residentName).trim(),
  certNumId: toText(certNumId).trim(),
})

/** Returns the name and ID number from the archive. The form may still show the former name beside a new ID number. */
async function findArchivedIdentity(enteredResident: ResidentIdentity): Promise<ResidentIdentity> {
  const archive = await findArchive(enteredResident.certNumId).catch(() => undefined)
  return {
    residentName: archive?.residentName || enteredResident.residentName,
    certNumId: archive?.certNumId || enteredResident.certNumId,
  }
}

/** Compares the ID numbers, or the names if an ID number is missing. */
export function isOtherResident(one: ResidentIdentity, other: ResidentIdentity): boolean {
  if (one.certNumId && other.certNumId) return !isSameIdNumber(one.certNumId, other.certNumId)
  return !!one.residentName && !!other.residentName && one.residentName !== other.residentName
}

/** Returns whether only a typo in the ID number was corrected. */
const isTypoCorrection = (formerResident: ResidentIdentity, newResident: ResidentIdentity) =>
  formerResident.residentName === newResident.residentName &&
  isEqualExceptTypos(normalizeIdNumber(formerResident.certNumId), normalizeIdNumber(newResident.certNumId))

const formatIdentity = ({ residentName, certNumId }: ResidentIdentity) =>
  residentName && certNumId ? `${residentName}（${certNumId}）` : residentName || certNumId

export const notifyRecordFound = (name: string, { residentName, certNumId }: ResidentIdentity): void =>
  $toast(`${residentName || certNumId}已有${name}，请在原来的${name}上修改`)

function askAboutResidentChange(
  name: string,
  formerResident: ResidentIdentity,
  newResident: ResidentIdentity,
  valueSource: ValueSource,
) {
  const isStored = valueSource === 'stored'
  const newRecordOption = {
    answer: 'new',
    label: `为${newResident.residentName || newResident.certNumId}新建${name}`,
    tip: isStored ? `已保存的${name}不变` : '刚才填写的内容不保留',
    tone: isStored ? 'primary' : 'warning',
  } as const
  const reassignOption = {
    answer: 'same',
    label: isStored ? `更正原来的${name}` : '保留填写的内容',
    tip: `改到${formatIdentity(newResident)}名下`,
    tone: isStored ? 'warning' : 'primary',
  } as const
  return platform.feedback.decide<'new' | 'same'>({
    badge: '⚠️',
    title: '居民已更换',
    content: `${isStored ? '已保存' : '已填写'}的${name}是${formatIdentity(formerResident)}的，现在选择的是${formatIdentity(newResident)}`,
    options: valueSource === 'copied' ? [newRecordOption] : [newRecordOption, reassignOption],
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
  }: ResidentChangeOptions,
) {
  const identityKeys = ['residentName', 'certNumId', ...residentKeys]
  const pickValues = (isWanted: (key: string) => boolean): FormRecord =>
    Object.fromEntries(Object.entries(form.record).filter(([key]) => isWanted(key)))
  const getResidentValues = () => pickValues((key) => identityKeys.includes(key))
  const getRecordContent = () => pickValues((key) => !identityKeys.includes(key))

  /** The values about the resident to whom the record belongs, as last confirmed. */
  let confirmedResidentValues: FormRecord = {}
  /**
   * The values about all residents who were entered on this page. They are restored if the doctor returns to one of
   * them.
   */
  const residentValuesByIdNumber = new Map<string, FormRecord>()
  /** The values that aren't about the resident, as opened or last saved. */
  let baselineContent: FormRecord = {}
  let valueSource: ValueSource = 'typed'
  let baselineDay = today()

  function rememberResident(): void {
    confirmedResidentValues = getResidentValues()
    residentValuesByIdNumber.set(
      normalizeIdNumber(confirmedResidentValues.certNumId),
      confirmedResidentValues,
    )
  }

  /** Called when a record was opened or saved. */
  function setBaseline(source: ValueSource): void {
    rememberResident()
    baselineContent = getRecordContent()
    valueSource = source
    baselineDay = today()
  }

  const getEditedContent = () => getChanges(baselineContent, getRecordContent())

  /**
   * Changes the dates of a new record to today, if the page was opened on an earlier day. Dates that the doctor has
   * selected stay.
   */
  function moveDatesToToday(): void {
    const [currentDay, contentBefore] = [today(), getRecordContent()]
    if (valueSource === 'stored' || baselineDay === currentDay) return
    for (const [key, value] of Object.entries(baselineContent)) {
      if (value !== baselineDay || form.record[key] !== baselineDay) continue
      form.fill({ [key]: currentDay })
      findField(form.definition, key)?.field.on?.change?.(form, currentDay, { [key]: baselineDay })
    }
    const updatedDates = getChanges(contentBefore, getRecordContent())
    baselineContent = { ...baselineContent, ...updatedDates }
    baselineDay = currentDay
    onAutoFilled?.(updatedDates)
  }

  /**
   * Returns the entered values to transfer to another record. Both values of a pair belong together. Carried-over values
   * are omitted, because that record has better ones.
   */
  function getValuesToTransfer(): FormRecord {
    const isEntered = ([key, value]: [string, unknown]) =>
      !isEmptyFor.required(value) && form.origins[key]?.day === undefined
    const keysToTransfer = Object.entries(getEditedContent())
      .filter(isEntered)
      .flatMap(([key]) => {
        const { field } = findField(form.definition, key) ?? {}
        return field?.kind === 'pair' ? field.keys : [key]
      })
    return pickValues((key) => keysToTransfer.includes(key))
  }

  /** Opens the record that the resident already has, and adds the entered values. Returns whether there is one. */
  async function openExistingRecord(resident: ResidentIdentity): Promise<boolean> {
    if (valueSource === 'stored') return false
    const { certNumId } = form.record
    const hasExistingRecord = await Promise.resolve(hasRecord?.(resident.certNumId) ?? false).catch(
      (error) => {
        console.warn(`查找居民的${name}失败`, errorText(error))
        return false
      },
    )
    if (form.record.certNumId !== certNumId || (!hasExistingRecord && valueSource !== 'found')) return false
    const enteredValues = getValuesToTransfer()
    await loadRecordFor(resident, enteredValues)
    // Entered values count as changes, even if the stored record has the same ones.
    baselineContent = Object.fromEntries(
      Object.entries(getRecordContent()).filter(([key]) => !(key in enteredValues)),
    )
    if (hasExistingRecord) notifyRecordFound(name, resident)
    return hasExistingRecord
  }

  /** During the search, the doctor may have entered another resident, who is checked next. */
  const isResidentStillEntered = ({ certNumId }: ResidentIdentity) =>
    getResidentIdentity(form.record).certNumId === certNumId

  /**
   * Fills in what the device knows about the resident. Entered values stay. Returns false if the doctor has entered
   * another resident meanwhile.
   */
  async function fillResidentValues(resident: ResidentIdentity): Promise<boolean> {
    if (!resident.certNumId) return true
    const residentValues = await Promise.resolve(findResidentValues?.(resident.certNumId) ?? {}).catch(
      (error) => {
        console.warn('读取居民资料失败', errorText(error))
        return {}
      },
    )
    if (!isResidentStillEntered(resident)) return false
    const editedContent = getEditedContent()
    const valuesToFill = Object.fromEntries(
      Object.entries(residentValues).filter(([key]) => !(key in editedContent)),
    )
    form.fill(valuesToFill, carryOverFromArchive(form.definition, valuesToFill).origins)
    baselineContent = { ...baselineContent, ...valuesToFill }
    onAutoFilled?.({ ...getResidentValues(), ...valuesToFill })
    return true
  }

  /** Restores values about the resident that were cleared while the doctor changed the name or ID number. */
  function restoreResidentValues(): void {
    const formerValues = residentValuesByIdNumber.get(normalizeIdNumber(form.record.certNumId)) ?? {}
    const keysToRestore = residentKeys.filter(
      (key) => !isBlank(formerValues[key]) && isBlank(form.record[key]),
    )
    form.fill(Object.fromEntries(keysToRestore.map((key) => [key, formerValues[key]])))
  }

  /** Returns false if the doctor has cancelled, or another record was opened. */
  async function checkResident(): Promise<boolean> {
    const [formerResident, enteredResident] = [
      getResidentIdentity(confirmedResidentValues),
      getResidentIdentity(form.record),
    ]
    if (needsNumber && !enteredResident.certNumId) return true
    if (!formerResident.residentName && !formerResident.certNumId) moveDatesToToday()
    // If another name was entered first, the doctor is asked below whose values these are.
    if (!formerResident.certNumId && !isOtherResident(formerResident, enteredResident)) {
      if (await openExistingRecord(enteredResident)) return false
      if (!(await fillResidentValues(enteredResident))) return true
    }
    if (isOtherResident(formerResident, enteredResident)) {
      const newResident = await findArchivedIdentity(enteredResident)
      if (!isResidentStillEntered(enteredResident)) return true
      form.state.undecided = true
      const shouldAsk = valueSource === 'stored' || Object.keys(getEditedContent()).length > 0
      const answer = shouldAsk
        ? await askAboutResidentChange(name, formerResident, newResident, valueSource)
        : 'new'
      if (answer === 'cancel') {
        form.fill(confirmedResidentValues)
        form.state.isChosen = true
      }
      if (answer === 'new') {
        moveDatesToToday()
        await loadRecordFor(newResident)
        // This toast replaces the one about an invalid ID number, so it repeats that warning.
        const messages = [
          `已换成${newResident.residentName || newResident.certNumId}的${name}`,
          getIdNumberWarning(newResident.certNumId),
        ]
        $toast(messages.filter(Boolean).join('\n'))
      }
      if (answer !== 'same' || (await openExistingRecord(newResident))) return false
      form.fill(newResident)
      form.undoEntries.clear()
      // The replaced readings belonged to the former resident.
      for (const value of Object.values(form.origins)) delete value.replaced
      if (!isTypoCorrection(formerResident, newResident)) await onReassigned?.(formerResident)
      if (!(await fillResidentValues(newResident))) return true
    }
    if (enteredResident.certNumId) restoreResidentValues()
    if (enteredResident.residentName || enteredResident.certNumId) rememberResident()
    return true
  }

  let pendingResidentCheck: Promise<boolean> | undefined

  /**
   * Returns whether the record belongs to the entered resident and can be saved. Asks the doctor only one question at a
   * time.
   */
  async function confirmResident(): Promise<boolean> {
    if (pendingResidentCheck) return (await pendingResidentCheck) && confirmResident()
    pendingResidentCheck = checkResident().finally(() => {
      pendingResidentCheck = undefined
      form.state.undecided = false
    })
    return pendingResidentCheck
  }

  // Resident fields set `named` when the doctor has finished entering a resident.
  watch(
    () => form.state.named,
    () => void confirmResident(),
  )

  return { setBaseline, confirmResident }
}
