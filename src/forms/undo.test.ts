/*
 * Runs field handlers made by withUndo and clearFieldsWhile on a real form, to check when
 * overwritten values come back. Each case loads the same record, plays its steps through form.set,
 * and then compares the values and the origin of the verdict.
 */
import { expect, it } from 'vitest'
import type { Form, FormDefinition } from './types'
import { clearFieldsWhile, withUndo } from './undo'
import { useForm } from './use-form'

/**
 * Both choices clear "daily", so their undo entries overlap. "daily" and "since" have no field
 * here, because the handlers fill the record by key.
 */
const definition: FormDefinition = {
  cards: [
    {
      title: '',
      fields: [
        {
          kind: 'number',
          label: '血糖',
          key: 'glucose',
          on: {
            input: withUndo(
              ['verdict'],
              ['glucose'],
              (form) => form.record.glucose && form.fill({ verdict: '高' }),
            ),
          },
        },
        { kind: 'text', label: '结论', key: 'verdict' },
        {
          kind: 'choice',
          label: '吸烟',
          key: 'smokes',
          options: () => [],
          on: { change: clearFieldsWhile({ key: 'smokes', is: 'n' }, 'daily', 'since') },
        },
        {
          kind: 'choice',
          label: '每日吸烟',
          key: 'everyDay',
          options: () => [],
          on: { change: clearFieldsWhile({ key: 'everyDay', is: 'n' }, 'daily') },
        },
      ],
    },
  ],
}
/**
 * Follows the order of the fields above, so a field inserted there shifts these names.
 */
const [glucose, verdict, smokes, everyDay] = definition.cards[0]!.fields
/**
 * The event has to match the one under which the field registers its handler, otherwise set
 * changes the value and runs nothing.
 */
const enterGlucose = (text: string) => (form: Form) => form.set(glucose!, 'glucose', text, 'input')
const enterVerdict = (text: string) => (form: Form) => form.set(verdict!, 'verdict', text, 'input')
const selectSmokes = (code: string) => (form: Form) => form.set(smokes!, 'smokes', code, 'change')
const selectEveryDay = (code: string) => (form: Form) => form.set(everyDay!, 'everyDay', code, 'change')
/**
 * Imitates what a save does to the undo data. Without an entry, the next answer takes the emptied
 * fields as the former state.
 */
const saveForm = (form: Form) => form.undoEntries.clear()

// With "9", "98", "9" and "", each step first restores "正常" and then compares the glucose with the
// empty text from before the first step. Only the last step finds it unchanged, so the verdict
// isn't overwritten again.
it.each<[title: string, steps: ((form: Form) => void)[], expectedValues: object]>([
  ['fills in the verdict for a value', [enterGlucose('9')], { verdict: '高' }],
  [
    'restores the former verdict when the value is deleted',
    [enterGlucose('9'), enterGlucose('98'), enterGlucose('9'), enterGlucose('')],
    { verdict: '正常' },
  ],
  [
    'keeps a verdict that the doctor has typed since',
    [enterGlucose('9'), enterVerdict('可疑'), enterGlucose('')],
    { verdict: '可疑' },
  ],
  ['clears the fields that an answer makes inapplicable', [selectSmokes('n')], { daily: '', since: '' }],
  [
    'restores the cleared fields for any other answer',
    [selectSmokes('n'), selectSmokes('past')],
    { daily: '20', since: '18' },
  ],
  [
    'restores the cleared fields after two wrong answers, corrected in reverse order',
    [selectSmokes('n'), selectEveryDay('n'), selectEveryDay(''), selectSmokes('y')],
    { daily: '20', since: '18' },
  ],
  [
    'restores nothing after a save',
    [selectSmokes('n'), saveForm, selectSmokes('y')],
    { daily: '', since: '' },
  ],
])('%s', (_, steps, expectedValues) => {
  const record = { glucose: '', verdict: '正常', smokes: 'y', daily: '20', since: '18' }
  const form = useForm({ definition, record, settings: () => ({}) })
  form.load(record, { verdict: { text: '12月1日', day: '2026-12-01' } })
  for (const step of steps) step(form)
  expect(form.record).toMatchObject(expectedValues)
  // The origin has to return together with the value. fill deletes it when "高" is written, and so
  // does set when the doctor types a verdict. The smoking cases never touch it.
  expect(form.origins.verdict?.text).toBe(form.record.verdict === '正常' ? '12月1日' : undefined)
})
