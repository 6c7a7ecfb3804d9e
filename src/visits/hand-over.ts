/** What a follow-up in a list, or an archive there, hands over to a record of another kind that is opened from it. */
import { parseDay, storedTimeToDay, today } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { hasAnyValue, isRecord, toText } from '@/common/values'
import { bodyMassIndex } from '@/forms/measured/body-mass'
import { type CarriedOverValues, carryOver } from '@/forms/natures'
import { type FormDefinition, findField, keysOf } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import { navigationState } from '@/navigation/shared-state'
import { recordKinds } from '@/records/kinds'
import { parseRecord } from '@/records/stored'
import type { ImportMapping } from './history-import/place'
import { convertValues, getShownKeys } from './history-import/transfer'
import { loadImportMapping } from './import-sources'

/** Those of other kinds give the resident alone. */
const SOURCES = ['hypertension', 'diabetes'] as const

const isOpen = (value: unknown): boolean =>
  Array.isArray(value)
    ? value.every((row) => isRecord(row) && !hasAnyValue({ ...row, id: '' }))
    : isEmptyFor.required(value)

/** The record that the resident has for today already, with what a visit of today says where that says nothing. */
function fillGaps(
  table: FormDefinition,
  places: ImportMapping,
  own: OpenedRecord,
  { record: visit, origins }: CarriedOverValues,
): OpenedRecord {
  const read = own.record
  const isGap = (key: string) => {
    const { field } = findField(table, key) ?? {}
    return !origins[key] && (field ? keysOf(field) : [key]).every((name) => isOpen(read[name]))
  }
  const record = { ...read, ...Object.fromEntries(Object.entries(visit).filter(([key]) => isGap(key))) }
  // The visit's index is that of another weight, where only the height was missing.
  const [height, weight, bmi] = [places.height, places.weight, places.bmi].map(
    (place) => getShownKeys(place)[0]!,
  )
  if (isGap(bmi!)) record[bmi!] = bodyMassIndex(record[weight!], record[height!]) || record[bmi!]
  return { ...own, record, read, isConverted: true }
}

/**
 * `places` says where the record keeps what it takes over, and `findOwn` the one of today with which a resident goes on.
 */
export async function createFromHandedOver(
  table: FormDefinition,
  places: ImportMapping,
  findOwn: (certNumId: string) => Promise<OpenedRecord | undefined>,
): Promise<OpenedRecord> {
  const { type, data: row = {} } = navigationState.navData ?? {}
  const visit = (type === 'suifang' && parseRecord(row.data)) || {}
  const source = SOURCES.find((name) => type === 'suifang' && recordKinds[name].type === Number(row.type))
  const values = source && convertValues(visit, await loadImportMapping(source), places)
  const day = parseDay(visit.followupDate) || storedTimeToDay(row.followupDate)
  const { record, origins } = carryOver(table, values ?? {}, day, today())
  const person = {
    residentName: toText(visit.residentName || row.residentName),
    certNumId: toText(visit.certNumId || row.certNumId),
  }
  const own = await findOwn(person.certNumId)
  if (own) return fillGaps(table, places, own, { record, origins })
  return { record: { ...record, ...person }, origins, isCopied: Object.keys(record).length > 0 }
}
