/** Whoever taps beside it and corrects it at once has changed nothing: tried in every field of the forms with rules. */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { omitInapplicableValues, toCodes } from './forms/conditions'
import { type Field, type Form, type FormDefinition, type FormRecord, keysOf } from './forms/types'
import { useForm } from './forms/use-form'
import { createArchiveForm } from './modules/archive/form'
import { checkupForm } from './modules/checkup/form'
import { createContractForm } from './modules/contract/form'
import { copdForm } from './modules/copd/form'
import { copdActiveForm } from './modules/copd-active/form'
import { diabetesForm } from './modules/diabetes/form'
import { generalForm } from './modules/general/form'
import { hypertensionForm } from './modules/hypertension/form'
import { installTestPlatform } from './platform/testing'

const settings = {
  followupClass: { value: true, systolicPress: 140, diastolicPress: 90, fasBdGluMg: 7 },
  isAutoAddVisit: true,
  velmoraFollowup: true,
}

// A new Pinia for each case keeps one form's store state out of the next.
beforeEach(() => {
  installTestPlatform()
  setActivePinia(createPinia())
})

/** The keys of its boxes and buttons. */
const typedIn = (field: Field): string[] => {
  // An event is tried through its tick only, so one without a tick gives no key and is passed
  // over.
  if (field.kind === 'event') return field.tick ? [field.tick] : []
  return field.kind === 'pair' ? [...field.keys] : keysOf(field).slice(0, 1)
}

/** The last option is mostly "其他", which asks for more. */
function filledIn(form: Form, field: Field): FormRecord {
  // Gives every key of the field the same value, including those that `typedIn` leaves out.
  const all = (value: unknown) => Object.fromEntries(keysOf(field).map((key) => [key, value]))
  switch (field.kind) {
    case 'text':
      return all('记')
    case 'number':
    case 'pair':
    case 'slot':
      return all('70')
    case 'date':
      return all('2026-12-01')
    case 'event':
      return field.tick ? { [field.tick]: true, [field.date]: '2026-12-01' } : {}
    case 'choice':
    case 'select':
    case 'choices': {
      const code = form.options(field.options).at(-1)?.value ?? ''
      // The code has to come last in the spread, or the filler text would overwrite it. A field
      // with `asList` keeps its codes in an array, even a single one.
      return { ...all('记'), [field.key]: field.kind === 'choices' && field.asList ? [code] : code }
    }
    default:
      return {}
  }
}

/** What else somebody could say there, by mistake. */
function slipsIn(form: Form, field: Field, value: unknown): unknown[] {
  if (field.kind === 'event') return [value !== true]
  // One date lies before and one after the 2026-12-01 of `filledIn`, so rules that depend on order
  // are tried in both directions.
  if (field.kind === 'date') return ['2026-11-03', '2027-02-01']
  if (field.kind === 'text' || field.kind === 'number' || field.kind === 'pair') return ['', '7', '168']
  // Fields of other kinds without options aren't changed themselves, but `leftBy` still notices if
  // another field's slip alters their values.
  if (!('options' in field)) return []
  // What can't be taken back is corrected by another choice.
  if (field.kind === 'choice' && !field.clearable && !value) return []
  const codes = form.options(field.options).map((option) => option.value)
  if (field.kind !== 'choices') return codes.filter((code) => code !== value)
  const others = codes.map((code) => [...toCodes(value), code])
  // Adds each code to the chosen ones, even one that is already there, and finally clears the
  // choice. If 1 is chosen out of 1 and 2, the slips are "1,1", "1,2" and "".
  return [...others, []].map((chosen) => (field.asList ? chosen : chosen.join()))
}

/** Each value in which what a save stores differs from what it would store without the slip. */
function leftBy(form: Form, record: FormRecord, field: Field, key: string, slip: unknown): string[] {
  const event = ['text', 'number', 'pair'].includes(field.kind) ? 'input' : 'change'
  // Loading the record again for each slip keeps the effects of earlier slips from adding up.
  form.load(record)
  // First the slip, then the correction. A key that the record lacks is corrected to "", since a
  // person can only empty a field, not remove its key.
  for (const value of [slip, record[key] ?? '']) {
    form.set(field, key, value, event)
    form.blur(field, value)
  }
  // Both records pass through the same filter, so a leftover that it removes as inapplicable
  // doesn't count as a difference.
  const [expected, now] = [record, form.record].map((one) => omitInapplicableValues(form, {}, one))
  return Object.entries(now!).flatMap(([one, value]) => {
    const before = expected![one] ?? ''
    // Null, undefined and "" count as the same here, and so do 70 and "70".
    return String(value ?? '') === String(before) ? [] : `${field.label} ${slip}: ${one} ${before} → ${value}`
  })
}

it.each<[name: string, table: () => FormDefinition]>([
  [
    'archive',
    () =>
      createArchiveForm([{ code: '0202', name: '高血压' }], {
        onResidentSelected() {},
        onIdNumberEntered() {},
      }),
  ],
  ['check-up', () => checkupForm],
  ['hypertension', () => hypertensionForm],
  ['diabetes', () => diabetesForm],
  ['COPD', () => copdForm],
  ['active COPD', () => copdActiveForm],
  ['general', () => generalForm],
  [
    'contract',
    () =>
      createContractForm({
        onResidentSelected() {},
        onNameTyped() {},
        onNumberTyped() {},
        onServicesChanged() {},
        openServices() {},
      }),
  ],
])('leaves nothing of a slip in the form: %s', (_, makeTable) => {
  // The definition is made inside the test, after `beforeEach` has installed the platform and
  // Pinia. That is why the table above holds functions.
  const table = makeTable()
  const form = useForm({ definition: table, record: {}, settings: () => settings })
  const fields = table.cards.flatMap((card) => card.fields).filter(({ kind }) => kind !== 'resident')
  const blank = Object.fromEntries(fields.flatMap(keysOf).map((key) => [key, '']))
  // If fields share a key, the last one's value wins.
  const filled = Object.assign({}, blank, ...fields.map((field) => filledIn(form, field)))
  // Each slip is tried on a record without keys, on one whose keys are all empty, and on a filled
  // one, because rules may treat a missing key and an empty one differently.
  const left = [{}, blank, filled].flatMap((record) =>
    fields.flatMap((field) =>
      typedIn(field).flatMap((key) =>
        slipsIn(form, field, record[key]).flatMap((slip) => leftBy(form, record, field, key, slip)),
      ),
    ),
  )
  // Collecting the differences first lets one failure show all affected fields, not just the
  // first.
  expect(left).toEqual([])
})
