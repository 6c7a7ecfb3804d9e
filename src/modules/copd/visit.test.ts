import { beforeEach, expect, it } from 'vitest'
import { addModel, initTable, openDatabase } from '@/database/connection'
import { findCarriedOverOrigins } from '@/forms/natures'
import { type FormRecord, findField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import type { PageQuery } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { createEmptyTexts } from '@/records/blank'
import { copyEarlierVisit } from '@/visits/page/new-visit'
import { openVisit } from '@/visits/page/open-visit'
import { mergeFormIntoVisit } from '@/visits/page/second-visit'
import { copdVisit } from './kind'

const LI = { residentName: '李秀英', certNumId: '110119194803150123' }

beforeEach(async () => {
  installTestPlatform()
  await openDatabase()
  await initTable('followUp')
  const data = JSON.stringify({ ...LI, followupDate: '2026-09-01', mmrc: 2, fev1: 1.3, fasBdGluMg: 7 })
  await addModel('followUp', { id: 1, type: 4, certNumId: LI.certNumId, followupDate: 1, data })
})

it.each<[what: string, query: PageQuery, isFirst: boolean, record: FormRecord]>([
  ['nothing but the name, whatever was before', LI, false, { ...LI, mmrc: '', followupDate: '' }],
  ['a copy of the chosen visit', { id: 1 }, false, { ...LI, mmrc: 2, fev1: 1.3, fasBdGluMg: '' }],
  ['nothing when the chosen visit is gone', { id: 2 }, true, { certNumId: '', followupDate: '' }],
])('begins with %s', async (_, query, isFirst, record) => {
  const around = { settings: {}, signBookData: {}, userInfo: {} }
  const opened = await openVisit(copdVisit, { type: 'create', ...query }, around)
  expect(opened).toMatchObject({ isFirst, record })
})

it('never joins half a measurement to that of another visit of the day', () => {
  const last = { text: '9月1日', day: '2026-09-01' }
  const carried = { bloodPressure: '150', bloodPressureTwo: '95', cat: 9, cat1: 4, cat2: 5, fev1: 1.3 }
  const opened = {
    record: carried,
    origins: Object.fromEntries(Object.keys(carried).map((key) => [key, last])),
  }
  const form = useForm({ definition: copdVisit.form, record: {}, settings: () => ({}) })
  form.load(opened.record, opened.origins)
  form.fill({ bloodPressure: '145', cat: 7, cat1: 2 })
  const morning = { bloodPressure: '138', bloodPressureTwo: '84', cat: 0, cat1: 0, cat2: 0, fev1: 1.5 }
  expect(mergeFormIntoVisit(copdVisit, form, opened, morning)).toMatchObject({
    ...{ bloodPressure: '145', bloodPressureTwo: '95', cat: 7, cat1: 2, cat2: 5, fev1: 1.5 },
  })
})

it.each([
  ['of its own', {}, '2026-06-01'],
  ['none where the server wants none', { copdVisit: { checkDate: true } }, ''],
])('is examined on a day: %s', (_, settings, checkDate) => {
  const around = { settings, signBookData: {}, userInfo: {} }
  const earlier = { record: { checkDate: '2026-03-01' }, day: '2026-03-01' }
  expect(copyEarlierVisit(copdVisit, around, earlier, '2026-06-01').record).toMatchObject({ checkDate })
})

it('repeats no hospital stay, and says when the referral was that an old lung test asks for', () => {
  const once = { acute: '2', ywbgyy: '5', ywbgyy_other: '停药', reasonRef: '血压高', isRef: '1' }
  const record = { ...once, reasonWay: '2', hxyyblfy: '4' }
  const around = { settings: {}, signBookData: {}, userInfo: {} }
  const copied = copyEarlierVisit(copdVisit, around, { record, day: '2026-05-01' }, '2026-06-01')
  expect(copied.record).toMatchObject({ ...createEmptyTexts(...Object.keys(once)), reasonWay: '2' })
  const { origins } = copied
  const said = Object.entries(origins).map(([key, { text }]) => [key, text])
  expect(Object.fromEntries(said)).toEqual({
    ...{ reasonWay: '5月1日', hxyyblfy: '5月1日' },
  })
})

it.each([
  ['is of today when it is new', false, '2026-06-01'],
  ['keeps its day when a stored finding is completed', true, '2026-05-20'],
])('a picture of the chest %s', (_, editing, drctDate) => {
  const form = useForm({ definition: copdVisit.form, record: {}, settings: () => ({}), state: { editing } })
  const record = { followupDate: '2026-06-01', drctDate: '2026-05-20', drctJg: '两肺纹理增多' }
  form.load(record, findCarriedOverOrigins(copdVisit.form, record, record.followupDate, [record]))
  form.set(findField(copdVisit.form, 'drctJg')!.field, 'drctJg', '两肺纹理增多，结节', 'input')
  expect(form.record.drctDate).toBe(drctDate)
})

it('takes back in the afternoon what was described in the morning', () => {
  const morning = { hxyyblfy: '9', hxyyblfy_other: '全身皮疹', adSymptoms: '10', adSymptomsOther: '痛风' }
  const form = useForm({ definition: copdVisit.form, record: morning, settings: () => ({}) })
  form.fill({ hxyyblfy: '1', hxyyblfy_other: '' })
  expect(mergeFormIntoVisit(copdVisit, form, { record: morning, origins: {} }, morning)).toMatchObject({
    ...{ hxyyblfy: '1', hxyyblfy_other: '', adSymptoms: '10', adSymptomsOther: '痛风' },
  })
})

it('keeps what is typed beside an answer that came along, whatever another visit of that day has answered', () => {
  const last = { hxyyblfy: '9', hxyyblfy_other: '皮疹', adSymptoms: '10', adSymptomsOther: '痛风' }
  const form = useForm({ definition: copdVisit.form, record: last, settings: () => ({}) })
  form.fill({ hxyyblfy_other: '全身皮疹', adSymptomsOther: '痛风发作' })
  const morning = { hxyyblfy: '1', adSymptoms: '1,10' }
  expect(mergeFormIntoVisit(copdVisit, form, { record: last, origins: {} }, morning)).toMatchObject({
    ...{ hxyyblfy: '9', hxyyblfy_other: '全身皮疹', adSymptoms: '1,10', adSymptomsOther: '痛风发作' },
  })
})
