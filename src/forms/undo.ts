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
const isDerivedValueOutdated = (
  { definition, record, origins }: Form,
  targetKeys: readonly string[],
  sourceKeys: readonly string[],
) =>
  sourceKeys.some((key) => isMeasurement(definition, key) && !isBlank(record[key])) &&
  targetKeys.some((key) => isBlank(record[key]) || origins[key]?.day !== undefined)

/**
 * Creates a field handler that overwrites the values of `targetKeys` depending on those of `sourceKeys`. If the doctor
 * corrects a source and the targets are still as written, their former values are restored first, as if there had been no
 * typo.
 */
export function withUndo(
  targetKeys: readonly string[],
  sourceKeys: readonly string[],
  overwriteTargets: FieldHandler,
): FieldHandler {
  const handler: FieldHandler = (form, value, formerValues) => {
    if (!formerValues) return overwriteTargets(form, value)
    const { record, origins, undoEntries } = form
    const undoEntry = undoEntries.get(handler)
    const canUndo = undoEntry && targetKeys.every((key) => isSameValue(record[key], undoEntry.written[key]))
    const formerState = canUndo
      ? undoEntry
      : { record: { ...record, ...formerValues }, origins: { ...origins } }
    if (canUndo) form.fill(pickValues(formerState.record, targetKeys), formerState.origins)
    const hasSourceChanged = sourceKeys.some((key) => !isSameValue(record[key], formerState.record[key]))
    if (hasSourceChanged || isDerivedValueOutdated(form, targetKeys, sourceKeys))
      overwriteTargets(form, value, formerState.record)
    undoEntries.set(handler, { ...formerState, from: sourceKeys, written: pickValues(record, targetKeys) })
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
  (form, value, formerValues) => {
    for (const handler of handlers) handler(form, value, formerValues)
  }
