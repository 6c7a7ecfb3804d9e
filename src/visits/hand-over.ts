/** Creates a check-up or constitution record from the row of a visit or archive list in which the doctor opened it. */
import { parseDay, storedTimeToDay, today } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { hasAnyValue, isRecord, toText } from '@/common/values'
import { getBodyMassIndex } from '@/forms/measured/body-mass'
import { type CarriedOverValues, carryOver } from '@/forms/natures'
import { type FormDefinition, findField, keysOf } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import { navigationState } from '@/navigation/shared-state'
import { recordKinds } from '@/records/kinds'
import { parseRecord } from '@/records/stored'
import type { ImportMapping } from './history-import/place'
import { convertValues, getShownKeys } from './history-import/transfer'
import { loadImportMapping } from './import-sources'

/** Visits of other kinds provide only the resident's name and ID number. */
const SOURCE_KINDS = ['hypertension', 'diabetes'] as const

const isUnanswered = (value: unknown): boolean =>
  Array.isArray(value)
    ? value.every((row) => isRecord(row) && !hasAnyValue({ ...row, id: '' }))
    : isEmptyFor.required(value)

/** Fills the empty values of the record that the resident already has today, if the visit is from today, too. */
function fillGapsFromVisit(
  definition: FormDefinition,
  importMapping: ImportMapping,
  recordOfToday: OpenedRecord,
  { record: visit, origins }: CarriedOverValues,
): OpenedRecord {
  const storedRecord = recordOfToday.record
  const isMissing = (key: string) => {
    const { field } = findField(definition, key) ?? {}
    return !origins[key] && (field ? keysOf(field) : [key]).every((name) => isUnanswered(storedRecord[name]))
  }
  const record = {
    ...storedRecord,
    ...Object.fromEntries(Object.entries(visit).filter(([key]) => isMissing(key))),
  }
  // If only the height was missing, the visit's body mass index belongs to another weight.
  const [height, weight, bmi] = [importMapping.height, importMapping.weight, importMapping.bmi].map(
    (mapping) => getShownKeys(mapping)[0]!,
  )
  if (isMissing(bmi!)) record[bmi!] = getBodyMassIndex(record[weight!], record[height!]) || record[bmi!]
  return { ...recordOfToday, record, read: storedRecord, isConverted: true }
}

/**
 * `importMapping` holds the record's keys for the values that all visits share. `findRecordOfToday` finds the record
 * that the resident already has today.
 */
export async function createFromHandedOver(
  definition: FormDefinition,
  importMapping: ImportMapping,
  findRecordOfToday: (certNumId: string) => Promise<OpenedRecord | undefined>,
): Promise<OpenedRecord> {
  const { type, data: row = {} } = navigationState.navData ?? {}
  const visit = (type === 'suifang' && parseRecord(row.data)) || {}
  const sourceKind = SOURCE_KINDS.find(
    (name) => type === 'suifang' && recordKinds[name].type === Number(row.type),
  )
  const convertedValues =
    sourceKind && convertValues(visit, await loadImportMapping(sourceKind), importMapping)
  const visitDay = parseDay(visit.followupDate) || storedTimeToDay(row.followupDate)
  const { record, origins } = carryOver(definition, convertedValues ?? {}, visitDay, today())
  const resident = {
    residentName: toText(visit.residentName || row.residentName),
    certNumId: toText(visit.certNumId || row.certNumId),
  }
  const recordOfToday = await findRecordOfToday(resident.certNumId)
  if (recordOfToday) return fillGapsFromVisit(definition, importMapping, recordOfToday, { record, origins })
  return { record: { ...record, ...resident }, origins, isCopied: Object.keys(record).length > 0 }
}
