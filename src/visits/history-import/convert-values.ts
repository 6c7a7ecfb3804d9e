import { isEmptyFor } from '@/common/emptiness'
import { partten } from '@/dictionary'
import { translateCodes } from '@/forms/codes'
import { type KeyMapping, mapRecord } from '@/forms/map-record'
import { getBodyMassIndex } from '@/forms/measurements/body-mass'
import type { FormRecord } from '@/forms/types'
import type { ImportField } from './fields'
import type { ImportMapping, SharedValueMapping } from './mapping'

const isEmpty = isEmptyFor.import

const toValueMappings = (mapping: ImportMapping[ImportField]): SharedValueMapping[] =>
  [mapping ?? []].flat().map((part) => (typeof part === 'string' ? { keys: [part] } : part))

const getOptionItems = (options: NonNullable<SharedValueMapping['options']>) =>
  typeof options === 'string' ? partten[options] : options

/** Translates a value from one mapping to another. Returns undefined if there is no equivalent. */
function translateValue(value: unknown, from: SharedValueMapping, to: SharedValueMapping): unknown {
  if (from.options !== to.options) {
    if (!from.options || !to.options) return undefined
    return translateCodes(value, getOptionItems(from.options), getOptionItems(to.options)) || undefined
  }
  const intermediateValue = from.read && from.read !== to.read ? from.read(value) : value
  return to.write && from.write !== to.write ? to.write(intermediateValue) : intermediateValue
}

function copyMappedValue(source: FormRecord, from: SharedValueMapping, to: SharedValueMapping): FormRecord {
  const filledKey = from.keys.find((name) => !isEmpty(source[name]))
  if (!filledKey) return {}
  const keyMappings: KeyMapping[] = to.keys.map((name) => [
    filledKey,
    name,
    (value) => translateValue(value, from, to),
  ])
  const relatedMappings: KeyMapping[] = Object.entries(to.beside ?? {}).map(([name, convert]) => [
    filledKey,
    name,
    convert,
  ])
  return mapRecord(source, [...keyMappings, ...relatedMappings], { isEmpty })
}

/** Returns the value of one field under the keys of another kind. */
export function convertValue(
  source: FormRecord,
  from: ImportMapping[ImportField],
  to: ImportMapping[ImportField],
): FormRecord {
  const sourceMappings = toValueMappings(from)
  return Object.assign(
    {},
    ...toValueMappings(to).map(
      (part, i) => sourceMappings[i] && copyMappedValue(source, sourceMappings[i], part),
    ),
  )
}

/** Returns the keys under which the form shows a field. */
export const getShownKeys = (mapping: ImportMapping[ImportField]): string[] =>
  toValueMappings(mapping).flatMap(({ keys }) => keys.slice(0, 1))

/** Returns all values that two kinds of visits share, under the keys of the second. */
export function convertValues(source: FormRecord, from: ImportMapping, to: ImportMapping): FormRecord {
  const fieldNames = Object.keys(to) as ImportField[]
  const convertedValues: FormRecord = Object.assign(
    {},
    ...fieldNames.map((name) => convertValue(source, from[name], to[name])),
  )
  // Some visits have height and weight, but no body mass index.
  const [height, weight, existingBmi] = (['height', 'weight', 'bmi'] as const).map(
    (name) => convertedValues[getShownKeys(to[name])[0] ?? ''],
  )
  const bmi = isEmpty(existingBmi) && getBodyMassIndex(weight, height)
  return bmi ? { ...convertedValues, ...convertValue({ bmi }, 'bmi', to.bmi) } : convertedValues
}
