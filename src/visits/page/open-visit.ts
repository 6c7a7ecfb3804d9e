/** The record that a visit's page begins with: a stored visit, a copy of the last one, or a blank one. */
import { today } from '@/common/dates'
import type { SetOptions, SignBookData, UserInfo } from '@/config/records'
import { settingAt } from '@/forms/conditions'
import { type FormRecord, fieldWith } from '@/forms/types'
import type { PageQuery } from '@/platform'
import { readRecord } from '@/records/stored'
import { newVisitDates, storedVisitDates } from '../form/dates'
import { newMedicationRows } from '../form/medication/copied-rows'
import { type VisitKind, visitSource } from '../kind'
import { dayOf, formOf, type StoredVisit, visitsOf, visitWithId } from '../stored-visits'
import { joinVisit } from './join-visits'
import { VisitRefusal } from './refusal'

export interface OpenedVisit {
  record: FormRecord
  /** The row that a save changes; none yet for a new visit. */
  id?: number
  /** The resident's first visit of this kind, whose save opens the special archive. */
  isFirst: boolean
  /** Values of another kind were laid over a visit of this kind. */
  isConverted?: true
}

export interface Surroundings {
  settings: SetOptions
  signBookData: SignBookData
  userInfo: UserInfo
}

const unreadable = () => new VisitRefusal('数据解析失败')

const text = (value: unknown) => String(value ?? '')

function readForm(kind: VisitKind, visit: StoredVisit): FormRecord {
  const form = formOf(kind, visit)
  if (!form) throw unreadable()
  return form
}

/**
 * An archive that gets a disease opens the first visit for it, with a mark. The page goes by that mark, and the visit
 * is stored without it.
 */
function takeFirstMark({ firstFollowUp, ...record }: FormRecord): { record: FormRecord; isFirst: boolean } {
  return { record, isFirst: firstFollowUp === true }
}

/** What a form hides is not handed on from one visit to the next. */
const EMPTIED_WHEN_HIDDEN: Readonly<Record<string, readonly string[]>> = {
  noVisitReason: ['noVisitReason', 'noVisitReasonOtherNot'],
  glyHemo: ['glyHemo'],
}

export async function openVisit(
  kind: VisitKind,
  query: PageQuery,
  { settings, signBookData, userInfo }: Surroundings,
): Promise<OpenedVisit> {
  const emptied = (keys: readonly string[]) =>
    Object.fromEntries(keys.map((key) => [key, kind.blank[key] ?? '']))
  const hidden = settingAt(settings, kind.form.hiddenFields ?? '') as Record<string, unknown> | undefined
  const source = visitSource(kind.name)
  const visitUnit = kind.notesUnit && { visitUnit: text(signBookData.hosNameCode) }
  const lists = kind.drugs ? [kind.drugs.list] : []
  const resident = { residentName: text(query.residentName), certNumId: text(query.certNumId) }
  const doctor = { flupDoc: text(userInfo.doctorInfo?.name), flupDocId: text(userInfo.doctorInfo?.doctorNo) }
  const newcomer = { ...resident, ...kind.measuredLately?.(resident.certNumId) }
  const datesOfToday = (): FormRecord => {
    const dates = newVisitDates()
    if (!fieldWith(kind.form, 'checkDate')) return dates
    return { ...dates, checkDate: hidden?.checkDate === true ? '' : dates.followupDate }
  }

  const firstVisit = (values: FormRecord = newcomer): OpenedVisit => ({
    record: { ...kind.blank, ...doctor, ...visitUnit, ...values, ...datesOfToday() },
    isFirst: true,
  })

  /** What stays true of the resident from one visit to the next. */
  const copyOf = (form: FormRecord): FormRecord => ({
    ...kind.blank,
    ...form,
    ...emptied([...kind.measured, 'photo', kind.signature]),
    ...emptied(
      Object.entries(EMPTIED_WHEN_HIDDEN).flatMap(([key, keys]) => (hidden?.[key] === true ? keys : [])),
    ),
    ...Object.fromEntries(lists.map((key) => [key, newMedicationRows(form[key])])),
    ...visitUnit,
  })

  async function edit(): Promise<OpenedVisit> {
    const visit = await visitWithId(source, query.id)
    if (!visit) throw new VisitRefusal('找不到这条随访，可能已被删除')
    const { record, isFirst } = takeFirstMark(readForm(kind, visit))
    return { record: { ...record, ...visitUnit, ...storedVisitDates(record) }, id: Number(visit.id), isFirst }
  }

  async function create(): Promise<OpenedVisit> {
    const chosen = query.id ? await visitWithId(source, query.id) : undefined
    const template = chosen ?? (await visitsOf(source, resident.certNumId))[0]
    if (!template) {
      const isNamed = Boolean(query.id || resident.certNumId)
      const dates = kind.datesNewcomers && datesOfToday()
      return { record: { ...kind.blank, ...visitUnit, ...newcomer, ...dates }, isFirst: isNamed }
    }
    const { record, isFirst } = takeFirstMark(readForm(kind, template))
    return { record: { ...copyOf(record), ...datesOfToday() }, isFirst }
  }

  async function convert(): Promise<OpenedVisit> {
    const other = readRecord(query.data)
    if (!other) throw unreadable()
    const { residentName = '', certNumId = '' } = other
    if (!kind.convert) return firstVisit({ residentName, certNumId })
    const converted = kind.convert(other, settings)
    const visits = await visitsOf(source, text(certNumId))
    const [latest] = visits
    if (!latest) return firstVisit(converted)

    // Without a date of its own the visit is today's: with that of the latest one it would be saved over it.
    const followupDate = text(other.followupDate).slice(0, 10) || today()
    const sameDay = visits.find((visit) => dayOf(visit.followupDate) === followupDate)
    const { record, isFirst } = takeFirstMark(formOf(kind, sameDay ?? latest) ?? {})
    if (!sameDay) {
      return { record: { ...copyOf(record), followupDate, ...converted }, isFirst, isConverted: true }
    }
    return {
      record: {
        ...kind.blank,
        ...joinVisit(record, converted, { lists: [...lists, 'dietaryList'], blank: {} }),
        ...visitUnit,
      },
      id: Number(sameDay.id),
      isFirst,
      isConverted: true,
    }
  }

  /** For a resident who was named on the page, in place of another one. */
  async function beginAgain(): Promise<OpenedVisit> {
    const [latest] = await visitsOf(source, resident.certNumId)
    return latest ? create() : firstVisit()
  }

  const openings: Record<string, (() => Promise<OpenedVisit>) | undefined> = {
    edit,
    create,
    beginAgain,
    switch: convert,
  }
  return openings[text(query.type)]?.() ?? firstVisit()
}
