/*
 * Checks the definition of active COPD visits together with the shared code that opens, copies,
 * validates and saves visits. Stored data goes through `visitToForm` and back through `toStored`,
 * while other cases open a form with `openForm` and look at its record or at the failed rules.
 * Much depends on `isLost`, where '1' means that the resident wasn't reached: it changes which
 * answers are kept, cleared or required. Only the case that calls `saveVisit` needs a platform and
 * a database.
 */
import { expect, it } from 'vitest'
import { prepareDatabase } from '@/database/ready'
import { validateForm } from '@/forms/checks'
import { omitInapplicableValues } from '@/forms/conditions'
import { type FormRecord, findField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { installTestPlatform } from '@/platform/testing'
import { copyEarlierVisit } from '@/visits/page/new-visit'
import { saveVisit } from '@/visits/page/save-visit'
import { visitToForm } from '@/visits/stored-visits'
import { copdActiveVisit } from './kind'
import { copdActiveVisitUpload } from './upload'

const LI = { residentName: '李秀英', certNumId: '110119194803150123' }

/**
 * Puts the data into a stored row as JSON, the way `visitToForm` expects it. The row's own
 * `followupDate` is 0, so a date that a test finds in the form comes from the JSON.
 */
const toFormRecord = (data: FormRecord) =>
  visitToForm(copdActiveVisit, {
    id: 1,
    certNumId: '11010519491231002X',
    residentName: '张三',
    divisionId: '',
    followupDate: 0,
    uploadStatus: '',
    itemId: '',
    data: JSON.stringify(data),
  })!

// Each row lists only the keys that matter, because `toMatchObject` ignores others. For example, a
// `hospDay` of '0' counts as no detail, so `isHosp` becomes '2', and `toStored` then empties
// `hospDay` because the answer is "no".
it.each<[what: string, stored: FormRecord, form: FormRecord, storedAgain: FormRecord]>([
  [
    'translates the keys of the dates and the doctor, and keeps unknown keys',
    { visitDate: '2026-05-01', nextDate: '2026-06-01', visitDoctor: '88', visitId: '7', other: 1 },
    { followupDate: '2026-05-01', nextFlupDate: '2026-06-01', flupDocId: '88', visitWay: '1' },
    { visitDate: '2026-05-01', nextDate: '2026-06-01', visitDoctor: '88', visitId: '7', other: 1 },
  ],
  [
    'infers a hospital stay and a new disease from their details',
    { hospDay: '3', comorBidityFlag: '其他', comorBidityDesc: '哮喘' },
    { isHosp: '1', isNewComorbidity: '1', isLost: '2' },
    { hospDay: '3', comorBidityFlag: '其他', comorBidityDesc: '哮喘' },
  ],
  ['treats a hospital stay of 0 days as none', { hospDay: '0' }, { isHosp: '2' }, { hospDay: '' }],
  [
    'accepts a missing reason if the resident wasn’t reached',
    { isLost: '1', noVisitReason: '' },
    { isLost: '1' },
    { isLost: '1' },
  ],
  [
    'clears the list of worsened comorbidities if none got worse',
    { condWorsenCheck: '2', adSymptoms: '感染' },
    { condWorsenCheck: '2' },
    { adSymptoms: '' },
  ],
])('opens a stored visit and saves it again: %s', (_, stored, expectedForm, expectedRecord) => {
  const formRecord = toFormRecord(stored)
  expect(formRecord).toMatchObject(expectedForm)
  const savedRecord = copdActiveVisit.toStored!(formRecord)
  expect(savedRecord).toMatchObject(expectedRecord)
  // Needs its own check, since `toMatchObject` would accept a form key that is left beside
  // `visitDate`.
  expect(savedRecord).not.toHaveProperty('followupDate')
})

it('copies an earlier visit without events such as a hospital stay, and without the identifiers of drugs', () => {
  const drug = { drugNames: '沙丁胺醇', oneDosage: '2' }
  const copdDrugList = [{ ...drug, id: '1', medicineId: '88', visitId: '7' }]
  // All of these differ from the values of a blank visit, so one that was copied by mistake would
  // show up in the result.
  const eventValues = {
    isHosp: '1',
    hospDay: '7',
    isNewComorbidity: '1',
    comorBidityFlag: '感染',
    isLost: '1',
  }
  const context = { settings: {}, signBookData: {}, userInfo: {} }
  const record = { copdDrugList, reliefDegree: '1', ...eventValues }
  expect(copyEarlierVisit(copdActiveVisit, context, { record, day: '2026-05-01' }).record).toMatchObject({
    ...{ copdDrugList: [drug], reliefDegree: '1' },
    ...{ isHosp: '2', hospDay: '', isNewComorbidity: '2', comorBidityFlag: '', isLost: '2' },
  })
})

/** Returns the form with these values, and a function that tells whether a save requires a value. */
function openForm(values: FormRecord) {
  const record = { ...copdActiveVisit.blank, visitEvaluate: '1', ...values }
  const form = useForm({ definition: copdActiveVisit.form, record, settings: () => ({}) })
  // Validates the form as it is at the time of the call, so a test can fill in other values and
  // ask again. Only failures for this key count, because the blank form lacks other required
  // values too.
  const isRequired = (key: string) =>
    validateForm(form, copdActiveVisit.rules(form)).some((failure) => failure.key === key)
  return { form, isRequired }
}

it('doesn’t require a visit class if the resident wasn’t reached, but keeps a stored one', () => {
  const { form, isRequired } = openForm({ isLost: '1' })
  // The class was loaded together with `isLost` '1', so it stays although its field is hidden.
  expect(omitInapplicableValues(form, { ...form.record }).visitEvaluate).toBe('1')
  form.fill({ visitEvaluate: '' })
  expect(isRequired('visitEvaluate')).toBe(false)
  form.fill({ isLost: '2' })
  expect(isRequired('visitEvaluate')).toBe(true)
  form.fill({ visitEvaluate: '1' })
  // This snapshot still says that the resident was reached. The empty class expected below
  // therefore follows from the form's current answer, not from the record that is passed in.
  const recordWhenMet = { ...form.record }
  form.fill({ isLost: '1' })
  expect(omitInapplicableValues(form, recordWhenMet).visitEvaluate).toBe('')
})

it('saves no copied physical signs if the resident wasn’t reached', async () => {
  installTestPlatform()
  await prepareDatabase()
  const context = { settings: {}, signBookData: {}, userInfo: {} }
  const earlierRecord = { ...LI, kczg: '1', symptomsDesc: '夜间咳嗽' }
  const { record, origins } = copyEarlierVisit(copdActiveVisit, context, {
    record: earlierRecord,
    day: '2026-05-01',
  })
  const { form } = openForm({})
  form.load({ ...record, isLost: '1' }, origins)
  const currentRecord = { ...form.record }
  const savedVisit = await saveVisit(
    copdActiveVisit,
    form,
    { read: {}, shown: record, now: currentRecord, origins },
    false,
  )
  // Both values come from the earlier visit. The sign is in a card of nature 'measured' and is
  // dropped, whereas the description of symptoms is 'usual' and stays.
  expect(savedVisit.record).toMatchObject({ kczg: '', symptomsDesc: '夜间咳嗽' })
})

it('clears the default answers while the resident is marked as not reached', () => {
  const { form } = openForm({})
  const { field } = findField(form.definition, 'isLost')!
  // The default answers are cleared by the field's change handler, so the test sets the value with
  // a 'change' event.
  form.set(field, 'isLost', '1', 'change')
  expect(form.record).toMatchObject({
    managerVisit: '',
    isHosp: '',
    condWorsenCheck: '',
    isNewComorbidity: '',
  })
  // An answer given in the meantime must survive the correction: `isHosp` stays '1', while the
  // blank answers return to '2'.
  form.fill({ isHosp: '1' })
  form.set(field, 'isLost', '2', 'change')
  expect(form.record).toMatchObject({ managerVisit: '2', isHosp: '1', condWorsenCheck: '2' })
})

// The second row shows that '0' days is as bad as none, because the rule demands a number above 0.
// With '2' as the answer, the detail is hidden and not required.
it.each<[key: string, record: FormRecord, isRequired: boolean]>([
  ['hospDay', { isHosp: '1' }, true],
  ['hospDay', { isHosp: '1', hospDay: '0' }, true],
  ['hospDay', { isHosp: '1', hospDay: '3' }, false],
  ['hospDay', { isHosp: '2' }, false],
  ['comorBidityFlag', { isNewComorbidity: '1' }, true],
  ['comorBidityFlag', { isNewComorbidity: '1', comorBidityFlag: '感染' }, false],
  ['comorBidityFlag', { isNewComorbidity: '2' }, false],
])('requires the field %s in a visit with %j: %s', (key, record, isRequired) => {
  expect(openForm(record).isRequired(key)).toBe(isRequired)
})

it('doesn’t send drug rows that were left empty', () => {
  // The first row counts as empty although it has a medication type, because its drug name is
  // blank.
  const copdDrugList = [{ medicationType: '2', drugNames: '' }, { drugNames: '茶碱' }]
  expect(copdActiveVisitUpload.toItem?.({ copdDrugList }, { id: 1 })).toMatchObject({
    copdDrugList: [{ drugNames: '茶碱' }],
  })
})
