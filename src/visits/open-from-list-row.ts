/** Opens a check-up or constitution record for a row that the doctor has selected in a list of visits or archives. */
import { parseDay, storedTimeToDay, today } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { hasAnyValue, isRecord, toText } from '@/common/values'
import { type CarriedOverValues, getCarriedOverValues } from '@/forms/carry-over'
import { getBodyMassIndex } from '@/forms/measurements/body-mass'
import { type FormDefinition, findField, keysOf } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import { navigationState } from '@/navigation/shared-state'
import { recordKinds } from '@/records/kinds'
import { parseRecord } from '@/records/stored-record'
import { convertValues, getShownKeys } from './history-import/convert-values'
import type { ImportMapping } from './history-import/mapping'
import { loadImportMapping } from './import-mappings'

/** Kinds whose measured values are copied. Other visits provide only the resident's name and ID number. */
const SOURCE_VISIT_KINDS = ['hypertension', 'diabetes'] as const

const isUnanswered = (value: unknown): boolean =>
  Array.isArray(value)
    ? value.every((row) => isRecord(row) && !hasAnyValue({ ...row, id: '' }))
    : isEmptyFor.required(value)

/** Fills the empty values of the record that the resident already has today. Values from an earlier day aren't used. */
function fillGapsFromVisit(
  definition: FormDefinition,
  importMapping: ImportMapping,
  recordOfToday: OpenedRecord,
  { record: visit, origins }: CarriedOverValues,
): OpenedRecord {
  const storedRecord = recordOfToday.record
  const canFillIn = (key: string) => {
    const { field } = findField(definition, key) ?? {}
    return !origins[key] && (field ? keysOf(field) : [key]).every((name) => isUnanswered(storedRecord[name]))
  }
  const record = {
    ...storedRecord,
    ...Object.fromEntries(Object.entries(visit).filter(([key]) => canFillIn(key))),
  }
  // Recalculates the body mass index. If only the height was missing, the visit's index belongs to another weight.
  const [heightKey, weightKey, bmiKey] = [importMapping.height, importMapping.weight, importMapping.bmi].map(
    (mapping) => getShownKeys(mapping)[0]!,
  )
  if (canFillIn(bmiKey!))
    record[bmiKey!] = getBodyMassIndex(record[weightKey!], record[heightKey!]) || record[bmiKey!]
  return { ...recordOfToday, record, read: storedRecord, isConverted: true }
}

/**
 * Returns a new record with the values of the row, or today's record with its gaps filled. `importMapping` contains the
 * record's keys for the values that all visits share.
 */
export async function openRecordFromListRow(
  definition: FormDefinition,
  importMapping: ImportMapping,
  findRecordOfToday: (certNumId: string) => Promise<OpenedRecord | undefined>,
): Promise<OpenedRecord> {
  const { type, data: row = {} } = navigationState.navData ?? {}
  const visit = (type === 'suifang' && parseRecord(row.data)) || {}
  const sourceKind = SOURCE_VISIT_KINDS.find(
    (name) => type === 'suifang' && recordKinds[name].type === Number(row.type),
  )
  const convertedValues =
    sourceKind && convertValues(visit, await loadImportMapping(sourceKind), importMapping)
  const visitDay = parseDay(visit.followupDate) || storedTimeToDay(row.followupDate)
  const { record, origins } = getCarriedOverValues(definition, convertedValues ?? {}, visitDay, today())
  const resident = {
    residentName: toText(visit.residentName || row.residentName),
    certNumId: toText(visit.certNumId || row.certNumId),
  }
  const recordOfToday = await findRecordOfToday(resident.certNumId)
  if (recordOfToday) return fillGapsFromVisit(definition, importMapping, recordOfToday, { record, origins })
  return { record: { ...record, ...resident }, origins, isCopied: Object.keys(record).length > 0 }
}
