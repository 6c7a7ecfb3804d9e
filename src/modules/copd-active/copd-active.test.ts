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
import { copdActiveUpload } from './upload'

const LI = { residentName: '李秀英', certNumId: '110119194803150123' }

const read = (data: FormRecord) =>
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

it.each<[what: string, stored: FormRecord, form: FormRecord, storedAgain: FormRecord]>([
  [
    'days and doctor under the server’s names, with whatever else it knows',
    { visitDate: '2026-05-01', nextDate: '2026-06-01', visitDoctor: '88', visitId: '7', other: 1 },
    { followupDate: '2026-05-01', nextFlupDate: '2026-06-01', flupDocId: '88', visitWay: '1' },
    { visitDate: '2026-05-01', nextDate: '2026-06-01', visitDoctor: '88', visitId: '7', other: 1 },
  ],
  [
    'a stay and a new disease that only their descriptions tell of',
    { hospDay: '3', comorBidityFlag: '其他', comorBidityDesc: '哮喘' },
    { isHosp: '1', isNewComorbidity: '1', isLost: '2' },
    { hospDay: '3', comorBidityFlag: '其他', comorBidityDesc: '哮喘' },
  ],
  ['no stay of no days', { hospDay: '0' }, { isHosp: '2' }, { hospDay: '' }],
  [
    'somebody who was lost without a reason',
    { isLost: '1', noVisitReason: '' },
    { isLost: '1' },
    { isLost: '1' },
  ],
  [
    'no old disease that did not get worse',
    { condWorsenCheck: '2', adSymptoms: '感染' },
    { condWorsenCheck: '2' },
    { adSymptoms: '' },
  ],
])('keeps %s', (_, stored, form, storedAgain) => {
  const opened = read(stored)
  expect(opened).toMatchObject(form)
  const written = copdActiveVisit.toStored!(opened)
  expect(written).toMatchObject(storedAgain)
  expect(written).not.toHaveProperty('followupDate')
})

it('begins like an earlier visit, with drugs of its own and nothing that happened before that one', () => {
  const drug = { drugNames: '沙丁胺醇', oneDosage: '2' }
  const copdDrugList = [{ ...drug, id: '1', medicineId: '88', visitId: '7' }]
  const news = { isHosp: '1', hospDay: '7', isNewComorbidity: '1', comorBidityFlag: '感染', isLost: '1' }
  const around = { settings: {}, signBookData: {}, userInfo: {} }
  const record = { copdDrugList, reliefDegree: '1', ...news }
  expect(copyEarlierVisit(copdActiveVisit, around, { record, day: '2026-05-01' }).record).toMatchObject({
    ...{ copdDrugList: [drug], reliefDegree: '1' },
    ...{ isHosp: '2', hospDay: '', isNewComorbidity: '2', comorBidityFlag: '', isLost: '2' },
  })
})

/** The form with this record, and what has to be filled in before a save. */
function openWith(values: FormRecord) {
  const record = { ...copdActiveVisit.blank, visitEvaluate: '1', ...values }
  const form = useForm({ definition: copdActiveVisit.form, record, settings: () => ({}) })
  const isAsked = (key: string) =>
    validateForm(form, copdActiveVisit.rules(form)).some((one) => one.key === key)
  return { form, isAsked }
}

it('asks for no class of somebody who was lost, and keeps the one that a stored visit has', () => {
  const { form, isAsked } = openWith({ isLost: '1' })
  expect(omitInapplicableValues(form, { ...form.record }).visitEvaluate).toBe('1')
  form.fill({ visitEvaluate: '' })
  expect(isAsked('visitEvaluate')).toBe(false)
  form.fill({ isLost: '2' })
  expect(isAsked('visitEvaluate')).toBe(true)
  form.fill({ visitEvaluate: '1' })
  const met = { ...form.record }
  form.fill({ isLost: '1' })
  expect(omitInapplicableValues(form, met).visitEvaluate).toBe('')
})

it('stores no signs of an earlier day for somebody who was lost', async () => {
  installTestPlatform()
  await prepareDatabase()
  const around = { settings: {}, signBookData: {}, userInfo: {} }
  const known = { ...LI, kczg: '1', symptomsDesc: '夜间咳嗽' }
  const { record, origins } = copyEarlierVisit(copdActiveVisit, around, { record: known, day: '2026-05-01' })
  const { form } = openWith({})
  form.load({ ...record, isLost: '1' }, origins)
  const now = { ...form.record }
  const saved = await saveVisit(copdActiveVisit, form, { read: {}, shown: record, now, origins }, false)
  expect(saved.record).toMatchObject({ kczg: '', symptomsDesc: '夜间咳嗽' })
})

it('says no in nobody’s name who was lost, until they are reached after all', () => {
  const { form } = openWith({})
  const { field } = findField(form.definition, 'isLost')!
  form.set(field, 'isLost', '1', 'change')
  expect(form.record).toMatchObject({
    managerVisit: '',
    isHosp: '',
    condWorsenCheck: '',
    isNewComorbidity: '',
  })
  form.fill({ isHosp: '1' })
  form.set(field, 'isLost', '2', 'change')
  expect(form.record).toMatchObject({ managerVisit: '2', isHosp: '1', condWorsenCheck: '2' })
})

it.each<[key: string, record: FormRecord, isAsked: boolean]>([
  ['hospDay', { isHosp: '1' }, true],
  ['hospDay', { isHosp: '1', hospDay: '0' }, true],
  ['hospDay', { isHosp: '1', hospDay: '3' }, false],
  ['hospDay', { isHosp: '2' }, false],
  ['comorBidityFlag', { isNewComorbidity: '1' }, true],
  ['comorBidityFlag', { isNewComorbidity: '1', comorBidityFlag: '感染' }, false],
  ['comorBidityFlag', { isNewComorbidity: '2' }, false],
])('asks for %s with %j: %s', (key, record, isAsked) => {
  expect(openWith(record).isAsked(key)).toBe(isAsked)
})

it('sends no drug that was added and never named', () => {
  const copdDrugList = [{ medicationType: '2', drugNames: '' }, { drugNames: '茶碱' }]
  expect(copdActiveUpload.toItem?.({ copdDrugList }, { id: 1 })).toMatchObject({
    copdDrugList: [{ drugNames: '茶碱' }],
  })
})
