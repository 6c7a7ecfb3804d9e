/*
 * Checks validation against a form whose last field is only visible after a certain answer. The
 * tests cover which rule fails first, the order of failures, the error texts left on the form, and
 * the separate search for missing required values.
 */
import { expect, it } from 'vitest'
import { createOptions } from '@/dictionary/options/option'
import {
  getFailureMessages,
  getMissingFields,
  numberWithin,
  oneOf,
  required,
  type ValidationRules,
  validateForm,
} from './checks'
import type { FormDefinition, FormRecord } from './types'
import { useForm } from './use-form'

const definition: FormDefinition = {
  cards: [
    {
      title: '体征',
      fields: [
        { kind: 'pair', label: '血压', keys: ['upper', 'lower'], placeholders: ['收缩压', '舒张压'] },
        { kind: 'choice', label: '不良反应', key: 'reaction', options: 'sfBadList' },
        { kind: 'text', label: '描述', key: 'text', show: { key: 'reaction', is: 'y' } },
      ],
    },
  ],
}

/**
 * `unseen` has no field in the definition, so its rule must never produce a failure. The order
 * here differs from that of the form on purpose: failures have to follow the form, with `upper`
 * before `reaction`.
 */
const rules: ValidationRules = {
  unseen: required('看不见'),
  text: required('描述不能为空'),
  reaction: [required('不良反应不能为空'), oneOf(createOptions('y 有', 'n 无'), '不良反应不能为空')],
  upper: [required('血压不能为空'), numberWithin(50, 220, '收缩压要在50-220')],
  lower: required('血压不能为空'),
}

const openForm = (record: FormRecord) => useForm({ definition, record, settings: () => ({}) })

// Both '0' and 0 count as filled in. '14o' becomes NaN, which fails the range check just as 221
// does. An empty `upper` only reports the required rule, because the range rule skips empty
// values. The description is checked only while `reaction` is 'y'.
it.each([
  [{ upper: '220', lower: '0', reaction: 'n' }, []],
  [{ upper: '221', lower: 0, reaction: 'n' }, ['upper 收缩压要在50-220']],
  [{ upper: '14o', lower: '80', reaction: 'n' }, ['upper 收缩压要在50-220']],
  [{ upper: '120', lower: '80', reaction: '2' }, ['reaction 不良反应不能为空']],
  [{ upper: '120', lower: '80', reaction: 'y' }, ['text 描述不能为空']],
  [{ text: '' }, ['upper 血压不能为空', 'lower 血压不能为空', 'reaction 不良反应不能为空']],
])('returns the validation errors of %j in the order of the form', (record, failureTexts) => {
  const failures = validateForm(openForm(record), rules)
  expect(failures.map(({ key, message }) => `${key} ${message}`)).toEqual(failureTexts)
})

it('returns a message once, and shows it at each field that has the error', () => {
  const form = openForm({})
  expect(getFailureMessages(validateForm(form, rules))).toEqual(['血压不能为空', '不良反应不能为空'])
  expect(Object.keys(form.errors)).toEqual(['upper', 'lower', 'reaction'])
  // A partial validation still clears the errors of all fields first, so those of `upper` and
  // `reaction` disappear although only `lower` is checked again.
  validateForm(form, rules, ['lower'])
  expect(form.errors).toEqual({ lower: '血压不能为空' })
})

it('returns the required fields that are empty', () => {
  // A blank text counts as missing, but the number 0 doesn't. `text` is required too, yet it is
  // hidden without a reaction and so isn't reported.
  const form = openForm({ upper: ' ', lower: 0 })
  expect(getMissingFields(form, rules)).toEqual(['upper', 'reaction'])
  expect(getMissingFields(form, rules, ['reaction', 'lower'])).toEqual(['reaction'])
})
