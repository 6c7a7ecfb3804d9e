/*
 * Runs the four converters on small records and compares whole results. `toEqual` fails on an
 * extra key unless its value is undefined. Most cases pass empty settings, so no drug list is
 * copied. The option lists come from the shared `partten`, so a test that replaces one depends on
 * the restore after it.
 */
import { afterEach, expect, it } from 'vitest'
import { partten } from '@/dictionary'
import { createOptions } from '@/dictionary/options/option'
import type { FormRecord } from '@/forms/types'
import { CopdToDm, DmToCopd, DmToHbp, HbpToCopd, HbpToDm } from './conversions'

/**
 * The converters read this list on each call, so a test can swap it after the import.
 */
const { sfBadList } = partten
afterEach(() => {
  partten.sfBadList = sfBadList
})

// `rate` has no mapping and drops out. Between diabetes and COPD, values take two steps:
// `adverseReactions` '2' becomes 'y' in the hypertension visit, then '2' again.
it.each<[string, typeof DmToHbp, FormRecord, FormRecord]>([
  ['keeps null and 0', HbpToDm, { rate: '70', weight: 0, height: null }, { currentWeight: 0, height: null }],
  [
    'omits empty values and values without a counterpart',
    DmToHbp,
    { currentWeight: '', fasBdGluMg: '6' },
    {},
  ],
  [
    'copies the exercise duration to both keys',
    HbpToCopd,
    { exerDura: '30', systolicPress: '150' },
    { exerDura: '30', currentExeMin: '30', bloodPressure: '150' },
  ],
  [
    'prefers the exercise duration that the form showed',
    DmToHbp,
    { exerDura: '30', currentExeMin: '45' },
    { exerDura: '45' },
  ],
  [
    'uses the hidden exercise duration if the shown one is empty',
    DmToHbp,
    { exerDura: '30', currentExeMin: '' },
    { exerDura: '30' },
  ],
  [
    'converts between diabetes and COPD',
    DmToCopd,
    { bloodPressure: '150', currentWeight: '60', adverseReactions: '2' },
    { bloodPressure: '150', currentWeight: '60', adverseReactions: '2' },
  ],
  ['omits the visit class, which belongs to one disease', HbpToDm, { followupClass: '1' }, {}],
  [
    'copies a referral between hypertension and diabetes',
    HbpToDm,
    { reasonRef: '头痛' },
    { reasonRef: '头痛' },
  ],
  ['omits a referral that the COPD form would hide', HbpToCopd, { reasonRef: '头痛', refHosp: '县医院' }, {}],
  [
    'omits a COPD score that diabetes visits don’t have',
    CopdToDm,
    { bloodPressure: '132', height: '170', cat: 12 },
    { bloodPressure: '132', height: '170' },
  ],
])('%s', (_, convert, record, expected) => {
  expect(convert(record, {})).toEqual(expected)
})

it.each([
  [HbpToDm, 'advDrugReac', 'adverseReactions', { y: '2', n: '1', 1: '2', 2: '1', 3: '3' }],
  [DmToHbp, 'adverseReactions', 'advDrugReac', { 2: 'y', 1: 'n', y: 'y' }],
])('translates the codes of adverse reactions', (convert, sourceKey, targetKey, codes) => {
  // `Object.entries` turns the numeric keys into strings, so the converter receives '1', not 1.
  // Code 3 has no counterpart and comes out unchanged.
  for (const [code, expected] of Object.entries(codes)) {
    expect(convert({ [sourceKey]: code }, {})).toEqual({ [targetKey]: expected })
  }
})

// The option lists take precedence over the fixed tables, which would turn '2' into 'y' here and
// into '1' on the way back.
it('translates adverse reactions into the codes of a downloaded list', () => {
  partten.sfBadList = createOptions('1 无', '2 有')
  expect(DmToHbp({ adverseReactions: '2' }, {})).toEqual({ advDrugReac: '2' })
  expect(HbpToDm({ advDrugReac: '2' }, {})).toEqual({ adverseReactions: '2' })
})

it('copies the drugs without their server identifiers if the setting is on', () => {
  const record = { diabatesFollowUpCurdrugstatList: [{ id: '7', medicineId: '8', drugName: '二甲双胍' }] }
  // Only the boolean true switches copying on.
  expect(DmToCopd(record, { syncDrugstat: 'true' })).toEqual({})
  expect(DmToCopd(record, { syncDrugstat: true })).toEqual({
    copdFollowUpCurdrugstatList: [{ drugName: '二甲双胍' }],
  })
})
