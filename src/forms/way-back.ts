/** A slip that is corrected at once has changed nothing, whatever the form has done about it meanwhile. */
import { isBlank } from '@/common/values'
import { isSameValue } from '@/records/versions'
import { getConditionKeys } from './conditions'
import { getValueNature } from './natures'
import {
  type FieldHandler,
  type Form,
  type FormCondition,
  type FormDefinition,
  type FormRecord,
  findField,
} from './types'

const pick = (source: FormRecord, keys: readonly string[]): FormRecord =>
  Object.fromEntries(keys.map((key) => [key, source[key] ?? '']))

/** The same number can be measured again; a text is the same finding. */
const isMeasured = (table: FormDefinition, key: string) =>
  getValueNature(table, key) === 'measured' && findField(table, key)?.field.kind !== 'text'

/** A value is measured again, and what follows from it is missing or from an earlier day. */
const isDue = (
  { definition: table, record, origins }: Form,
  keys: readonly string[],
  from: readonly string[],
) =>
  from.some((key) => isMeasured(table, key) && !isBlank(record[key])) &&
  keys.some((key) => isBlank(record[key]) || origins[key]?.day !== undefined)

/**
 * A rule that replaces what stands in `keys` by the values in `from`. As long as what it wrote stands, a correction first
 * brings back what had stood there, and then counts as if it had been said at once.
 */
export function withUndo(
  keys: readonly string[],
  from: readonly string[],
  replace: FieldHandler,
): FieldHandler {
  const rule: FieldHandler = (form, value, before) => {
    if (!before) return replace(form, value)
    const { record, origins, undoEntries: replaced } = form
    const known = replaced.get(rule)
    const stands = known && keys.every((key) => isSameValue(record[key], known.written[key]))
    const former = stands ? known : { record: { ...record, ...before }, origins: { ...origins } }
    if (stands) form.fill(pick(former.record, keys), former.origins)
    const isOther = from.some((key) => !isSameValue(record[key], former.record[key]))
    if (isOther || isDue(form, keys, from)) replace(form, value, former.record)
    replaced.set(rule, { ...former, from, written: pick(record, keys) })
  }
  return rule
}

/** What an answer leaves no room for goes with it. */
export const clearFieldsWhile = (answer: FormCondition, ...keys: readonly string[]): FieldHandler =>
  withUndo(keys, getConditionKeys(answer), (form) => {
    if (form.holds(answer)) form.fill(pick({}, keys))
  })

/** For a field with several such rules. */
export const combineHandlers =
  (rules: readonly FieldHandler[]): FieldHandler =>
  (form, value, before) => {
    for (const rule of rules) rule(form, value, before)
  }
