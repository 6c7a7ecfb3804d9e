/** A slip that is corrected at once has changed nothing, whatever the form has done about it meanwhile. */
import { text } from '@/common/values'
import type { Carried } from './natures'
import type { Condition, Form, FormRecord, Rule } from './types'

/**
 * A rule that replaces what stands in `keys`, by the values of other fields or by what is answered there. As soon as
 * these are again what they were, what stood beside them comes back, unless something of it was written otherwise since.
 */
export function withWayBack(
  keys: readonly string[],
  from: readonly string[] | Condition,
  replace: Rule,
): Rule {
  /** What stood in the keys, by what it went with. */
  const formerIn = new WeakMap<Form, Map<string, Carried>>()
  const rule: Rule = (form, value, before) => {
    if (!before) return replace(form, value)
    const { record, origins, writtenBy } = form
    const causeIn = (one: FormRecord) =>
      'length' in from ? from.map((key) => text(one[key])).join('\n') : String(form.holds(from, one))
    const last = { ...record, ...before }
    const [then, now] = [causeIn(last), causeIn(record)]
    const isUntouched = keys.every((key) => writtenBy.get(key) === rule)
    const former = (isUntouched && formerIn.get(form)) || new Map<string, Carried>()
    if (then !== now) {
      const pick = (source: FormRecord) =>
        Object.fromEntries(keys.flatMap((key) => (key in source ? [[key, source[key]]] : [])))
      former.set(then, { record: pick(last), origins: pick(origins) as Carried['origins'] })
    }
    const back = then === now ? undefined : former.get(now)
    if (back) form.fill(back.record, back.origins)
    else replace(form, value, before)
    formerIn.set(form, former)
    for (const key of keys) writtenBy.set(key, rule)
  }
  return rule
}

/** What an answer leaves no room for goes with it. */
export const emptyWhile = (answer: Condition, ...keys: readonly string[]): Rule =>
  withWayBack(keys, answer, (form) => {
    if (form.holds(answer)) form.fill(Object.fromEntries(keys.map((key) => [key, ''])))
  })

/** For a field with several such rules. */
export const each =
  (rules: readonly Rule[]): Rule =>
  (form, value, before) => {
    for (const rule of rules) rule(form, value, before)
  }
