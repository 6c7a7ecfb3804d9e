/** A slip that is corrected at once has changed nothing, whatever the form has done about it meanwhile. */
import { isBlank } from '@/common/values'
import { isSame } from '@/records/versions'
import { answersIn } from './conditions'
import { natureOf } from './natures'
import { type Condition, type Form, type FormRecord, type FormTable, fieldWith, type Rule } from './types'

const pick = (source: FormRecord, keys: readonly string[]): FormRecord =>
  Object.fromEntries(keys.map((key) => [key, source[key] ?? '']))

/** The same number can be measured again; a text is the same finding. */
const isMeasured = (table: FormTable, key: string) =>
  natureOf(table, key) === 'measured' && fieldWith(table, key)?.field.kind !== 'text'

/** A value is measured again, and what follows from it is missing or from an earlier day. */
const isDue = ({ table, record, origins }: Form, keys: readonly string[], from: readonly string[]) =>
  from.some((key) => isMeasured(table, key) && !isBlank(record[key])) &&
  keys.some((key) => isBlank(record[key]) || origins[key]?.day !== undefined)

/**
 * A rule that replaces what stands in `keys` by the values in `from`. As long as what it wrote stands, a correction first
 * brings back what had stood there, and then counts as if it had been said at once.
 */
export function withWayBack(keys: readonly string[], from: readonly string[], replace: Rule): Rule {
  const rule: Rule = (form, value, before) => {
    if (!before) return replace(form, value)
    const { record, origins, replaced } = form
    const known = replaced.get(rule)
    const stands = known && keys.every((key) => isSame(record[key], known.written[key]))
    const former = stands ? known : { record: { ...record, ...before }, origins: { ...origins } }
    if (stands) form.fill(pick(former.record, keys), former.origins)
    const isOther = from.some((key) => !isSame(record[key], former.record[key]))
    if (isOther || isDue(form, keys, from)) replace(form, value, former.record)
    replaced.set(rule, { ...former, from, written: pick(record, keys) })
  }
  return rule
}

/** What an answer leaves no room for goes with it. */
export const emptyWhile = (answer: Condition, ...keys: readonly string[]): Rule =>
  withWayBack(keys, answersIn(answer), (form) => {
    if (form.holds(answer)) form.fill(pick({}, keys))
  })

/** For a field with several such rules. */
export const each =
  (rules: readonly Rule[]): Rule =>
  (form, value, before) => {
    for (const rule of rules) rule(form, value, before)
  }
