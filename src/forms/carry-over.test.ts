/*
 * Checks which values are copied from an earlier record, which origin each one gets, and how
 * origins change once values are derived, typed or measured. One small form definition serves all
 * tests, and the later ones load it into a real form, so that field handlers and origins work
 * together.
 */
import { expect, it } from 'vitest'
import { fillDerivedValues, getCarriedOverValues, getValueNature } from './carry-over'
import type { FormDefinition } from './types'
import { useForm } from './use-form'

/**
 * Covers each way to find a nature: `aim` has its own within the pair, `height` overrides its
 * card, `index` inherits from the card, and `drug` has neither. `level` belongs to no field and is
 * only written by the blur handler of `index`.
 */
const definition: FormDefinition = {
  cards: [
    {
      title: '体征',
      nature: 'measured',
      fields: [
        {
          kind: 'pair',
          label: '体重',
          keys: ['weight', 'aim'],
          placeholders: ['', ''],
          natures: ['measured', 'usual'],
        },
        { kind: 'number', label: '身高', key: 'height', nature: 'lasting' },
        { kind: 'number', label: '指数', key: 'index', on: { blur: (form) => form.fill({ level: '2' }) } },
        { kind: 'photo', label: '拍照', key: 'photo' },
      ],
    },
    { title: '用药', fields: [{ kind: 'text', label: '药物', key: 'drug' }] },
  ],
}

it('returns the value nature of a field, or else that of its card', () => {
  const keys = ['weight', 'aim', 'height', 'index', 'photo', 'drug', 'unknown']
  expect(keys.map((key) => getValueNature(definition, key))).toEqual([
    ...['measured', 'usual', 'lasting', 'measured', 'own', 'lasting', 'lasting'],
  ])
})

// A year after 2024-12-20 is later than 2025-03-05, so month and day are enough. A year after
// 2023-12-20 is not, so the year is shown instead of the day.
it.each([
  ['2024-12-20', '2025-03-05', '12月20日'],
  ['2023-12-20', '2025-03-05', '23年12月'],
])('copies a weight from %s into a record of %s, and shows its day as %s', (from, to, text) => {
  const source = { weight: '60', drug: '氨氯地平', index: '', photo: 'data:' }
  // The empty `index` is copied without an origin, and the photo is not copied at all. The drug is
  // lasting, so it keeps its source day but has no text to show.
  expect(getCarriedOverValues(definition, source, from, to)).toEqual({
    record: { weight: '60', drug: '氨氯地平', index: '' },
    origins: { weight: { text, day: from }, drug: { text: '', day: from } },
  })
  expect(getCarriedOverValues(definition, source, to, to).origins).toEqual({})
})

it('gives a derived value the origin of the values from which it is calculated', () => {
  const { record, origins } = getCarriedOverValues(
    definition,
    { weight: '60', height: '170' },
    '2025-01-20',
    '2025-03-05',
  )
  const form = useForm({ definition, record: {}, settings: () => ({}) })
  form.load(record, origins)
  // The height is lasting and its origin text is empty, so the weight's origin is the one passed
  // on to `index`.
  fillDerivedValues(form, ['weight', 'height'], { index: '20.76' })
  expect(form.origins.index).toEqual({ text: '1月20日', day: '2025-01-20' })
  form.set(definition.cards[0]!.fields[0]!, 'weight', '61', 'input')
  // Typing has removed the weight's origin, and the height's has no text. With no origin to pass
  // on, the derived `index` loses its old one.
  fillDerivedValues(form, ['weight', 'height'], { index: '21.11' })
  expect(form.origins).toEqual({ height: { text: '', day: '2025-01-20' } })
})

it('runs the field handlers for a reading as for a typed value', () => {
  const form = useForm({ definition, record: {}, settings: () => ({}) })
  form.enterValues({ index: '21' }, '10:32 秤测得')
  expect(form.record).toEqual({ index: '21', level: '2' })
  expect(form.origins).toEqual({ index: { text: '10:32 秤测得' } })
})
