/** A slip that is corrected at once has changed nothing, whatever the form has done about it meanwhile. */
import { isBlank, text } from '@/common/values'
import { type Carried, natureOf } from './natures'
import type { Condition, Form, FormRecord, Rule } from './types'

const pick = (source: FormRecord, keys: readonly string[]): FormRecord =>
  Object.fromEntries(keys.map((key) => [key, source[key] ?? '']))

/** What stood in the keys of a rule, and the values of other fields that it went with. */
interface Former extends Carried {
  beside: FormRecord
  /** The rules that had written there, so that slips can be taken back one after the other. */
  writers: [key: string, rule: Rule][]
}

/**
 * A rule that replaces what stands in `keys`, by the values of other fields or by what is answered there. As soon as
 * these are again what they were, what stood beside them comes back. Whoever corrects a slip otherwise has all as if there
 * had been none. What was written otherwise since stays.
 */
export function withWayBack(
  keys: readonly string[],
  from: readonly string[] | Condition,
  replace: Rule,
): Rule {
  const sources = 'length' in from ? from : []
  /** By the values or the answer; the first one is from before any slip. */
  const formerIn = new WeakMap<Form, Map<string, Former>>()
  const rule: Rule = (form, value, before) => {
    const { table, record, origins, writtenBy } = form
    if (!before) {
      const [stood, writers] = [{ ...record }, [...writtenBy]]
      replace(form, value)
      // Who only looks at a value has written nothing.
      for (const [key, writer] of writers) if (record[key] === stood[key]) writtenBy.set(key, writer)
      return
    }
    const causeIn = (one: FormRecord) =>
      'length' in from ? sources.map((key) => text(one[key] || '')).join('\n') : String(form.holds(from, one))
    const last = { ...record, ...before }
    const [then, now] = [causeIn(last), causeIn(record)]
    const known = keys.every((key) => writtenBy.get(key) === rule) ? formerIn.get(form) : undefined
    // What is typed again is of today, and so is what belongs to it.
    const isAnew = sources.some(
      (key) => key in before && natureOf(table, key) === 'measured' && !isBlank(record[key]),
    )
    if (then === now) {
      if (isAnew) for (const key of keys) delete origins[key]
      if (sources.length) return
      replace(form, value, before)
      if (!known) return
    } else {
      const former = known ?? new Map<string, Former>()
      const carried = { record: pick(last, keys), origins: pick(origins, keys) as Carried['origins'] }
      const writers = [...writtenBy].filter(([key, writer]) => keys.includes(key) && writer !== rule)
      former.set(then, { ...carried, beside: pick(last, sources), writers })
      formerIn.set(form, former)
      const [first] = former.values()
      const back = former.get(now)
      if (back) {
        form.fill(back.record, isAnew ? {} : back.origins)
        for (const [key, writer] of back.writers) writtenBy.set(key, writer)
      } else {
        if (known) form.fill(first!.record, first!.origins)
        replace(form, value, { ...before, ...first!.beside })
      }
    }
    // Where nothing was replaced, another rule may have something to bring back.
    for (const key of keys) if (!writtenBy.has(key)) writtenBy.set(key, rule)
  }
  return rule
}

/** What an answer leaves no room for goes with it. */
export const emptyWhile = (answer: Condition, ...keys: readonly string[]): Rule =>
  each(
    keys.map((key) =>
      withWayBack([key], answer, (form) => {
        if (form.holds(answer)) form.fill({ [key]: '' })
      }),
    ),
  )

/** For a field with several such rules. */
export const each =
  (rules: readonly Rule[]): Rule =>
  (form, value, before) => {
    for (const rule of rules) rule(form, value, before)
  }
