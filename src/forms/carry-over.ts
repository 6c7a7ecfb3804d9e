/** Carries values over from earlier records, and keeps track of how old they are. */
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

export function getValueNature(definition: FormDefinition, key: string): ValueNature {
  const { card, field } = findField(definition, key) ?? {}
  if (field?.kind === 'photo' || field?.kind === 'signature') return 'own'
  const pairNature = field?.kind === 'pair' ? field.natures?.[field.keys.indexOf(key)] : undefined
  return pairNature ?? field?.nature ?? card?.nature ?? 'lasting'
}

/** Returns whether a value is only valid for the day of its record. */
export const isDayDependent = (definition: FormDefinition, key: string): boolean =>
  ['measured', 'event', 'passing'].includes(getValueNature(definition, key))

/** Values from earlier records, with their origins. A value without an origin is from the record's own day. */
export interface CarriedOverValues {
  record: FormRecord
  origins: Origins
}

const DAY_PATTERN = /^\d{4}-\d\d-\d\d$/

/** Returns a text such as "12月20日", or "24年12月" after a year. There is little space beside a field's label. */
export const formatShortDay = (day: string, referenceDay: string) =>
  dayjs(day).format(dayjs(day).add(1, 'year').isAfter(referenceDay) ? 'M月D日' : 'YY年M月')

/** Returns whether the record has the finding to which the date belongs. */
const hasFinding = ({ datedKey = '', noFinding }: DateField, source: FormRecord): boolean =>
  !isEmptyFor.required(source[datedKey]) && source[datedKey] !== noFinding

/**
 * Returns the values to copy into a record of `targetDay`, with their origins. An archive or a template has a name instead
 * of a day.
 */
export function getCarriedOverValues(
  definition: FormDefinition,
  source: FormRecord,
  sourceDayOrName: string,
  targetDay: string,
): CarriedOverValues {
  const hasSourceDay = DAY_PATTERN.test(sourceDayOrName)
  const canCarryOver = (key: string) => {
    const { field } = findField(definition, key) ?? {}
    return field?.kind === 'date' && field.datedKey
      ? hasFinding(field, source)
      : getValueNature(definition, key) !== 'own'
  }
  const carriedOverEntries = Object.entries(source).filter(([key]) => canCarryOver(key))
  const entriesWithOrigin =
    sourceDayOrName === targetDay ? [] : carriedOverEntries.filter(([, value]) => !isEmptyFor.required(value))
  // Lasting values show no origin, because they are still true.
  const showsOrigin = (key: string) =>
    hasSourceDay ? isDayDependent(definition, key) : getValueNature(definition, key) !== 'lasting'
  const originText = hasSourceDay ? formatShortDay(sourceDayOrName, targetDay) : sourceDayOrName
  return {
    record: Object.fromEntries(carriedOverEntries),
    origins: Object.fromEntries(
      entriesWithOrigin.map(([key]) => [
        key,
        { text: showsOrigin(key) ? originText : '', day: hasSourceDay ? sourceDayOrName : '' },
      ]),
    ),
  }
}

const getDateFields = ({ cards }: FormDefinition) =>
  cards.flatMap(({ fields }) => fields).filter((field) => field.kind === 'date')

/** Returns the key of the date that belongs to a value. */
export const findDateKey = (definition: FormDefinition, key: string): string | undefined =>
  getDateFields(definition).find(({ datedKey }) => datedKey === key)?.key

/** Returns whether the key belongs to a date whose finding is missing. Such a date was filled in automatically. */
export function isDateWithoutFinding(definition: FormDefinition, record: FormRecord, key: string): boolean {
  const { field } = findField(definition, key) ?? {}
  return field?.kind === 'date' && !!field.datedKey && !hasFinding(field, record)
}

/** Returns the keys of empty dates whose findings are filled in. */
export const findMissingDateKeys = (definition: FormDefinition, record: FormRecord): string[] =>
  getDateFields(definition).flatMap((field) =>
    field.datedKey && hasFinding(field, record) && isEmptyFor.required(record[field.key]) ? field.key : [],
  )

/**
 * Returns the origins of findings that were carried over into a stored record. Such a finding has the same date as in an
 * earlier record.
 */
export function findCarriedOverOrigins(
  definition: FormDefinition,
  record: FormRecord,
  day: string,
  earlierRecords: readonly FormRecord[],
): Origins {
  const carriedOverOrigins = getDateFields(definition).map(({ key, datedKey }) => {
    const findingDay = parseDay(record[key])
    if (!datedKey || !findingDay || findingDay >= day) return {}
    if (
      !earlierRecords.some(
        (earlierRecord) =>
          parseDay(earlierRecord[key]) === findingDay &&
          isSameValue(earlierRecord[datedKey], record[datedKey]),
      )
    )
      return {}
    return getCarriedOverValues(
      definition,
      { [datedKey]: record[datedKey], [key]: findingDay },
      findingDay,
      day,
    ).origins
  })
  return Object.assign({}, ...carriedOverOrigins)
}

export const carryOverFromArchive = (
  definition: FormDefinition,
  archiveValues: FormRecord,
): CarriedOverValues => getCarriedOverValues(definition, archiveValues, '个人档案', today())

/** Merges two sets of values. If both have a key, the more recent value is used. */
export function mergeCarriedOverValues(base: CarriedOverValues, added: CarriedOverValues): CarriedOverValues {
  const isAddedValueOlder = (key: string) => {
    const { day } = added.origins[key] ?? {}
    if (day === undefined || isEmptyFor.required(base.record[key])) return false
    const baseDay = base.origins[key]?.day
    return baseDay === undefined || baseDay > day
  }
  const keys = Object.keys(added.record).filter((key) => !isAddedValueOlder(key))
  const origins = { ...base.origins }
  for (const key of keys) delete origins[key]
  for (const key of keys) if (added.origins[key]) origins[key] = added.origins[key]
  return {
    record: { ...base.record, ...Object.fromEntries(keys.map((key) => [key, added.record[key]])) },
    origins,
  }
}

/** Returns a text such as "10:32 血压计测得；上次 141/81". */
export const describeValueOrigin = ({ origins }: Form, key: string): string => {
  const { text = '', replaced = [] } = origins[key] ?? {}
  return [text, replaced.length && `上次 ${replaced.join('、')}`].filter(Boolean).join('；')
}

/** Returns the origins of a field's values as one text, without repetitions. */
export const describeFieldOrigin = (form: Form, field: Field): string =>
  [...new Set(keysOf(field).map((key) => describeValueOrigin(form, key)))].filter(Boolean).join('；')

/** Returns whether the text is the day of an earlier record from which a value of the field was copied. */
export const isDayOfEarlierRecord = ({ origins }: Form, field: Field, text: string): boolean =>
  keysOf(field).some((key) => origins[key]?.day && origins[key].text === text)

/** Fills in values that are derived from others. If those were carried over, the derived values get the same origin. */
export function fillDerivedValues(form: Form, sourceKeys: readonly string[], values: FormRecord): void {
  const origin = sourceKeys
    .map((key) => form.origins[key])
    .find((candidate) => candidate?.text && candidate.day !== undefined)
  const origins = origin && Object.fromEntries(Object.keys(values).map((key) => [key, origin]))
  form.fill(values, origins)
}

/**
 * Runs the blur handlers of the fields with these keys, which recalculate derived values such as the body mass index.
 */
export function updateDerivedValues(form: Form, keys: readonly string[]): void {
  for (const field of new Set(keys.map((key) => findField(form.definition, key)?.field))) {
    if (field) form.blur(field, undefined)
  }
}

/**
 * Returns the values that were typed, selected or measured since the form was opened, even if they equal a carried-over
 * value.
 */
export function getEnteredValues(
  { definition, record, origins }: Form,
  baseline: CarriedOverValues,
): FormRecord {
  const isEntered = (key: string) => {
    const hasChanged = !isSameValue(baseline.record[key], record[key])
    // A value that was imported from another visit counts as entered, but not as measured.
    if (origins[key]?.day !== undefined) return hasChanged && getValueNature(definition, key) !== 'measured'
    return hasChanged || baseline.origins[key]?.day !== undefined
  }
  return Object.fromEntries(Object.entries(record).filter(([key]) => isEntered(key)))
}
