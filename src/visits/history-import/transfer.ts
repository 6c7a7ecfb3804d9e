import { isEmptyFor } from '@/common/emptiness'
import { partten } from '@/dictionary'
import { translateCodes } from '@/forms/codes'
import { type KeyMapping, mapRecord } from '@/forms/map-record'
import { bodyMassIndex } from '@/forms/measured/body-mass'
import type { FormRecord } from '@/forms/types'
import type { ImportField } from './fields'
import type { ImportMapping, ValueMapping } from './place'

const isEmpty = isEmptyFor.import

const partsOf = (place: ImportMapping[ImportField]): ValueMapping[] =>
  [place ?? []].flat().map((part) => (typeof part === 'string' ? { keys: [part] } : part))

const listOf = (options: NonNullable<ValueMapping['options']>) =>
  typeof options === 'string' ? partten[options] : options

/** The value as the other place would put it; undefined when it has no words for it. */
function reword(value: unknown, from: ValueMapping, to: ValueMapping): unknown {
  if (from.options !== to.options) {
    if (!from.options || !to.options) return undefined
    return translateCodes(value, listOf(from.options), listOf(to.options)) || undefined
  }
  const common = from.read && from.read !== to.read ? from.read(value) : value
  return to.write && from.write !== to.write ? to.write(common) : common
}

function transferPart(source: FormRecord, from: ValueMapping, to: ValueMapping): FormRecord {
  const key = from.keys.find((name) => !isEmpty(source[name]))
  if (!key) return {}
  const rows: KeyMapping[] = to.keys.map((name) => [key, name, (value) => reword(value, from, to)])
  const beside: KeyMapping[] = Object.entries(to.beside ?? {}).map(([name, convert]) => [key, name, convert])
  return mapRecord(source, [...rows, ...beside], { isEmpty })
}

/** What a visit holds at one place, under the keys of another place. */
export function convertValue(
  source: FormRecord,
  from: ImportMapping[ImportField],
  to: ImportMapping[ImportField],
): FormRecord {
  const parts = partsOf(from)
  return Object.assign({}, ...partsOf(to).map((part, i) => parts[i] && transferPart(source, parts[i], part)))
}

/** The keys that the form shows for a place. */
export const getShownKeys = (place: ImportMapping[ImportField]): string[] =>
  partsOf(place).flatMap(({ keys }) => keys.slice(0, 1))

/** All that two kinds of visits have in common. */
export function convertValues(source: FormRecord, from: ImportMapping, to: ImportMapping): FormRecord {
  const names = Object.keys(to) as ImportField[]
  const values: FormRecord = Object.assign(
    {},
    ...names.map((name) => convertValue(source, from[name], to[name])),
  )
  // Not every visit that has height and weight says what follows from them.
  const [height, weight, known] = (['height', 'weight', 'bmi'] as const).map(
    (name) => values[getShownKeys(to[name])[0] ?? ''],
  )
  const bmi = isEmpty(known) && bodyMassIndex(weight, height)
  return bmi ? { ...values, ...convertValue({ bmi }, 'bmi', to.bmi) } : values
}
