/*
 * Checks with the real forms that a value isn't stored once another answer makes its field
 * inapplicable. The first test derives answers from each field's own condition, so new conditional
 * fields are covered without a new case. The second compares stored and current answers to fix
 * when a hidden text is dropped and when it stays.
 */
import { expect, it } from 'vitest'
import { createArchiveForm } from '@/modules/archive/form'
import { checkupForm } from '@/modules/checkup/form'
import { copdForm } from '@/modules/copd/form'
import { copdActiveVisitForm } from '@/modules/copd-active/form'
import { diabetesForm } from '@/modules/diabetes/form'
import { generalForm } from '@/modules/general/form'
import { BACKEND_SUPPORT } from '@/modules/general/server-fields'
import { hypertensionForm } from '@/modules/hypertension/form'
import { copdArchiveForm } from '@/modules/special-archives/form'
import { getDicVal } from './codes'
import { omitInapplicableValues } from './conditions'
import { type Form, type FormCondition, type FormDefinition, type FormRecord, keysOf } from './types'
import { useForm } from './use-form'

/** Returns answers that meet the condition, or that don't if `holds` is false. */
function createAnswers(form: Form, condition: FormCondition, holds: boolean): FormRecord {
  // A negation is met by answers that break its inner condition, so the goal is flipped and passed
  // down.
  if ('not' in condition) return createAnswers(form, condition.not, !holds)
  if ('all' in condition || 'any' in condition) {
    const parts = 'all' in condition ? condition.all : condition.any
    // Every part gets the same goal, even for `any`. To break an `any` condition, all its parts
    // have to fail. If two parts use the same key, the later answer wins.
    return Object.assign({}, ...parts.map((part) => createAnswers(form, part, holds)))
  }
  if (!('key' in condition)) return {}
  const getCode = () => {
    // This condition names an option by its text, while records hold codes, so the text is looked
    // up in the form's options.
    if ('chosen' in condition) return getDicVal(form.options(condition.of), condition.chosen)
    return 'has' in condition ? condition.has : [condition.is].flat()[0]
  }
  return { [condition.key]: holds ? getCode() : 'another' }
}

it.each<[string, FormDefinition]>([
  ['archive', createArchiveForm([], { onResidentSelected() {}, onIdNumberEntered() {} })],
  ['hypertension visit', hypertensionForm],
  ['diabetes visit', diabetesForm],
  ['COPD visit', copdForm],
  ['active COPD visit', copdActiveVisitForm],
  ['general visit', generalForm],
  ['COPD archive', copdArchiveForm.form],
  ['check-up', checkupForm],
])('stores no value of a field that another answer hides or disables: %s', (_, definition) => {
  // Switches on every flag in `BACKEND_SUPPORT`, so that no field is judged with one of them off.
  const serverFields = Object.fromEntries(Object.keys(BACKEND_SUPPORT).map((field) => [field, true]))
  const form = useForm({ definition, record: {}, settings: () => ({}), state: serverFields })
  const storedValues = definition.cards.flatMap(({ fields }) =>
    fields.flatMap((field) => {
      const { show, enable, label } = field
      const condition = show ?? enable
      const metAnswers = condition && createAnswers(form, condition, true)
      // Skips fields without a condition, and those whose condition yields no answer to change.
      if (!metAnswers || !Object.keys(metAnswers).length) return []
      const values = Object.fromEntries(keysOf(field).map((key) => [key, '夜间胸闷']))
      const baseline = { ...metAnswers, ...values }
      // Only the controlling answers change. The field's own text stays as it was, so it has to be
      // removed by `omitInapplicableValues`.
      const record = { ...baseline, ...createAnswers(form, condition, false) }
      const recordToSave = omitInapplicableValues(form, baseline, record)
      return {
        label,
        asks: form.holds(condition, baseline),
        stored: keysOf(field)
          .map((key) => recordToSave[key])
          .join(''),
      }
    }),
  )
  expect(storedValues).toEqual(storedValues.map(({ label }) => ({ label, asks: true, stored: '' })))
})

// The third case has '1' in the baseline and the number 1 in the form. They count as the same
// answer, so the hidden text is kept. In the second case the text is unchanged too, but the answer
// went from '3' to '1', so the text goes.
it.each<
  [title: string, baseline: [answer: string, text: string], form: [string | number, string], stored: string]
>([
  ['omits a text when the doctor returns to the answer that hides it', ['1', ''], ['1', '皮疹'], ''],
  ['omits a stored text when a new answer hides it', ['3', '皮疹'], ['1', '皮疹'], ''],
  ['keeps a hidden text from the server if nothing has changed', ['1', '皮疹'], [1, '皮疹'], '皮疹'],
  ['stores a text if the answer asks for it', ['1', ''], ['2', '皮疹'], '皮疹'],
])('%s', (_, baselineValues, formValues, stored) => {
  const createRecord = ([adverseReactions, advDrugReacDescr]: unknown[]) => ({
    adverseReactions,
    advDrugReacDescr,
  })
  const form = useForm({
    definition: diabetesForm,
    record: createRecord([...formValues]),
    settings: () => ({}),
  })
  // An omitted text is expected as an empty text under its key, not as a missing key.
  expect(omitInapplicableValues(form, createRecord([...baselineValues]))).toEqual(
    createRecord([formValues[0], stored]),
  )
})
