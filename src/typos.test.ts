/** Makes a typo in each field of the forms and corrects it at once. The record to save must stay the same. */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { omitInapplicableValues, toCodes } from './forms/conditions'
import { type Field, type Form, type FormDefinition, type FormRecord, keysOf } from './forms/types'
import { useForm } from './forms/use-form'
import { createArchiveForm } from './modules/archive/form'
import { checkupForm } from './modules/checkup/form'
import { createContractForm } from './modules/contract/form'
import { copdForm } from './modules/copd/form'
import { copdActiveVisitForm } from './modules/copd-active/form'
import { diabetesForm } from './modules/diabetes/form'
import { generalForm } from './modules/general/form'
import { hypertensionForm } from './modules/hypertension/form'
import { installTestPlatform } from './platform/testing'

/**
 * The typed numbers lie on both sides of these limits: 168 is above the 140 and the 90, while 7 is
 * below both. A typo can thus cross a limit and come back.
 */
const settings = {
  followupClass: { value: true, systolicPress: 140, diastolicPress: 90, fasBdGluMg: 7 },
  isAutoAddVisit: true,
  velmoraFollowup: true,
}

// Each form starts with a new store, so nothing that one form has left behind can hide or cause a
// difference in the next.
beforeEach(() => {
  installTestPlatform()
  setActivePinia(createPinia())
})

/** Returns the keys of the values in which the doctor can make a typo. */
const getInputKeys = (field: Field): string[] => {
  if (field.kind === 'event') return field.tick ? [field.tick] : []
  // Both values of a pair are typed separately. Of other fields the first key is enough, and their
  // further keys get values only through `getFilledValues`.
  return field.kind === 'pair' ? [...field.keys] : keysOf(field).slice(0, 1)
}

/** Selects the last option, because it is mostly "其他", which shows further fields. */
function getFilledValues(form: Form, field: Field): FormRecord {
  const fillAll = (value: unknown) => Object.fromEntries(keysOf(field).map((key) => [key, value]))
  switch (field.kind) {
    case 'text':
      return fillAll('记')
    case 'number':
    case 'pair':
    case 'slot':
      return fillAll('70')
    case 'date':
      return fillAll('2026-12-01')
    case 'event':
      // An event without a tick stays blank, as `getInputKeys` offers nothing to mistype there
      // either.
      return field.tick ? { [field.tick]: true, [field.date]: '2026-12-01' } : {}
    case 'choice':
    case 'select':
    case 'choices': {
      const code = form.options(field.options).at(-1)?.value ?? ''
      // The further keys of the field get a text, and its own key gets the code, which must come
      // last to win over `fillAll`. Depending on `asList`, several choices are stored as a list or
      // as a string.
      return { ...fillAll('记'), [field.key]: field.kind === 'choices' && field.asList ? [code] : code }
    }
    default:
      return {}
  }
}

/** Returns wrong values that the doctor could enter by mistake. */
function getTypos(form: Form, field: Field, value: unknown): unknown[] {
  if (field.kind === 'event') return [value !== true]
  // One date lies before the filled 2026-12-01 and one after it, in the next year.
  if (field.kind === 'date') return ['2026-11-03', '2027-02-01']
  if (field.kind === 'text' || field.kind === 'number' || field.kind === 'pair') return ['', '7', '168']
  if (!('options' in field)) return []
  // The doctor can't clear such a choice, so a wrong one can't be corrected to an empty value.
  if (field.kind === 'choice' && !field.clearable && !value) return []
  const codes = form.options(field.options).map((option) => option.value)
  if (field.kind !== 'choices') return codes.filter((code) => code !== value)
  // Adds one code to the present selection. With "1" selected and the codes 1 and 2, the typos are
  // "1,1", "1,2" and, from the next line, the empty selection.
  const selections = codes.map((code) => [...toCodes(value), code])
  return [...selections, []].map((selection) => (field.asList ? selection : selection.join()))
}

/** Enters a typo, corrects it, and returns the saved values that have changed. */
function findDifferences(form: Form, record: FormRecord, field: Field, key: string, typo: unknown): string[] {
  const event = ['text', 'number', 'pair'].includes(field.kind) ? 'input' : 'change'
  // Loads the record anew for each typo, so that an earlier one can't influence the result.
  form.load(record)
  // First enters the typo, then the value from before. A key that the record lacks is corrected to
  // an empty text.
  for (const value of [typo, record[key] ?? '']) {
    form.set(field, key, value, event)
    // Leaving the field after the typo, too, lets the form react to the wrong value before it is
    // corrected.
    form.blur(field, value)
  }
  // Both versions lose their inapplicable values, because the filled record contains values of
  // fields that its own choices rule out.
  const [expectedRecord, actual] = [record, form.record].map((version) =>
    omitInapplicableValues(form, {}, version),
  )
  return Object.entries(actual!).flatMap(([savedKey, value]) => {
    const expectedValue = expectedRecord![savedKey] ?? ''
    // Compares as text, so 70 equals "70", and a missing value equals an empty one. What counts is
    // a changed content, not a changed type.
    return String(value ?? '') === String(expectedValue)
      ? []
      : `${field.label} ${typo}: ${savedKey} ${expectedValue} → ${value}`
  })
}

it.each<[form: string, createDefinition: () => FormDefinition]>([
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
  ['active COPD', () => copdActiveVisitForm],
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
])('saves the same record after a corrected typo in the form: %s', (_, createDefinition) => {
  const definition = createDefinition()
  const form = useForm({ definition, record: {}, settings: () => settings })
  const fields = definition.cards.flatMap((card) => card.fields).filter(({ kind }) => kind !== 'resident')
  const blankRecord = Object.fromEntries(fields.flatMap(keysOf).map((key) => [key, '']))
  // Later fields win where two share a key. The options are those that the form offers while its
  // record is still empty.
  const filledRecord = Object.assign({}, blankRecord, ...fields.map((field) => getFilledValues(form, field)))
  // Starts from three records, because a missing key, an empty text and a filled value can each
  // take another path through the form.
  const differences = [{}, blankRecord, filledRecord].flatMap((record) =>
    fields.flatMap((field) =>
      getInputKeys(field).flatMap((key) =>
        getTypos(form, field, record[key]).flatMap((typo) => findDifferences(form, record, field, key, typo)),
      ),
    ),
  )
  // Collects the differences of all fields first, so that a failure lists them together instead of
  // stopping at the first.
  expect(differences).toEqual([])
})
