/*
 * Tests how a COPD visit is opened, copied from an earlier one, and merged with another visit of
 * the same day. The tests run the real form definition through `useForm`, with a test platform and
 * a database table that is set up before each test. Those on merging compare three states: the
 * values the form was opened with, the values in the form now, and the day's first visit. Related
 * values, such as both blood pressures, have to move together.
 */
import { beforeEach, expect, it } from 'vitest'
import { addModel, initTable, openDatabase } from '@/database/connection'
import { findCarriedOverOrigins } from '@/forms/carry-over'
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
  // The readings are inside the JSON text, while the row has its own columns for ID, type and
  // resident. The ID 1 is what the second case below selects.
  const data = JSON.stringify({ ...LI, followupDate: '2026-09-01', mmrc: 2, fev1: 1.3, fasBdGluMg: 7 })
  await addModel('followUp', { id: 1, type: 4, certNumId: LI.certNumId, followupDate: 1, data })
})

// Glucose is blank in the second case although the stored visit has 7, since it has to be measured
// anew. No row has the ID 2, so the third case stands for a deleted visit and counts as a first
// visit.
it.each<[what: string, query: PageQuery, isFirst: boolean, record: FormRecord]>([
  ['only name and ID number if no visit was selected', LI, false, { ...LI, mmrc: '', followupDate: '' }],
  [
    'the values of the selected visit, except for glucose',
    { id: 1 },
    false,
    { ...LI, mmrc: 2, fev1: 1.3, fasBdGluMg: '' },
  ],
  ['blank values if the selected visit was deleted', { id: 2 }, true, { certNumId: '', followupDate: '' }],
])('opens a new visit with %s', async (_, query, isFirst, expectedValues) => {
  const context = { settings: {}, signBookData: {}, userInfo: {} }
  const openedVisit = await openVisit(copdVisit, { type: 'create', ...query }, context)
  expect(openedVisit).toMatchObject({ isFirst, record: expectedValues })
})

// The upper pressure was changed to 145, so the lower one comes from the form too (95, not 84).
// Likewise `cat` keeps its parts: 2 + 5 = 7, with `cat2` from the form and not the 0 of the first
// visit. `fev1` wasn't touched, so the first visit's 1.5 wins over the carried-over 1.3.
it('replaces a whole measurement of the day’s first visit if the second one changed a part of it', () => {
  const origin = { text: '9月1日', day: '2026-09-01' }
  const carriedOverValues = {
    bloodPressure: '150',
    bloodPressureTwo: '95',
    cat: 9,
    cat1: 4,
    cat2: 5,
    fev1: 1.3,
  }
  // Every value gets an origin, which marks it as carried over and not as entered in this visit.
  const openedValues = {
    record: carriedOverValues,
    origins: Object.fromEntries(Object.keys(carriedOverValues).map((key) => [key, origin])),
  }
  // The form starts empty and is loaded afterwards, because `load` is what takes the origins along
  // with the values.
  const form = useForm({ definition: copdVisit.form, record: {}, settings: () => ({}) })
  form.load(openedValues.record, openedValues.origins)
  form.fill({ bloodPressure: '145', cat: 7, cat1: 2 })
  const firstVisit = { bloodPressure: '138', bloodPressureTwo: '84', cat: 0, cat1: 0, cat2: 0, fev1: 1.5 }
  expect(mergeFormIntoVisit(copdVisit, form, openedValues, firstVisit)).toMatchObject({
    ...{ bloodPressure: '145', bloodPressureTwo: '95', cat: 7, cat1: 2, cat2: 5, fev1: 1.5 },
  })
})

// The copied date must not be the earlier 2026-03-01 in either case: it becomes the new visit's
// day, or stays blank if the setting hides the field.
it.each([
  ['the date of the visit', {}, '2026-06-01'],
  ['nothing if a setting hides it', { copdVisit: { checkDate: true } }, ''],
])('sets the examination date of a copied visit to %s', (_, settings, checkDate) => {
  const context = { settings, signBookData: {}, userInfo: {} }
  const earlierVisit = { record: { checkDate: '2026-03-01' }, day: '2026-03-01' }
  expect(copyEarlierVisit(copdVisit, context, earlierVisit, '2026-06-01').record).toMatchObject({ checkDate })
})

// What happened around the earlier visit doesn't hold for the next one, so those keys must come
// out blank, whereas `reasonWay` and `hxyyblfy` carry over.
it('copies the referral method and side effects, but no hospital stay or drug change', () => {
  const eventValues = { acute: '2', ywbgyy: '5', ywbgyy_other: '停药', reasonRef: '血压高', isRef: '1' }
  const record = { ...eventValues, reasonWay: '2', hxyyblfy: '4' }
  const context = { settings: {}, signBookData: {}, userInfo: {} }
  const copiedVisit = copyEarlierVisit(copdVisit, context, { record, day: '2026-05-01' }, '2026-06-01')
  expect(copiedVisit.record).toMatchObject({
    ...createEmptyTexts(...Object.keys(eventValues)),
    reasonWay: '2',
  })
  // `toEqual` is strict here: a blanked key that still had an origin would fail the test. The
  // texts are reduced from the day 2026-05-01 to “5月1日”.
  const { origins } = copiedVisit
  const originTexts = Object.entries(origins).map(([key, { text }]) => [key, text])
  expect(Object.fromEntries(originTexts)).toEqual({
    ...{ reasonWay: '5月1日', hxyyblfy: '5月1日' },
  })
})

// Both cases make the same change to the finding and differ only in the `editing` state of the
// form.
it.each([
  ['updates the examination date of a new visit', false, '2026-06-01'],
  ['keeps the examination date of a stored visit', true, '2026-05-20'],
])('%s when a chest X-ray finding is extended', (_, editing, drctDate) => {
  const form = useForm({ definition: copdVisit.form, record: {}, settings: () => ({}), state: { editing } })
  const record = { followupDate: '2026-06-01', drctDate: '2026-05-20', drctJg: '两肺纹理增多' }
  // The record is passed as its own earlier visit, so the finding counts as carried over from it.
  form.load(record, findCarriedOverOrigins(copdVisit.form, record, record.followupDate, [record]))
  // Goes through `set` with the event 'input', as typing would, so that the field's handler can
  // update the date. Filling the record directly wouldn't show that.
  form.set(findField(copdVisit.form, 'drctJg')!.field, 'drctJg', '两肺纹理增多，结节', 'input')
  expect(form.record.drctDate).toBe(drctDate)
})

// Answer 1 denies side effects, so the first visit's “全身皮疹” must not survive beside it.
// `adSymptoms` wasn't changed and keeps its description.
it('clears the description of side effects from the day’s first visit if the second one denies them', () => {
  const firstVisit = { hxyyblfy: '9', hxyyblfy_other: '全身皮疹', adSymptoms: '10', adSymptomsOther: '痛风' }
  const form = useForm({ definition: copdVisit.form, record: firstVisit, settings: () => ({}) })
  form.fill({ hxyyblfy: '1', hxyyblfy_other: '' })
  expect(mergeFormIntoVisit(copdVisit, form, { record: firstVisit, origins: {} }, firstVisit)).toMatchObject({
    ...{ hxyyblfy: '1', hxyyblfy_other: '', adSymptoms: '10', adSymptomsOther: '痛风' },
  })
})

// The first visit says 1 for side effects, which doesn't fit a description, so the copied 9 is
// merged along with the new text. For `adSymptoms` the first visit's '1,10' already includes 10,
// so the list stays whole and only the text is replaced.
it('merges an entered description together with the copied answer that it belongs to', () => {
  const copiedValues = { hxyyblfy: '9', hxyyblfy_other: '皮疹', adSymptoms: '10', adSymptomsOther: '痛风' }
  const form = useForm({ definition: copdVisit.form, record: copiedValues, settings: () => ({}) })
  form.fill({ hxyyblfy_other: '全身皮疹', adSymptomsOther: '痛风发作' })
  const firstVisit = { hxyyblfy: '1', adSymptoms: '1,10' }
  expect(
    mergeFormIntoVisit(copdVisit, form, { record: copiedValues, origins: {} }, firstVisit),
  ).toMatchObject({
    ...{ hxyyblfy: '9', hxyyblfy_other: '全身皮疹', adSymptoms: '1,10', adSymptomsOther: '痛风发作' },
  })
})
