/** Converts a visit into another kind, and keeps the day that each value is from. */
import { storedTimeToDay } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { toRecords, toText } from '@/common/values'
import type { SetOptions } from '@/config/types'
import {
  type CarriedOverValues,
  getCarriedOverValues,
  getValueNature,
  mergeCarriedOverValues,
} from '@/forms/carry-over'
import type { FormRecord, Origins } from '@/forms/types'
import type { PageQuery } from '@/platform'
import { findCounterpart } from '@/records/merge'
import { mergeLists } from '@/records/store-record'
import { parseRecord } from '@/records/stored-record'
import {
  getMissedVisitReasonKeys,
  hasCareEnded,
  isResidentTemporarilyLost,
  REFERRAL_KEYS,
  wasResidentMet,
} from '../form/codes'
import { convertValues } from '../history-import/convert-values'
import { loadImportMapping } from '../import-mappings'
import { getVisitRecordKind, type VisitKind, type VisitKindName } from '../kind'
import { findVisitsOfResident } from '../stored-visits'

/** Converts the measured values. Visits of any two kinds share some of them. */
async function convertMeasuredValues(
  visit: FormRecord,
  { form, name }: VisitKind,
  from?: VisitKindName,
): Promise<FormRecord> {
  if (!from) return {}
  // Omits the visit class, which says nothing about another disease.
  const [sourceMapping, { followupClass, ...targetMapping }] = await Promise.all([
    loadImportMapping(from),
    loadImportMapping(name),
  ])
  const convertedEntries = Object.entries(convertValues(visit, sourceMapping, targetMapping))
  return Object.fromEntries(convertedEntries.filter(([key]) => getValueNature(form, key) === 'measured'))
}

/**
 * Keys of answers that don't depend on the disease, such as the doctor and adverse reactions. The keys of a group belong
 * together.
 */
const DISEASE_INDEPENDENT_KEY_GROUPS = [
  ['followupMeth'],
  ['flupDocId', 'flupDoc'],
  ['advDrugReac', 'advDrugReacDescr'],
  ['adverseReactions', 'advDrugReacDescr'],
]

export const omitValues = (
  { record, origins }: CarriedOverValues,
  keys: readonly string[],
): CarriedOverValues => ({
  record: Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key))),
  origins,
})

const findDiseaseIndependentKeyGroups = ({ record }: CarriedOverValues) =>
  DISEASE_INDEPENDENT_KEY_GROUPS.filter((keys) => keys.every((key) => key in record))

/**
 * Merges converted values into a copy of the resident's last visit. Their answers about the meeting replace those in the
 * copy.
 */
export const mergeConvertedIntoCopy = (
  copiedValues: CarriedOverValues,
  convertedValues: CarriedOverValues,
): CarriedOverValues =>
  mergeCarriedOverValues(
    omitValues(copiedValues, findDiseaseIndependentKeyGroups(convertedValues).flat()),
    convertedValues,
  )

/**
 * Merges converted values into the visit that is stored for the same day, perhaps by a colleague. Its answers about the
 * meeting stay. Its outcome stays if care has ended, or if the resident was met then and missed for the other disease.
 */
export function mergeConvertedIntoStored(
  storedValues: CarriedOverValues,
  convertedValues: CarriedOverValues,
): CarriedOverValues {
  const { record, origins } = storedValues
  const keyGroupsAnsweredInStoredVisit = findDiseaseIndependentKeyGroups(convertedValues).filter(
    ([key]) => !isEmptyFor.required(record[key!]) && !origins[key!],
  )
  const keepsStoredOutcome =
    hasCareEnded(record) || (isResidentTemporarilyLost(convertedValues.record) && wasResidentMet(record))
  const outcomeKeys = keepsStoredOutcome
    ? getMissedVisitReasonKeys(hasCareEnded(record) ? record : convertedValues.record)
    : []
  return mergeCarriedOverValues(
    storedValues,
    omitValues(convertedValues, [...keyGroupsAnsweredInStoredVisit.flat(), ...outcomeKeys]),
  )
}

/**
 * Combines the drugs of the converted visit with those of the last visit of this kind, because a resident may take drugs
 * for several diseases. Omits drugs that were stopped since the source kind's previous visit.
 */
export async function mergeDrugs(
  { drugs, convert }: VisitKind,
  query: PageQuery,
  settings: SetOptions,
  { converted, copied, day }: { converted: FormRecord; copied: FormRecord; day: string },
): Promise<FormRecord> {
  if (!drugs || !(drugs.list in converted)) return {}
  const { list } = drugs
  const sourceKind = query.kind as VisitKindName | undefined
  const sourceVisits = sourceKind
    ? await findVisitsOfResident(getVisitRecordKind(sourceKind), toText(converted.certNumId))
    : []
  const previousVisit = sourceVisits.find(
    ({ followupDate }) => followupDate && storedTimeToDay(followupDate) < day,
  )
  const { type } = { ...parseRecord(query.data) }
  const previousDrugs = convert?.({ ...parseRecord(previousVisit?.data), type }, settings)[list]
  const wasDrugStopped = (drug: FormRecord) =>
    findCounterpart(drug, toRecords<FormRecord>(previousDrugs)) &&
    !findCounterpart(drug, toRecords<FormRecord>(converted[list]))
  const continuedDrugs = toRecords<FormRecord>(copied[list]).filter((drug) => !wasDrugStopped(drug))
  return mergeLists([list], { now: converted, shown: {} }, { [list]: continuedDrugs })
}

/**
 * Converts a visit to another kind, together with the origins of its carried-over values. `query` holds the visit and its
 * present kind.
 */
export async function convertVisit(
  kind: VisitKind,
  query: PageQuery,
  settings: SetOptions,
  { from, to }: { from: string; to: string },
): Promise<CarriedOverValues> {
  const sourceVisit = { ...parseRecord(query.data) }
  // On another day, the reasons for a missed visit or a referral no longer apply.
  if (from !== to)
    for (const key of [...getMissedVisitReasonKeys(sourceVisit), ...REFERRAL_KEYS]) delete sourceVisit[key]
  const origins = { ...(query.origins as Origins | undefined) }
  const adverseReactionKey = ['advDrugReac', 'adverseReactions'].find((key) => sourceVisit[key])
  // The description has the same origin as the reaction.
  if (adverseReactionKey && origins[adverseReactionKey])
    origins.advDrugReacDescr = origins[adverseReactionKey]
  else if (adverseReactionKey) delete origins.advDrugReacDescr
  const { residentName = '', certNumId = '', type } = sourceVisit
  const originDays = new Set([...Object.values(origins).map(({ day }) => day), undefined])
  const conversionPromises = [...originDays].map(async (day) => {
    const entriesOfDay = Object.entries(sourceVisit).filter(([key]) => origins[key]?.day === day)
    const valuesOfDay = { ...Object.fromEntries(entriesOfDay), type }
    const measuredValues = await convertMeasuredValues(
      valuesOfDay,
      kind,
      query.kind as VisitKindName | undefined,
    )
    return getCarriedOverValues(
      kind.form,
      { ...measuredValues, ...kind.convert?.(valuesOfDay, settings) },
      day ?? from,
      to,
    )
  })
  return (await Promise.all(conversionPromises)).reduce(mergeCarriedOverValues, {
    record: { residentName, certNumId },
    origins: {},
  })
}
