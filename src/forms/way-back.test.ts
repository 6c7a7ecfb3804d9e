/*
 * Checks that a form takes back what its handlers wrote once the triggering value is corrected. A
 * small form table wires three fields to `withUndo` and `clearFieldsWhile`, and short step
 * functions play the person filling it in. The cases run their steps in order on a fresh form,
 * then compare the record and the origin of the verdict with what should be left.
 */
import { expect, it } from 'vitest'
import type { Form, FormDefinition } from './types'
import { useForm } from './use-form'
import { clearFieldsWhile, withUndo } from './way-back'

const table: FormDefinition = {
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
 * The order must match the fields of the card, since the steps below address fields by these
 * names.
 */
const [glucose, verdict, smokes, everyDay] = table.cards[0]!.fields
const type = (text: string) => (form: Form) => form.set(glucose!, 'glucose', text, 'input')
const say = (text: string) => (form: Form) => form.set(verdict!, 'verdict', text, 'input')
const answer = (code: string) => (form: Form) => form.set(smokes!, 'smokes', code, 'change')
const deny = (code: string) => (form: Form) => form.set(everyDay!, 'everyDay', code, 'change')
/**
 * Without its undo entries a rule has no former state to bring back, so a later answer counts as a
 * new one.
 */
const save = (form: Form) => form.undoEntries.clear()

it.each<[what: string, steps: ((form: Form) => void)[], left: object]>([
  ['what follows from a value', [type('9')], { verdict: '高' }],
  [
    'what stood there before, once that is deleted again',
    [type('9'), type('98'), type('9'), type('')],
    { verdict: '正常' },
  ],
  ['what was written there since', [type('9'), say('可疑'), type('')], { verdict: '可疑' }],
  ['nothing beside an answer that leaves no room for it', [answer('n')], { daily: '', since: '' }],
  [
    'all of it once that is taken back, also by a third answer',
    [answer('n'), answer('past')],
    { daily: '20', since: '18' },
  ],
  [
    'all of it once two slips are taken back, the last one first',
    [answer('n'), deny('n'), deny(''), answer('y')],
    { daily: '20', since: '18' },
  ],
  [
    'nothing after a save, when the answer was meant',
    [answer('n'), save, answer('y')],
    { daily: '', since: '' },
  ],
])('leaves %s', (_, steps, left) => {
  // `smokes` starts as 'y' with 20 and 18 filled in, so 'n' has something to clear and 'y'
  // something to restore.
  const record = { glucose: '', verdict: '正常', smokes: 'y', daily: '20', since: '18' }
  const form = useForm({ definition: table, record, settings: () => ({}) })
  form.load(record, { verdict: { text: '12月1日', day: '2026-12-01' } })
  for (const step of steps) step(form)
  expect(form.record).toMatchObject(left)
  // The origin must travel with the text: it is back when 正常 is restored, and gone once 高 or 可疑
  // stands there.
  expect(form.origins.verdict?.text).toBe(form.record.verdict === '正常' ? '12月1日' : undefined)
})
