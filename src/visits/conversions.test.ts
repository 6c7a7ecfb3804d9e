import { afterEach, expect, it } from 'vitest'
import { partten } from '@/dictionary'
import { createOptions } from '@/dictionary/options/option'
import type { FormRecord } from '@/forms/types'
import { CopdToDm, DmToCopd, DmToHbp, HbpToCopd, HbpToDm } from './conversions'

const { sfBadList } = partten
afterEach(() => {
  partten.sfBadList = sfBadList
})

it.each<[string, typeof DmToHbp, FormRecord, FormRecord]>([
  [
    'hands on null and 0',
    HbpToDm,
    { rate: '70', weight: 0, height: null },
    { currentWeight: 0, height: null },
  ],
  ['leaves out what is empty', DmToHbp, { currentWeight: '', fasBdGluMg: '6' }, {}],
  [
    'fills both durations',
    HbpToCopd,
    { exerDura: '30', systolicPress: '150' },
    { exerDura: '30', currentExeMin: '30', bloodPressure: '150' },
  ],
  ['takes the duration that was shown', DmToHbp, { exerDura: '30', currentExeMin: '45' }, { exerDura: '45' }],
  ['takes the other duration', DmToHbp, { exerDura: '30', currentExeMin: '' }, { exerDura: '30' }],
  [
    'goes by way of hypertension',
    DmToCopd,
    { bloodPressure: '150', currentWeight: '60', adverseReactions: '2' },
    { bloodPressure: '150', currentWeight: '60', adverseReactions: '2' },
  ],
  ['leaves the class to the other disease', HbpToDm, { followupClass: '1' }, {}],
  ['refers where the form says so', HbpToDm, { reasonRef: '头痛' }, { reasonRef: '头痛' }],
  ['refers nobody where the form would hide it', HbpToCopd, { reasonRef: '头痛', refHosp: '县医院' }, {}],
  [
    'keeps what COPD and diabetes have in common',
    CopdToDm,
    { bloodPressure: '132', height: '170', cat: 12 },
    { bloodPressure: '132', height: '170' },
  ],
])('%s', (_, convert, record, result) => {
  expect(convert(record, {})).toEqual(result)
})

it.each([
  [HbpToDm, 'advDrugReac', 'adverseReactions', { y: '2', n: '1', 1: '2', 2: '1', 3: '3' }],
  [DmToHbp, 'adverseReactions', 'advDrugReac', { 2: 'y', 1: 'n', y: 'y' }],
])('translates adverse reactions', (convert, from, to, codes) => {
  for (const [code, result] of Object.entries(codes)) {
    expect(convert({ [from]: code }, {})).toEqual({ [to]: result })
  }
})

it('says in the codes of a downloaded list whether there were adverse reactions', () => {
  partten.sfBadList = createOptions('1 无', '2 有')
  expect(DmToHbp({ adverseReactions: '2' }, {})).toEqual({ advDrugReac: '2' })
  expect(HbpToDm({ advDrugReac: '2' }, {})).toEqual({ adverseReactions: '2' })
})

it('takes the drugs along when it is asked to, as rows of the new visit', () => {
  const record = { diabatesFollowUpCurdrugstatList: [{ id: '7', medicineId: '8', drugName: '二甲双胍' }] }
  expect(DmToCopd(record, { syncDrugstat: 'true' })).toEqual({})
  expect(DmToCopd(record, { syncDrugstat: true })).toEqual({
    copdFollowUpCurdrugstatList: [{ drugName: '二甲双胍' }],
  })
})
