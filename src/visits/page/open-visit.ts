/** The record that a visit's page begins with: a stored visit, a copy of the last one, or a blank one. */
import { parseDay, storedTimeToDay, today } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { toText } from '@/common/values'
import {
  type CarriedOverValues,
  carryOver,
  carryOverFromArchive,
  findCarriedOverOrigins,
  findDateKey,
  getValueNature,
  isDayDependent,
  mergeCarriedOver,
} from '@/forms/natures'
import type { FormRecord, Origins } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { RecordDeletedError, UserFacingError } from '@/records/refusal'
import { parseRecord } from '@/records/stored'
import { isTemporarilyLost, wasResidentMet } from '../form/codes'
import { completeVisitDates } from '../form/dates'
import { getVisitRecordKind, type VisitKind } from '../kind'
import {
  findValuesBefore,
  findVisitById,
  findVisitsOf,
  isDueVisit,
  type StoredVisit,
  visitToForm,
} from '../stored-visits'
import {
  convertVisit,
  mergeConvertedIntoCopy,
  mergeConvertedIntoStored,
  mergeDrugs,
  omitValues,
} from './convert-visit'
import { copyEarlierVisit, createBlankVisit, getInstitutionFields, type VisitContext } from './new-visit'
import { getListKeys, getNonEmptyValues, markAsMet, mergeVisit } from './second-visit'

export interface OpenedVisit extends OpenedRecord {
  /** The resident's first visit of this kind, whose save opens the special archive. */
  isFirst: boolean
}

type Opening = (kind: VisitKind, query: PageQuery, around: VisitContext) => Promise<OpenedVisit>

const unreadable = () => new UserFacingError('数据解析失败')

/**
 * An archive that gets a disease opens the first visit for it, with a mark. The page goes by that mark, and the visit
 * is stored without it.
 */
export function extractFirstVisitMark({ firstFollowUp, ...record }: FormRecord): {
  record: FormRecord
  isFirst: boolean
} {
  return { record, isFirst: firstFollowUp === true }
}

function readForm(kind: VisitKind, visit: StoredVisit) {
  const form = visitToForm(kind, visit)
  if (!form) throw unreadable()
  return extractFirstVisitMark(form)
}

/** Who was named by the page before, and what is known of somebody without earlier visits. */
async function newcomer(kind: VisitKind, query: PageQuery): Promise<CarriedOverValues> {
  const certNumId = toText(query.certNumId)
  const named = { record: { residentName: toText(query.residentName), certNumId }, origins: {} }
  const lately = kind.measuredLately?.(certNumId)
  const known = certNumId ? await kind.knownOf?.(certNumId) : undefined
  return [
    ...(lately ? [carryOver(kind.form, lately.record, lately.day, today())] : []),
    ...(known ? [carryOverFromArchive(kind.form, known)] : []),
  ].reduce(mergeCarriedOver, named)
}

const blank: Opening = async (kind, query, around) => ({
  ...createBlankVisit(kind, around, await newcomer(kind, query)),
  isFirst: true,
})

/** The resident's visits of this kind before that day, the latest first. */
async function visitsBefore({ name }: VisitKind, certNumId: unknown, day: string): Promise<StoredVisit[]> {
  const visits = await findVisitsOf(getVisitRecordKind(name), toText(certNumId))
  return visits.filter(({ followupDate }) => followupDate && storedTimeToDay(followupDate) < day)
}

/** The findings that a visit of this day has from earlier ones. Where nobody can tell, they are its own. */
export async function findOlderFindings(kind: VisitKind, record: FormRecord, day: string): Promise<Origins> {
  const older = (earlier: readonly FormRecord[]) => findCarriedOverOrigins(kind.form, record, day, earlier)
  const keys = Object.keys(older([record]))
  if (!keys.length) return {}
  return findValuesBefore(getVisitRecordKind(kind.name), record.certNumId, day, keys).then(older, () => ({}))
}

/**
 * What a visit of this day begins with that goes on from an earlier one. Whoever was missed there has told nothing: that is
 * as the last visit says that took place.
 */
async function copyFor(
  kind: VisitKind,
  visit: StoredVisit,
  around: VisitContext,
  day = today(),
): Promise<CarriedOverValues> {
  const recordIn = (one: StoredVisit) => extractFirstVisitMark(visitToForm(kind, one) ?? {}).record
  const copied = (one: StoredVisit) =>
    copyEarlierVisit(
      kind,
      around,
      { record: recordIn(one), day: storedTimeToDay(one.followupDate) || today() },
      day,
    )
  const { record: begun, origins: from } = copied(visit)
  // A second visit of that day begins with the same old findings as the first.
  const older = storedTimeToDay(visit.followupDate) === day ? await findOlderFindings(kind, begun, day) : {}
  const last = { record: begun, origins: { ...older, ...from } }
  if (wasResidentMet(recordIn(visit))) return last
  const earlier = await visitsBefore(kind, visit.certNumId, storedTimeToDay(visit.followupDate))
  const met = earlier.find((one) => wasResidentMet(recordIn(one)))
  if (!met) return last
  const { record, origins } = copied(met)
  const told = Object.keys(record).filter(
    (key) => isDayDependent(kind.form, key) && !isEmptyFor.required(record[key]),
  )
  // The day of a finding goes with it.
  const days = told.flatMap((key) =>
    isEmptyFor.required(last.record[key]) ? (findDateKey(kind.form, key) ?? []) : [],
  )
  const values = Object.fromEntries([...told, ...days].map((key) => [key, record[key]]))
  return mergeCarriedOver(omitValues(last, days), { record: values, origins })
}

/** What this visit would have begun with for the resident; nothing without an earlier one. */
export async function findInitialValuesFor(
  kind: VisitKind,
  certNumId: unknown,
  around: VisitContext,
  visit: { id: number | undefined; day: string },
): Promise<CarriedOverValues | undefined> {
  const earlier = kind.unscheduled ? [] : await visitsBefore(kind, certNumId, visit.day)
  const last = earlier.find(({ id }) => Number(id) !== visit.id)
  return last && copyFor(kind, last, around, visit.day)
}

async function copy(kind: VisitKind, visit: StoredVisit, around: VisitContext): Promise<OpenedVisit> {
  const { isFirst } = readForm(kind, visit)
  return { ...(await copyFor(kind, visit, around)), isFirst }
}

const edit: Opening = async (kind, query, around) => {
  const visit = await findVisitById(getVisitRecordKind(kind.name), query.id)
  if (!visit) throw new RecordDeletedError('找不到这条随访，可能已被删除')
  // Whatever is saved first takes its place.
  if (isDueVisit(visit)) return copy(kind, visit, around)
  const { record, isFirst } = readForm(kind, visit)
  return {
    record: {
      ...record,
      ...getInstitutionFields(kind, around),
      ...(!kind.unscheduled && completeVisitDates(record)),
    },
    origins: await findOlderFindings(kind, record, storedTimeToDay(visit.followupDate)),
    read: record,
    id: Number(visit.id),
    isFirst,
  }
}

async function latestOf({ name, unscheduled }: VisitKind, { certNumId }: PageQuery) {
  const [latest] = unscheduled ? [] : await findVisitsOf(getVisitRecordKind(name), toText(certNumId))
  return latest
}

/** A copy of the visit with this id, else of the resident's last one. */
const create: Opening = async (kind, query, around) => {
  const chosen = query.id ? await findVisitById(getVisitRecordKind(kind.name), query.id) : undefined
  const template = chosen ?? (kind.copiesLatest && (await latestOf(kind, query)))
  if (template) return copy(kind, template, around)
  if (kind.unscheduled) return blank(kind, query, around)
  // Where nobody has looked for earlier visits, there may be some.
  const isFirst = Boolean(query.id || (kind.copiesLatest && query.certNumId))
  if (kind.beginsNewcomers) return { ...(await blank(kind, query, around)), isFirst }
  const { record, origins } = await newcomer(kind, query)
  return { record: { ...kind.blank, ...getInstitutionFields(kind, around), ...record }, origins, isFirst }
}

/** For a resident who was named on the page, in place of another one. */
const beginAgain: Opening = async (kind, query, around) => {
  const latest = await latestOf(kind, query)
  return latest ? copy(kind, latest, around) : blank(kind, query, around)
}

/** Some kinds of visits say no outcome; but what was measured then shows that somebody was there. */
const wasMet = ({ form }: VisitKind, other: FormRecord, { record, origins }: CarriedOverValues): boolean =>
  wasResidentMet(other) &&
  (!isEmptyFor.required(other.visitEffect) ||
    Object.keys(getNonEmptyValues(record)).some(
      (key) => getValueNature(form, key) === 'measured' && !origins[key],
    ))

/** From a visit of another kind, over the one of that day or a copy of the last one. */
const convert: Opening = async (kind, query, around) => {
  const other = parseRecord(query.data)
  if (!other) throw unreadable()
  const all = kind.convert ? await findVisitsOf(getVisitRecordKind(kind.name), toText(other.certNumId)) : []
  const visits = all.filter(({ followupDate }) => followupDate)
  const [latest] = visits
  // Without a date of its own the visit is today's: with that of the latest one it would be saved over it.
  const day = parseDay(other.followupDate) || today()
  const converted = await convertVisit(kind, query, around.settings, {
    from: day,
    to: latest ? day : today(),
  })
  if (!latest) {
    const first = { ...createBlankVisit(kind, around, converted), isFirst: true }
    return kind.convert ? { ...first, isConverted: true } : first
  }

  const sameDay = visits.find((visit) => storedTimeToDay(visit.followupDate) === day)
  const { record, isFirst } = extractFirstVisitMark(visitToForm(kind, sameDay ?? latest) ?? {})
  if (!sameDay) {
    const copied = await copyFor(kind, latest, around, day)
    const { record: values, origins } = mergeConvertedIntoCopy(copied, converted)
    const lists = { converted: converted.record, copied: copied.record, day }
    const drugs = await mergeDrugs(kind, query, around.settings, lists)
    return { record: { ...values, ...drugs }, origins, isFirst, isConverted: true }
  }
  const isMetSince = isTemporarilyLost(record) && wasMet(kind, other, converted)
  const known = isMetSince ? markAsMet(record, converted.record) : record
  // Whoever was missed has told nothing: that is as in any new visit. A doctor's name stays with the number.
  const said = { ...getNonEmptyValues(known), flupDoc: known.flupDoc ?? '' }
  const older = await findOlderFindings(kind, record, day)
  const begun = isMetSince
    ? mergeCarriedOver(await copyFor(kind, sameDay, around, day), { record: said, origins: older })
    : { record, origins: older }
  const { record: values, origins } = mergeConvertedIntoStored(begun, converted)
  return {
    record: {
      ...kind.blank,
      ...mergeVisit(known, values, getListKeys(kind)),
      ...getInstitutionFields(kind, around),
    },
    read: record,
    origins,
    id: Number(sameDay.id),
    isFirst,
    isConverted: true,
  }
}

const openings: Record<string, Opening | undefined> = { edit, create, beginAgain, switch: convert }

export const openVisit: Opening = (kind, query, around) =>
  (openings[toText(query.type)] ?? blank)(kind, query, around)
