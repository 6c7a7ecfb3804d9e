/** Opens the record of a visit's page: a stored visit, a copy of an earlier one, a converted one, or a blank one. */
import { parseDay, storedTimeToDay, today } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { toText } from '@/common/values'
import {
  type CarriedOverValues,
  carryOverFromArchive,
  findCarriedOverOrigins,
  findDateKey,
  getCarriedOverValues,
  getValueNature,
  isDayDependent,
  mergeCarriedOverValues,
} from '@/forms/carry-over'
import type { FormRecord, Origins } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { parseRecord } from '@/records/stored-record'
import { RecordDeletedError, UserFacingError } from '@/records/user-facing-errors'
import { isResidentTemporarilyLost, wasResidentMet } from '../form/codes'
import { getCompleteVisitDates } from '../form/dates'
import { getVisitRecordKind, type VisitKind } from '../kind'
import {
  findValuesBeforeDay,
  findVisitById,
  findVisitsOfResident,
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
import { getListKeys, getNonEmptyValues, markAsMet, mergeValuesIntoVisit } from './second-visit'

export interface OpenedVisit extends OpenedRecord {
  /** The resident's first visit of this kind. Saving it creates the special archive. */
  isFirst: boolean
}

type VisitOpener = (kind: VisitKind, query: PageQuery, context: VisitContext) => Promise<OpenedVisit>

const createParseError = () => new UserFacingError('数据解析失败')

/** Removes the mark that a due visit gets when the archive records a new disease. Returns it as `isFirst`. */
export function extractFirstVisitMark({ firstFollowUp, ...record }: FormRecord): {
  record: FormRecord
  isFirst: boolean
} {
  return { record, isFirst: firstFollowUp === true }
}

function readVisitRecord(kind: VisitKind, visit: StoredVisit) {
  const record = visitToForm(kind, visit)
  if (!record) throw createParseError()
  return extractFirstVisitMark(record)
}

/** Returns the name and ID number from the previous page, and what this device knows about the resident. */
async function findValuesForNewResident(kind: VisitKind, query: PageQuery): Promise<CarriedOverValues> {
  const certNumId = toText(query.certNumId)
  const identityValues = { record: { residentName: toText(query.residentName), certNumId }, origins: {} }
  const recentMeasurements = kind.readRecentMeasurements?.(certNumId)
  const residentValues = certNumId ? await kind.findResidentValues?.(certNumId) : undefined
  return [
    ...(recentMeasurements
      ? [getCarriedOverValues(kind.form, recentMeasurements.record, recentMeasurements.day, today())]
      : []),
    ...(residentValues ? [carryOverFromArchive(kind.form, residentValues)] : []),
  ].reduce(mergeCarriedOverValues, identityValues)
}

const openBlankVisit: VisitOpener = async (kind, query, context) => ({
  ...createBlankVisit(kind, context, await findValuesForNewResident(kind, query)),
  isFirst: true,
})

/** Returns the resident's visits before a day, latest first. */
async function findVisitsBefore(
  { name }: VisitKind,
  certNumId: unknown,
  day: string,
): Promise<StoredVisit[]> {
  const visits = await findVisitsOfResident(getVisitRecordKind(name), toText(certNumId))
  return visits.filter(({ followupDate }) => followupDate && storedTimeToDay(followupDate) < day)
}

/**
 * Returns the origins of findings that were carried over from earlier visits. If those can't be read, the findings count
 * as this visit's own.
 */
export async function findOriginsOfFindings(
  kind: VisitKind,
  record: FormRecord,
  day: string,
): Promise<Origins> {
  const findOriginsIn = (earlierRecords: readonly FormRecord[]) =>
    findCarriedOverOrigins(kind.form, record, day, earlierRecords)
  // Compares the record with itself, to find all findings with an earlier date.
  const findingKeys = Object.keys(findOriginsIn([record]))
  if (!findingKeys.length) return {}
  return findValuesBeforeDay(getVisitRecordKind(kind.name), record.certNumId, day, findingKeys).then(
    findOriginsIn,
    () => ({}),
  )
}

/**
 * Copies an earlier visit for a new one on this day. If the resident was missed there, answers and findings come from
 * the last visit at which the resident was met.
 */
async function copyVisitForDay(
  kind: VisitKind,
  visit: StoredVisit,
  context: VisitContext,
  day = today(),
): Promise<CarriedOverValues> {
  const getRecord = (storedVisit: StoredVisit) =>
    extractFirstVisitMark(visitToForm(kind, storedVisit) ?? {}).record
  const copyVisit = (storedVisit: StoredVisit) =>
    copyEarlierVisit(
      kind,
      context,
      { record: getRecord(storedVisit), day: storedTimeToDay(storedVisit.followupDate) || today() },
      day,
    )
  const { record: copiedRecord, origins: copiedOrigins } = copyVisit(visit)
  // A second visit on the same day keeps the origins of the first one's findings.
  const findingOrigins =
    storedTimeToDay(visit.followupDate) === day ? await findOriginsOfFindings(kind, copiedRecord, day) : {}
  const copiedValues = { record: copiedRecord, origins: { ...findingOrigins, ...copiedOrigins } }
  if (wasResidentMet(getRecord(visit))) return copiedValues
  const earlierVisits = await findVisitsBefore(kind, visit.certNumId, storedTimeToDay(visit.followupDate))
  const lastAttendedVisit = earlierVisits.find((earlierVisit) => wasResidentMet(getRecord(earlierVisit)))
  if (!lastAttendedVisit) return copiedValues
  const { record, origins } = copyVisit(lastAttendedVisit)
  const answeredDayKeys = Object.keys(record).filter(
    (key) => isDayDependent(kind.form, key) && !isEmptyFor.required(record[key]),
  )
  // Copies the date together with the finding.
  const dateKeys = answeredDayKeys.flatMap((key) =>
    isEmptyFor.required(copiedValues.record[key]) ? (findDateKey(kind.form, key) ?? []) : [],
  )
  const lastAnswers = Object.fromEntries([...answeredDayKeys, ...dateKeys].map((key) => [key, record[key]]))
  return mergeCarriedOverValues(omitValues(copiedValues, dateKeys), { record: lastAnswers, origins })
}

/**
 * Returns the values with which this visit would have started for the resident, or undefined without an earlier visit.
 */
export async function findInitialValuesFor(
  kind: VisitKind,
  certNumId: unknown,
  context: VisitContext,
  visit: { id: number | undefined; day: string },
): Promise<CarriedOverValues | undefined> {
  const earlierVisits = kind.unscheduled ? [] : await findVisitsBefore(kind, certNumId, visit.day)
  const lastVisit = earlierVisits.find(({ id }) => Number(id) !== visit.id)
  return lastVisit && copyVisitForDay(kind, lastVisit, context, visit.day)
}

async function openVisitCopy(
  kind: VisitKind,
  visit: StoredVisit,
  context: VisitContext,
): Promise<OpenedVisit> {
  const { isFirst } = readVisitRecord(kind, visit)
  return { ...(await copyVisitForDay(kind, visit, context)), isFirst }
}

const openStoredVisit: VisitOpener = async (kind, query, context) => {
  const visit = await findVisitById(getVisitRecordKind(kind.name), query.id)
  if (!visit) throw new RecordDeletedError('找不到这条随访，可能已被删除')
  // Copies a due visit into a new one. Saving that deletes the due one.
  if (isDueVisit(visit)) return openVisitCopy(kind, visit, context)
  const { record, isFirst } = readVisitRecord(kind, visit)
  return {
    record: {
      ...record,
      ...getInstitutionFields(kind, context),
      ...(!kind.unscheduled && getCompleteVisitDates(record)),
    },
    origins: await findOriginsOfFindings(kind, record, storedTimeToDay(visit.followupDate)),
    read: record,
    id: Number(visit.id),
    isFirst,
  }
}

async function findLatestVisit({ name, unscheduled }: VisitKind, { certNumId }: PageQuery) {
  const [latestVisit] = unscheduled
    ? []
    : await findVisitsOfResident(getVisitRecordKind(name), toText(certNumId))
  return latestVisit
}

/** Copies the selected visit, or the resident's latest one if the kind does so. */
const openNewVisit: VisitOpener = async (kind, query, context) => {
  const selectedVisit = query.id ? await findVisitById(getVisitRecordKind(kind.name), query.id) : undefined
  const visitToCopy = selectedVisit ?? (kind.copiesLatest && (await findLatestVisit(kind, query)))
  if (visitToCopy) return openVisitCopy(kind, visitToCopy, context)
  if (kind.unscheduled) return openBlankVisit(kind, query, context)
  // The visit only counts as the first if earlier ones were searched for.
  const isFirst = Boolean(query.id || (kind.copiesLatest && query.certNumId))
  if (kind.fillsInDateAndDoctor) return { ...(await openBlankVisit(kind, query, context)), isFirst }
  const { record, origins } = await findValuesForNewResident(kind, query)
  return { record: { ...kind.blank, ...getInstitutionFields(kind, context), ...record }, origins, isFirst }
}

/** Starts again after the doctor selected another resident on the page. */
const openVisitForOtherResident: VisitOpener = async (kind, query, context) => {
  const latestVisit = await findLatestVisit(kind, query)
  return latestVisit ? openVisitCopy(kind, latestVisit, context) : openBlankVisit(kind, query, context)
}

/**
 * Returns whether the resident was met at the source visit. Some kinds of visits have no outcome. Then new measurements
 * prove it.
 */
const provesResidentMet = (
  { form }: VisitKind,
  sourceVisit: FormRecord,
  { record, origins }: CarriedOverValues,
): boolean =>
  wasResidentMet(sourceVisit) &&
  (!isEmptyFor.required(sourceVisit.visitEffect) ||
    Object.keys(getNonEmptyValues(record)).some(
      (key) => getValueNature(form, key) === 'measured' && !origins[key],
    ))

/** Merges a visit of another kind into the stored visit of the same day, or else into a copy of the latest one. */
const openConvertedVisit: VisitOpener = async (kind, query, context) => {
  const sourceVisit = parseRecord(query.data)
  if (!sourceVisit) throw createParseError()
  const existingVisits = kind.convert
    ? await findVisitsOfResident(getVisitRecordKind(kind.name), toText(sourceVisit.certNumId))
    : []
  const datedVisits = existingVisits.filter(({ followupDate }) => followupDate)
  const [latestVisit] = datedVisits
  // A visit without a date counts as today's. With the date of the latest visit it would overwrite that one.
  const day = parseDay(sourceVisit.followupDate) || today()
  const convertedValues = await convertVisit(kind, query, context.settings, {
    from: day,
    to: latestVisit ? day : today(),
  })
  if (!latestVisit) {
    const firstVisit = { ...createBlankVisit(kind, context, convertedValues), isFirst: true }
    return kind.convert ? { ...firstVisit, isConverted: true } : firstVisit
  }

  const sameDayVisit = datedVisits.find((visit) => storedTimeToDay(visit.followupDate) === day)
  const { record, isFirst } = extractFirstVisitMark(visitToForm(kind, sameDayVisit ?? latestVisit) ?? {})
  if (!sameDayVisit) {
    const copiedValues = await copyVisitForDay(kind, latestVisit, context, day)
    const { record: values, origins } = mergeConvertedIntoCopy(copiedValues, convertedValues)
    const drugSources = { converted: convertedValues.record, copied: copiedValues.record, day }
    const mergedDrugs = await mergeDrugs(kind, query, context.settings, drugSources)
    return { record: { ...values, ...mergedDrugs }, origins, isFirst, isConverted: true }
  }
  const shouldMarkAsMet =
    isResidentTemporarilyLost(record) && provesResidentMet(kind, sourceVisit, convertedValues)
  const sameDayRecord = shouldMarkAsMet ? markAsMet(record, convertedValues.record) : record
  // A missed visit has few answers, so its empty values come from the copy. The doctor's name must match the number.
  const storedAnswers = { ...getNonEmptyValues(sameDayRecord), flupDoc: sameDayRecord.flupDoc ?? '' }
  const findingOrigins = await findOriginsOfFindings(kind, record, day)
  const storedValues = shouldMarkAsMet
    ? mergeCarriedOverValues(await copyVisitForDay(kind, sameDayVisit, context, day), {
        record: storedAnswers,
        origins: findingOrigins,
      })
    : { record, origins: findingOrigins }
  const { record: values, origins } = mergeConvertedIntoStored(storedValues, convertedValues)
  return {
    record: {
      ...kind.blank,
      ...mergeValuesIntoVisit(sameDayRecord, values, getListKeys(kind)),
      ...getInstitutionFields(kind, context),
    },
    read: record,
    origins,
    id: Number(sameDayVisit.id),
    isFirst,
    isConverted: true,
  }
}

const openersByQueryType: Record<string, VisitOpener | undefined> = {
  edit: openStoredVisit,
  create: openNewVisit,
  beginAgain: openVisitForOtherResident,
  switch: openConvertedVisit,
}

export const openVisit: VisitOpener = (kind, query, context) =>
  (openersByQueryType[toText(query.type)] ?? openBlankVisit)(kind, query, context)
