import { expect, it } from 'vitest'
import { createArchiveForm } from '@/modules/archive/form'
import { checkupForm } from '@/modules/checkup/form'
import { copdForm } from '@/modules/copd/form'
import { copdActiveForm } from '@/modules/copd-active/form'
import { diabetesForm } from '@/modules/diabetes/form'
import { generalForm } from '@/modules/general/form'
import { BACKEND_SUPPORT } from '@/modules/general/server-fields'
import { hypertensionForm } from '@/modules/hypertension/form'
import { copdArchiveForm } from '@/modules/special-archives/form'
import { getDicVal } from './codes'
import { omitInapplicableValues } from './conditions'
import { type Form, type FormCondition, type FormDefinition, type FormRecord, keysOf } from './types'
import { useForm } from './use-form'

/** Answers with which the condition holds, or doesn't. */
function answersFor(form: Form, condition: FormCondition, holds: boolean): FormRecord {
  if ('not' in condition) return answersFor(form, condition.not, !holds)
  if ('all' in condition || 'any' in condition) {
    const parts = 'all' in condition ? condition.all : condition.any
    return Object.assign({}, ...parts.map((part) => answersFor(form, part, holds)))
  }
  if (!('key' in condition)) return {}
  const code = () => {
    if ('chosen' in condition) return getDicVal(form.options(condition.of), condition.chosen)
    return 'has' in condition ? condition.has : [condition.is].flat()[0]
  }
  return { [condition.key]: holds ? code() : 'another' }
}

it.each<[string, FormDefinition]>([
  ['archive', createArchiveForm([], { chosen() {}, leftIdNumber() {} })],
  ['hypertension visit', hypertensionForm],
  ['diabetes visit', diabetesForm],
  ['COPD visit', copdForm],
  ['active COPD visit', copdActiveForm],
  ['general visit', generalForm],
  ['COPD archive', copdArchiveForm.form],
  ['check-up', checkupForm],
])('stores nothing that the doctor has taken back in the form of a %s', (_, table) => {
  const everything = Object.fromEntries(Object.keys(BACKEND_SUPPORT).map((field) => [field, true]))
  const form = useForm({ definition: table, record: {}, settings: () => ({}), state: everything })
  const asked = table.cards.flatMap(({ fields }) =>
    fields.flatMap((field) => {
      const { show, enable, label } = field
      const condition = show ?? enable
      const yes = condition && answersFor(form, condition, true)
      if (!yes || !Object.keys(yes).length) return []
      const texts = Object.fromEntries(keysOf(field).map((key) => [key, '夜间胸闷']))
      const before = { ...yes, ...texts }
      const now = { ...before, ...answersFor(form, condition, false) }
      const said = omitInapplicableValues(form, before, now)
      return {
        label,
        asks: form.holds(condition, before),
        stored: keysOf(field)
          .map((key) => said[key])
          .join(''),
      }
    }),
  )
  expect(asked).toEqual(asked.map(({ label }) => ({ label, asks: true, stored: '' })))
})

it.each<
  [what: string, before: [answer: string, text: string], now: [string | number, string], stored: string]
>([
  ['a text that was typed and taken back', ['1', ''], ['1', '皮疹'], ''],
  ['a text of before, beside a new answer', ['3', '皮疹'], ['1', '皮疹'], ''],
  ['what a server had there', ['1', '皮疹'], [1, '皮疹'], '皮疹'],
  ['what is asked for', ['1', ''], ['2', '皮疹'], '皮疹'],
])('stores of %s only what holds', (_, before, now, stored) => {
  const record = ([adverseReactions, advDrugReacDescr]: unknown[]) => ({ adverseReactions, advDrugReacDescr })
  const form = useForm({ definition: diabetesForm, record: record([...now]), settings: () => ({}) })
  expect(omitInapplicableValues(form, record([...before]))).toEqual(record([now[0], stored]))
})
