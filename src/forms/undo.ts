/** Undo for typos: correcting a value restores what field handlers have overwritten because of the typo. */
import { isBlank } from '@/common/values'
import { isSameValue } from '@/records/versions'
import { getValueNature } from './carry-over'
import { getConditionKeys } from './conditions'
import {
  type FieldHandler,
  type Form,
  type FormCondition,
  type FormDefinition,
  type FormRecord,
  findField,
} from './types'

const pickValues = (source: FormRecord, keys: readonly string[]): FormRecord =>
  Object.fromEntries(keys.map((key) => [key, source[key] ?? '']))

/**
 * Returns whether the value is a measured number or choice. Texts are excluded, because typing the same text again is no
 * new measurement.
 */
const isMeasurement = (definition: FormDefinition, key: string) =>
  getValueNature(definition, key) === 'measured' && findField(definition, key)?.field.kind !== 'text'

/** Returns whether there is a measurement, but a value derived from it is empty or from an earlier record. */
const isOutdated = (
  { definition, record, origins }: Form,
  keys: readonly string[],
  from: readonly string[],
) =>
  from.some((key) => isMeasurement(definition, key) && !isBlank(record[key])) &&
  keys.some((key) => isBlank(record[key]) || origins[key]?.day !== undefined)

/**
 * Creates a field handler that overwrites `keys` depending on the values in `from`. If the doctor corrects such a value
 * and `keys` are still as written, their former values are restored first, as if there had been no typo.
 */
export function withUndo(
  keys: readonly string[],
  from: readonly string[],
  overwrite: FieldHandler,
): FieldHandler {
  const handler: FieldHandler = (form, value, before) => {
    if (!before) return overwrite(form, value)
    const { record, origins, undoEntries } = form
    const undoEntry = undoEntries.get(handler)
    const canUndo = undoEntry && keys.every((key) => isSameValue(record[key], undoEntry.written[key]))
    const formerState = canUndo ? undoEntry : { record: { ...record, ...before }, origins: { ...origins } }
    if (canUndo) form.fill(pickValues(formerState.record, keys), formerState.origins)
    const hasSourceChanged = from.some((key) => !isSameValue(record[key], formerState.record[key]))
    if (hasSourceChanged || isOutdated(form, keys, from)) overwrite(form, value, formerState.record)
    undoEntries.set(handler, { ...formerState, from, written: pickValues(record, keys) })
  }
  return handler
}

/** Creates a field handler that clears the fields while the condition is met. Correcting the answer restores them. */
export const clearFieldsWhile = (condition: FormCondition, ...keys: readonly string[]): FieldHandler =>
  withUndo(keys, getConditionKeys(condition), (form) => {
    if (form.holds(condition)) form.fill(pickValues({}, keys))
  })

export const combineHandlers =
  (handlers: readonly FieldHandler[]): FieldHandler =>
  (form, value, before) => {
    for (const handler of handlers) handler(form, value, before)
  }
