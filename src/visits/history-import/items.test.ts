/*
 * Checks which values of an earlier visit are offered to an open form, which of them are
 * preselected, and what is finally imported. resolveItems builds a form of the target kind, loads
 * the current record into it and lists the importable items. importEverything goes one step
 * further and selects every item, so its result shows what buildImportData lets through. The tests
 * use the real forms and mappings of five kinds of visits, so a changed key or option list in one
 * of those modules can change the results here.
 */
import { beforeEach, expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { partten } from '@/dictionary'
import { createOptions } from '@/dictionary/options/option'
import type { FormRecord, FormState, Origins } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { copdForm } from '@/modules/copd/form'
import { copdImportMapping } from '@/modules/copd/import'
import { copdActiveVisitForm } from '@/modules/copd-active/form'
import { copdActiveImportMapping } from '@/modules/copd-active/import'
import { diabetesForm } from '@/modules/diabetes/form'
import { diabetesImportMapping } from '@/modules/diabetes/import'
import { generalForm } from '@/modules/general/form'
import { generalImportMapping } from '@/modules/general/import'
import { hypertensionForm } from '@/modules/hypertension/form'
import { hypertensionImportMapping } from '@/modules/hypertension/import'
import { installTestPlatform } from '@/platform/testing'
import { buildImportData, resolveImportFields } from './items'

const kinds = {
  hypertension: { mapping: hypertensionImportMapping, definition: hypertensionForm },
  diabetes: { mapping: diabetesImportMapping, definition: diabetesForm },
  general: { mapping: generalImportMapping, definition: generalForm },
  copd: { mapping: copdImportMapping, definition: copdForm },
  copdActive: { mapping: copdActiveImportMapping, definition: copdActiveVisitForm },
}
type KindName = keyof typeof kinds

beforeEach(() => {
  installTestPlatform()
  // The case with flupDocId '88' expects the name 王医生, which isn't in its source data and has to
  // come from this list.
  setCachedConfig('doctorList', [{ doctorNo: '88', name: '王医生' }])
  // The symptom cases depend on these codes: '3,10' becomes '99' because only 其他 has an equivalent
  // for diabetes, and '4' alone leaves nothing to import.
  partten.sfZzList = createOptions('9 无症状', '3 眼花耳鸣', '4 呼吸困难', '8 下肢水肿', '10 其他')
})

const appOptionConfig = [{ key: 'medicatedDietHealth', value: true }]
/**
 * resolveImportFields hands these settings to its trial form and lists only what that form shows,
 * so a field that they switch off would be missing from the items.
 */
const settings = () => ({ followPhoto: true, appOptionConfig })

/**
 * A key in `origins` marks a value of `record` as carried over from another visit, which an import
 * may replace. A measurement without an origin day counts as this visit's own and is kept.
 */
function resolveItems(
  [source, target]: readonly [KindName, KindName],
  sourceData: FormRecord,
  record: FormRecord = {},
  origins: Origins = {},
  state: FormState = {},
) {
  const { mapping, definition } = kinds[target]
  const form = useForm({ definition, record: {}, settings, state })
  // The form starts empty, because load is the step that sets the values together with their
  // origins.
  form.load(record, origins)
  // Source data without a followupDate gives the day 'undefined'. It never equals the form's day,
  // so no measurement is preselected in such tests.
  return resolveImportFields({
    source: kinds[source].mapping,
    target: mapping,
    sourceData,
    day: String(sourceData.followupDate),
    form,
    opened: { record, origins },
  })
}

/**
 * Selects each item by its first key, whether or not it is preselected. Items that are kept still
 * drop out in buildImportData.
 */
const importEverything = (...args: Parameters<typeof resolveItems>) => {
  const items = resolveItems(...args)
  return buildImportData(
    items,
    items.map(({ keys }) => keys[0]!),
  ).data
}

// Each row holds a title, the source and target kinds, the earlier visit's data and the complete
// expected import. Zero counts as a value, so a rate of 0 arrives as heartRate 0, whereas an empty
// string or '[]' counts as empty. In the row for visits of the same kind, id, examNum and
// versionNo drop out because no item lists them.
it.each<[string, readonly [KindName, KindName], FormRecord, FormRecord]>([
  [
    'symptoms in the codes of the other disease',
    ['hypertension', 'diabetes'],
    { hyptensSymptoms: '3,10', other: '牙痛' },
    { diabatesSymptoms: '99', diabatesSymptomsOther: '牙痛' },
  ],
  [
    'only symptoms for which the other disease has a code',
    ['hypertension', 'diabetes'],
    { hyptensSymptoms: '4' },
    {},
  ],
  ['adverse reactions', ['diabetes', 'hypertension'], { adverseReactions: '2' }, { advDrugReac: 'y' }],
  [
    'no number into a field that stores a code',
    ['hypertension', 'general'],
    { motionFrequency: '3', rate: 0 },
    { heartRate: 0 },
  ],
  [
    'one value of an incomplete pair',
    ['hypertension', 'general'],
    { systolicPress: '', diastolicPress: '80' },
    { diastolicPressure: '80' },
  ],
  [
    'a value under each key that the open visit uses for it',
    ['hypertension', 'diabetes'],
    { dailySmokingNum: '5', motionFrequency: '3' },
    { dailySmokingNum: '5', currentDailySmok: '5', exerTimes: '3', motionFrequency: '3' },
  ],
  [
    'a measurement, and marks it as applicable',
    ['hypertension', 'copd'],
    { rate: '72' },
    { heartRate: '2', heartRateText: '72' },
  ],
  [
    'the doctor’s number, with the name that belongs to it',
    ['copdActive', 'hypertension'],
    { flupDocId: '88' },
    { flupDoc: '王医生', flupDocId: '88' },
  ],
  [
    'drugs, without their server identifiers',
    ['hypertension', 'copdActive'],
    { hyptensFollowUpCurdrugstatList: [{ id: '1', medicineId: '2', drugName: '氨氯地平', drugFreq: '1' }] },
    { copdDrugList: [{ drugNames: '氨氯地平', everyDayTime: '1' }] },
  ],
  [
    'all answers from a visit of the same kind',
    ['diabetes', 'diabetes'],
    {
      id: '7',
      examNum: 'S1',
      versionNo: 3,
      diabatesSymptoms: '77',
      hypReac: '1',
      ydstype: ' ',
      glyHemo: '[]',
    },
    { diabatesSymptoms: '77', hypReac: '1' },
  ],
])('imports %s', (_, modules, source, data) => {
  // The current record is empty here, so nothing is kept and each convertible value gets through.
  expect(importEverything(modules, source)).toEqual(data)
})

it('lists an earlier visit’s values, but preselects neither old measurements nor fields that the doctor has filled in', () => {
  const source = {
    ...{
      followupDate: '2024-03-05',
      photo: 'data:image/png;',
      copdSymptoms: '2,4',
      whetherSmoke: '3',
      smokeCount: '5',
    },
    ...{ spText: '91', sp: '2', fev1: 1.4, bloodPressure: '150', bloodPressureTwo: '90' },
    ...{ cat: 12, cat1: '2', lungFunctionRequired: true, totalScore: 3 },
  }
  // The date and the SpO₂ values have no origin, so they belong to this visit and are kept.
  const currentRecord = { followupDate: '2024-06-05', copdSymptoms: '1', spText: '97', sp: '2' }
  // The symptoms were carried over from March, so the import may overwrite them.
  const items = resolveItems(['copd', 'copd'], source, currentRecord, {
    copdSymptoms: { text: '', day: '2024-03-05' },
  })
  // Reduces each item to its card, label, preview and the names of the flags that are set. An item
  // without flags ends in an empty string.
  const itemSummaries = items.map(({ label, group, preview, ...item }) => {
    const flags = (['overwrite', 'isKept', 'isPreselected'] as const).filter((mark) => item[mark])
    return [group, label, preview, flags.join()]
  })
  // The visits are three months apart, so blood pressure and FEV1 are offered but not preselected.
  // Smoking habits aren't tied to one day and are.
  expect(itemSummaries).toEqual([
    ['基本信息', '随访日期', '2024-03-05', 'isKept'],
    ['基本信息', '症状', '多饮、多尿', 'overwrite,isPreselected'],
    ['CAT评估测试', 'CAT评估测试', '12', ''],
    ['体征', '血压(mmHg)', '150/90', ''],
    ['体征', 'SpO₂(%)', '适用', 'isKept'],
    ['体征', 'SpO₂测量值', '91', 'isKept'],
    ['生活方式指导', '平均每日吸烟量', '吸烟', 'isPreselected'],
    ['生活方式指导', '每日支数', '5', 'isPreselected'],
    ['辅助检查', 'FEV1(L)', '1.4', ''],
    ['随访医生及下次随访日期', '拍照', '图片', ''],
  ])
  const allKeys = items.map(({ keys }) => keys[0]!)
  // The single CAT item also brings cat1, the answer behind the score of 12.
  expect(buildImportData(items, allKeys).data).toMatchObject({ cat: 12, cat1: '2', fev1: 1.4 })
  // The key of spText is among the selected ones, but buildImportData leaves out kept items again.
  expect(buildImportData(items, allKeys).data).not.toHaveProperty('spText')
})

it.each([
  ['doesn’t preselect the drugs for another disease', 'diabetes', false, false],
  ['preselects the drugs of an earlier visit', 'hypertension', false, true],
  ['preselects no drugs in a stored visit, where some may have been stopped', 'hypertension', true, false],
] as const)('%s', (_, source, editing, isPreselected) => {
  const drugs = {
    diabetes: 'diabatesFollowUpCurdrugstatList',
    hypertension: 'hyptensFollowUpCurdrugstatList',
  }
  const earlier = { [drugs[source]]: [{ drugName: '格列美脲' }] }
  const copied = { [drugs.hypertension]: [{ drugName: '氨氯地平' }] }
  // The origin makes the current drugs replaceable. That is why all three cases expect `overwrite`
  // and differ only in the preselection.
  const origins = { [drugs.hypertension]: { text: '', day: '2024-03-05' } }
  const items = resolveItems([source, 'hypertension'], earlier, copied, origins, { editing })
  expect(items).toMatchObject([{ label: '用药用量', overwrite: true, isPreselected }])
})

it('preselects measurements of the same day, but not the visit class of another disease', () => {
  const source = { systolicPress: '148', diastolicPress: '86', followupClass: '2' }
  // Both measurements in the form were carried over, so they don't block the import, and only the
  // day of the source decides.
  const getPreselectedPreviews = (followupDate: string) =>
    resolveItems(
      ['hypertension', 'diabetes'],
      { ...source, followupDate },
      { followupDate: '2024-06-05', bloodPressure: '118', bloodPressureTwo: '71' },
      { bloodPressure: { text: '', day: '2024-03-05' }, bloodPressureTwo: { text: '', day: '2024-03-05' } },
    ).flatMap(({ preview, isPreselected }) => (isPreselected ? preview : []))
  // On the same day 148/86 is preselected and followupClass isn't, because it rates hypertension.
  // One day earlier, the blood pressure isn't preselected either.
  expect([getPreselectedPreviews('2024-06-05'), getPreselectedPreviews('2024-06-04')]).toEqual([
    ['148/86'],
    [],
  ])
})

it('doesn’t preselect an earlier visit’s referral, or why that visit was missed', () => {
  const getPreselectedLabels = (...args: Parameters<typeof resolveItems>) =>
    resolveItems(...args).flatMap(({ label, isPreselected }) => (isPreselected ? label : []))
  const eventValues = { refHosp: '县医院', followupClass: '1' }
  const missedVisit = { visitEffect: '2', noVisitReason: '3', followupMeth: '2', ...eventValues }
  // Of the missed visit only the way of contact remains. The outcome and its reason explain that
  // visit alone, and the referral is an event of its own.
  expect(getPreselectedLabels(['hypertension', 'diabetes'], missedVisit)).toEqual(['随访方式'])
  // With visitEffect '1' and no reason the visit wasn't missed, so its outcome is preselected too.
  // The class still isn't, although the kinds match, because the source has no date.
  expect(
    getPreselectedLabels(['diabetes', 'diabetes'], { ...missedVisit, visitEffect: '1', noVisitReason: '' }),
  ).toEqual(['随访方式', '转归'])
  expect(getPreselectedLabels(['hypertension', 'copdActive'], missedVisit, { isLost: '2' })).toEqual([
    '主动随访方式',
  ])
})

// The value and its date form one group. If the form's own 7.1 keeps the group from being
// imported, the date of the earlier 6.8 stays out as well and can't end up beside the wrong value.
it.each([
  [
    'imports the date of a laboratory value together with the value',
    {},
    { glyHemo: '6.8', checkDate: '2024-03-05' },
  ],
  [
    'doesn’t import the date if the form has its own laboratory value',
    { glyHemo: '7.1', checkDate: '2024-06-05' },
    {},
  ],
])('%s', (_, currentRecord, data) => {
  const source = { glyHemo: '6.8', checkDate: '2024-03-05' }
  expect(importEverything(['diabetes', 'diabetes'], source, currentRecord)).toEqual(data)
  // A date without its value makes no item, so there is nothing to import.
  expect(importEverything(['hypertension', 'diabetes'], { checkDate: '2024-03-05' })).toEqual({})
})

it('returns copies of the selected values', () => {
  const items = resolveItems(['hypertension', 'diabetes'], {
    weight: '70',
    dietaryList: [{ foodName: '山药' }],
  })
  const { data, count } = buildImportData(items, ['dietaryList'])
  // The weight was offered but not selected, and `count` counts items rather than rows or keys.
  expect([data, count]).toEqual([{ dietaryList: [{ foodName: '山药' }] }, 1])
  // If the array were shared, editing the imported rows in the form would also change the listed
  // item.
  expect(data.dietaryList).not.toBe(items.find(({ keys }) => keys[0] === 'dietaryList')?.data.dietaryList)
})
