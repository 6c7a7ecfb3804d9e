/** What a record hands on to the one that begins with it, and how old that is by then. */
import dayjs from 'dayjs'
import { parseDay, today } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { isSameValue } from '@/records/versions'
import {
  type DateField,
  type Field,
  type Form,
  type FormDefinition,
  type FormRecord,
  findField,
  keysOf,
  type Origins,
  type ValueNature,
} from './types'

export function getValueNature(table: FormDefinition, key: string): ValueNature {
  const { card, field } = findField(table, key) ?? {}
  if (field?.kind === 'photo' || field?.kind === 'signature') return 'own'
  const ofValue = field?.kind === 'pair' ? field.natures?.[field.keys.indexOf(key)] : undefined
  return ofValue ?? field?.nature ?? card?.nature ?? 'lasting'
}

/** What is as true only as it was on its day. */
export const isDayDependent = (table: FormDefinition, key: string): boolean =>
  ['measured', 'event', 'passing'].includes(getValueNature(table, key))

/** Values that came along, with the days that they are from. Without an origin they are of the record's own day. */
export interface CarriedOverValues {
  record: FormRecord
  origins: Origins
}

const DAY = /^\d{4}-\d\d-\d\d$/

/** "12月20日"; "24年12月" when a year or more has passed since. There is little room beside a field's name. */
export const formatShortDay = (day: string, now: string) =>
  dayjs(day).format(dayjs(day).add(1, 'year').isAfter(now) ? 'M月D日' : 'YY年M月')

/** Whether there is something of which this could be the day. */
const isFound = ({ datedKey: dates = '', noFinding: nothing }: DateField, source: FormRecord): boolean =>
  !isEmptyFor.required(source[dates]) && source[dates] !== nothing

/**
 * Hands values in the keys of this form on to a record of another day. `from` is their day, or what they are from: an
 * archive, a template.
 */
export function carryOver(
  table: FormDefinition,
  source: FormRecord,
  from: string,
  to: string,
): CarriedOverValues {
  const isDay = DAY.test(from)
  const belongs = (key: string) => {
    const { field } = findField(table, key) ?? {}
    return field?.kind === 'date' && field.datedKey
      ? isFound(field, source)
      : getValueNature(table, key) !== 'own'
  }
  const values = Object.entries(source).filter(([key]) => belongs(key))
  const older = from === to ? [] : values.filter(([, value]) => !isEmptyFor.required(value))
  // Something lasting is as true today, whatever it is from.
  const isSaid = (key: string) =>
    isDay ? isDayDependent(table, key) : getValueNature(table, key) !== 'lasting'
  const text = isDay ? formatShortDay(from, to) : from
  return {
    record: Object.fromEntries(values),
    origins: Object.fromEntries(
      older.map(([key]) => [key, { text: isSaid(key) ? text : '', day: isDay ? from : '' }]),
    ),
  }
}

const datesIn = ({ cards }: FormDefinition) =>
  cards.flatMap(({ fields }) => fields).filter((field) => field.kind === 'date')

/** Where the form says from when a value is. */
export const findDateKey = (table: FormDefinition, key: string): string | undefined =>
  datesIn(table).find(({ datedKey: dates }) => dates === key)?.key

/** Whether it is a day on which nothing was found. Every visit has one, and nobody has typed it. */
export function isDateWithoutFinding(table: FormDefinition, record: FormRecord, key: string): boolean {
  const { field } = findField(table, key) ?? {}
  return field?.kind === 'date' && !!field.datedKey && !isFound(field, record)
}

/** Where the day of a finding is missing. */
export const findUndatedKeys = (table: FormDefinition, record: FormRecord): string[] =>
  datesIn(table).flatMap((field) =>
    field.datedKey && isFound(field, record) && isEmptyFor.required(record[field.key]) ? field.key : [],
  )

/**
 * Of a record of this day the findings that came along, with their days: one of the resident's `earlier` records has them,
 * too. Any other day was typed.
 */
export function findCarriedOverOrigins(
  table: FormDefinition,
  record: FormRecord,
  day: string,
  earlier: readonly FormRecord[],
): Origins {
  const origins = datesIn(table).map(({ key, datedKey: dates }) => {
    const from = parseDay(record[key])
    if (!dates || !from || from >= day) return {}
    if (!earlier.some((one) => parseDay(one[key]) === from && isSameValue(one[dates], record[dates])))
      return {}
    return carryOver(table, { [dates]: record[dates], [key]: from }, from, day).origins
  })
  return Object.assign({}, ...origins)
}

/** What the resident's archive knew already, whenever that was. */
export const carryOverFromArchive = (table: FormDefinition, known: FormRecord): CarriedOverValues =>
  carryOver(table, known, '个人档案', today())

/** Of two values for one key the later one stays. */
export function mergeCarriedOver(lower: CarriedOverValues, upper: CarriedOverValues): CarriedOverValues {
  const isOlder = (key: string) => {
    const { day } = upper.origins[key] ?? {}
    if (day === undefined || isEmptyFor.required(lower.record[key])) return false
    const below = lower.origins[key]?.day
    return below === undefined || below > day
  }
  const keys = Object.keys(upper.record).filter((key) => !isOlder(key))
  const origins = { ...lower.origins }
  for (const key of keys) delete origins[key]
  for (const key of keys) if (upper.origins[key]) origins[key] = upper.origins[key]
  return {
    record: { ...lower.record, ...Object.fromEntries(keys.map((key) => [key, upper.record[key]])) },
    origins,
  }
}

/** "10:32 血压计测得；上次 141/81" */
export const describeValueOrigin = ({ origins }: Form, key: string): string => {
  const { text = '', replaced = [] } = origins[key] ?? {}
  return [text, replaced.length && `上次 ${replaced.join('、')}`].filter(Boolean).join('；')
}

/** Where the values of a field come from, in one line. Several often have the same to say. */
export const describeFieldOrigin = (form: Form, field: Field): string =>
  [...new Set(keysOf(field).map((key) => describeValueOrigin(form, key)))].filter(Boolean).join('；')

/** Whether these words are the earlier day that a value of the field is from. */
export const isEarlierDay = ({ origins }: Form, field: Field, said: string): boolean =>
  keysOf(field).some((key) => origins[key]?.day && origins[key].text === said)

/** Fills in what follows from other values of the form, and is as old as they are. */
export function fillDerivedValues(form: Form, sources: readonly string[], values: FormRecord): void {
  const origin = sources.map((key) => form.origins[key]).find((one) => one?.text && one.day !== undefined)
  const origins = origin && Object.fromEntries(Object.keys(values).map((key) => [key, origin]))
  form.fill(values, origins)
}

/** What follows from these values as if the doctor had typed them and gone on: an index never stays with another weight. */
export function updateDerivedValues(form: Form, keys: readonly string[]): void {
  for (const field of new Set(keys.map((key) => findField(form.definition, key)?.field))) {
    if (field) form.blur(field, undefined)
  }
}

/** What was typed, chosen or measured in a form since it was opened, also when it says the same as before. */
export function getEnteredValues(
  { definition: table, record, origins }: Form,
  opened: CarriedOverValues,
): FormRecord {
  const isEntered = (key: string) => {
    const differs = !isSameValue(opened.record[key], record[key])
    // What the doctor takes over from another visit counts, but not as a measurement of this one.
    if (origins[key]?.day !== undefined) return differs && getValueNature(table, key) !== 'measured'
    return differs || opened.origins[key]?.day !== undefined
  }
  return Object.fromEntries(Object.entries(record).filter(([key]) => isEntered(key)))
}
