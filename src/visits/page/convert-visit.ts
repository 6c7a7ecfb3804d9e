/** Translates a visit of one kind into the keys of another, and keeps from when each value is. */
import { storedTimeToDay } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { toRecords, toText } from '@/common/values'
import type { SetOptions } from '@/config/types'
import { type CarriedOverValues, carryOver, getValueNature, mergeCarriedOver } from '@/forms/natures'
import type { FormRecord, Origins } from '@/forms/types'
import type { PageQuery } from '@/platform'
import { findCounterpart } from '@/records/join'
import { mergeLists } from '@/records/store-record'
import { parseRecord } from '@/records/stored'
import {
  getMissedVisitKeys,
  hasCareEnded,
  isTemporarilyLost,
  REFERRAL_KEYS,
  wasResidentMet,
} from '../form/codes'
import { convertValues } from '../history-import/transfer'
import { loadImportMapping } from '../import-sources'
import { getVisitRecordKind, type VisitKind, type VisitKindName } from '../kind'
import { findVisitsOf } from '../stored-visits'

/** What was measured goes along between visits of any two kinds. */
async function measuredIn(
  visit: FormRecord,
  { form, name }: VisitKind,
  from?: VisitKindName,
): Promise<FormRecord> {
  if (!from) return {}
  // That a disease is under control says nothing about another one.
  const [there, { followupClass, ...here }] = await Promise.all([
    loadImportMapping(from),
    loadImportMapping(name),
  ])
  const values = Object.entries(convertValues(visit, there, here))
  return Object.fromEntries(values.filter(([key]) => getValueNature(form, key) === 'measured'))
}

/** How a resident was met, by whom, and what drugs had done to them: said once, that is true of a whole meeting. */
const OF_MEETING = [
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

const saidOfMeeting = ({ record }: CarriedOverValues) =>
  OF_MEETING.filter((keys) => keys.every((key) => key in record))

/** Over a copy of the resident's last visit, which was another meeting. */
export const mergeConvertedIntoCopy = (
  copied: CarriedOverValues,
  converted: CarriedOverValues,
): CarriedOverValues => mergeCarriedOver(omitValues(copied, saidOfMeeting(converted).flat()), converted)

/**
 * Over the visit that is stored for that day, which may have been a colleague's. That somebody was met for one disease, or
 * isn't looked after any more, stays so when they are missed for another one, or met.
 */
export function mergeConvertedIntoStored(
  stored: CarriedOverValues,
  converted: CarriedOverValues,
): CarriedOverValues {
  const { record, origins } = stored
  const known = saidOfMeeting(converted).filter(
    ([key]) => !isEmptyFor.required(record[key!]) && !origins[key!],
  )
  const isKept = hasCareEnded(record) || (isTemporarilyLost(converted.record) && wasResidentMet(record))
  const outcome = isKept ? getMissedVisitKeys(hasCareEnded(record) ? record : converted.record) : []
  return mergeCarriedOver(stored, omitValues(converted, [...known.flat(), ...outcome]))
}

/**
 * A resident takes the drugs for all their diseases: those of the converted visit, and with them those of the last visit
 * of this kind. What has left the converted visit's list since the one before it was stopped, and doesn't come back.
 */
export async function mergeDrugs(
  { drugs, convert }: VisitKind,
  query: PageQuery,
  settings: SetOptions,
  { converted, copied, day }: { converted: FormRecord; copied: FormRecord; day: string },
): Promise<FormRecord> {
  if (!drugs || !(drugs.list in converted)) return {}
  const { list } = drugs
  const from = query.kind as VisitKindName | undefined
  const visits = from ? await findVisitsOf(getVisitRecordKind(from), toText(converted.certNumId)) : []
  const last = visits.find(({ followupDate }) => followupDate && storedTimeToDay(followupDate) < day)
  const { type } = { ...parseRecord(query.data) }
  const before = convert?.({ ...parseRecord(last?.data), type }, settings)[list]
  const isStopped = (drug: FormRecord) =>
    findCounterpart(drug, toRecords<FormRecord>(before)) &&
    !findCounterpart(drug, toRecords<FormRecord>(converted[list]))
  const known = toRecords<FormRecord>(copied[list]).filter((drug) => !isStopped(drug))
  return mergeLists([list], { now: converted, shown: {} }, { [list]: known })
}

/** `query` brings the visit, its kind, and what of it wasn't measured there but came along from an earlier day. */
export async function convertVisit(
  kind: VisitKind,
  query: PageQuery,
  settings: SetOptions,
  { from, to }: { from: string; to: string },
): Promise<CarriedOverValues> {
  const visit = { ...parseRecord(query.data) }
  // Who was missed or referred then may well be met on another day, and stay at home.
  if (from !== to) for (const key of [...getMissedVisitKeys(visit), ...REFERRAL_KEYS]) delete visit[key]
  const origins = { ...(query.origins as Origins | undefined) }
  const reaction = ['advDrugReac', 'adverseReactions'].find((key) => visit[key])
  // The words for a reaction stay with it.
  if (reaction && origins[reaction]) origins.advDrugReacDescr = origins[reaction]
  else if (reaction) delete origins.advDrugReacDescr
  const { residentName = '', certNumId = '', type } = visit
  const days = new Set([...Object.values(origins).map(({ day }) => day), undefined])
  const parts = [...days].map(async (day) => {
    const values = Object.entries(visit).filter(([key]) => origins[key]?.day === day)
    const part = { ...Object.fromEntries(values), type }
    const measured = await measuredIn(part, kind, query.kind as VisitKindName | undefined)
    return carryOver(kind.form, { ...measured, ...kind.convert?.(part, settings) }, day ?? from, to)
  })
  return (await Promise.all(parts)).reduce(mergeCarriedOver, {
    record: { residentName, certNumId },
    origins: {},
  })
}
