import { beforeEach, expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { partten } from '@/dictionary'
import { createOptions } from '@/dictionary/options/option'
import type { FormRecord, FormState, Origins } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { copdForm } from '@/modules/copd/form'
import { copdImport } from '@/modules/copd/import'
import { copdActiveForm } from '@/modules/copd-active/form'
import { copdActiveImport } from '@/modules/copd-active/import'
import { diabetesForm } from '@/modules/diabetes/form'
import { diabetesImport } from '@/modules/diabetes/import'
import { generalForm } from '@/modules/general/form'
import { generalImport } from '@/modules/general/import'
import { hypertensionForm } from '@/modules/hypertension/form'
import { hypertensionImport } from '@/modules/hypertension/import'
import { installTestPlatform } from '@/platform/testing'
import { buildImportData, resolveImportFields } from './items'

const kinds = {
  hypertension: { places: hypertensionImport, table: hypertensionForm },
  diabetes: { places: diabetesImport, table: diabetesForm },
  general: { places: generalImport, table: generalForm },
  copd: { places: copdImport, table: copdForm },
  copdActive: { places: copdActiveImport, table: copdActiveForm },
}
type Name = keyof typeof kinds

beforeEach(() => {
  installTestPlatform()
  setCachedConfig('doctorList', [{ doctorNo: '88', name: '王医生' }])
  partten.sfZzList = createOptions('9 无症状', '3 眼花耳鸣', '4 呼吸困难', '8 下肢水肿', '10 其他')
})

const appOptionConfig = [{ key: 'medicatedDietHealth', value: true }]
const settings = () => ({ followPhoto: true, appOptionConfig })

function resolve(
  [source, target]: readonly [Name, Name],
  sourceData: FormRecord,
  record: FormRecord = {},
  origins: Origins = {},
  state: FormState = {},
) {
  const { places, table } = kinds[target]
  const form = useForm({ definition: table, record: {}, settings, state })
  form.load(record, origins)
  return resolveImportFields({
    source: kinds[source].places,
    target: places,
    sourceData,
    day: String(sourceData.followupDate),
    form,
    opened: { record, origins },
  })
}

const everything = (...args: Parameters<typeof resolve>) => {
  const items = resolve(...args)
  return buildImportData(
    items,
    items.map(({ keys }) => keys[0]!),
  ).data
}

it.each<[string, readonly [Name, Name], FormRecord, FormRecord]>([
  [
    'symptoms in the codes of the other disease, as far as it has them',
    ['hypertension', 'diabetes'],
    { hyptensSymptoms: '3,10', other: '牙痛' },
    { diabatesSymptoms: '99', diabatesSymptomsOther: '牙痛' },
  ],
  [
    'no symptom of which the other disease knows nothing',
    ['hypertension', 'diabetes'],
    { hyptensSymptoms: '4' },
    {},
  ],
  ['adverse reactions', ['diabetes', 'hypertension'], { adverseReactions: '2' }, { advDrugReac: 'y' }],
  ['no count for a choice', ['hypertension', 'general'], { motionFrequency: '3', rate: 0 }, { heartRate: 0 }],
  [
    'a pair of which one value is missing',
    ['hypertension', 'general'],
    { systolicPress: '', diastolicPress: '80' },
    { diastolicPressure: '80' },
  ],
  [
    'the key that the form shows too',
    ['hypertension', 'diabetes'],
    { dailySmokingNum: '5', motionFrequency: '3' },
    { dailySmokingNum: '5', currentDailySmok: '5', exerTimes: '3', motionFrequency: '3' },
  ],
  [
    'a measurement that applies',
    ['hypertension', 'copd'],
    { rate: '72' },
    { heartRate: '2', heartRateText: '72' },
  ],
  [
    'the name of the doctor',
    ['copdActive', 'hypertension'],
    { flupDocId: '88' },
    { flupDoc: '王医生', flupDocId: '88' },
  ],
  [
    'drugs, as rows of the new visit',
    ['hypertension', 'copdActive'],
    { hyptensFollowUpCurdrugstatList: [{ id: '1', medicineId: '2', drugName: '氨氯地平', drugFreq: '1' }] },
    { copdDrugList: [{ drugNames: '氨氯地平', everyDayTime: '1' }] },
  ],
  [
    'from the same kind whatever a doctor filled in',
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
])('takes over %s', (_, modules, source, data) => {
  expect(everything(modules, source)).toEqual(data)
})

it('offers what the form shows, ticks nothing that was measured, and keeps what is of today', () => {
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
  const today = { followupDate: '2024-06-05', copdSymptoms: '1', spText: '97', sp: '2' }
  const items = resolve(['copd', 'copd'], source, today, { copdSymptoms: { text: '', day: '2024-03-05' } })
  const said = items.map(({ label, group, preview, ...item }) => {
    const marks = (['overwrite', 'isKept', 'ticked'] as const).filter((mark) => item[mark])
    return [group, label, preview, marks.join()]
  })
  expect(said).toEqual([
    ['基本信息', '随访日期', '2024-03-05', 'isKept'],
    ['基本信息', '症状', '多饮、多尿', 'overwrite,ticked'],
    ['CAT评估测试', 'CAT评估测试', '12', ''],
    ['体征', '血压(mmHg)', '150/90', ''],
    ['体征', 'SpO₂(%)', '适用', 'isKept'],
    ['体征', 'SpO₂测量值', '91', 'isKept'],
    ['生活方式指导', '平均每日吸烟量', '吸烟', 'ticked'],
    ['生活方式指导', '每日支数', '5', 'ticked'],
    ['辅助检查', 'FEV1(L)', '1.4', ''],
    ['随访医生及下次随访日期', '拍照', '图片', ''],
  ])
  const everything = items.map(({ keys }) => keys[0]!)
  expect(buildImportData(items, everything).data).toMatchObject({ cat: 12, cat1: '2', fev1: 1.4 })
  expect(buildImportData(items, everything).data).not.toHaveProperty('spText')
})

it.each([
  ['another disease', 'diabetes', false, false],
  ['an earlier visit', 'hypertension', false, true],
  ['an earlier visit, after some were stopped', 'hypertension', true, false],
] as const)('replaces drugs unasked by those of %s', (_, source, editing, ticked) => {
  const drugs = {
    diabetes: 'diabatesFollowUpCurdrugstatList',
    hypertension: 'hyptensFollowUpCurdrugstatList',
  }
  const earlier = { [drugs[source]]: [{ drugName: '格列美脲' }] }
  const copied = { [drugs.hypertension]: [{ drugName: '氨氯地平' }] }
  const origins = { [drugs.hypertension]: { text: '', day: '2024-03-05' } }
  const items = resolve([source, 'hypertension'], earlier, copied, origins, { editing })
  expect(items).toMatchObject([{ label: '用药用量', overwrite: true, ticked }])
})

it('ticks what was measured on the same day, but for the class of the other disease', () => {
  const source = { systolicPress: '148', diastolicPress: '86', followupClass: '2' }
  const ticked = (followupDate: string) =>
    resolve(
      ['hypertension', 'diabetes'],
      { ...source, followupDate },
      { followupDate: '2024-06-05', bloodPressure: '118', bloodPressureTwo: '71' },
      { bloodPressure: { text: '', day: '2024-03-05' }, bloodPressureTwo: { text: '', day: '2024-03-05' } },
    ).flatMap(({ preview, ticked }) => (ticked ? preview : []))
  expect([ticked('2024-06-05'), ticked('2024-06-04')]).toEqual([['148/86'], []])
})

it('ticks nothing that happened at the earlier visit, nor why nobody was met there', () => {
  const ticked = (...args: Parameters<typeof resolve>) =>
    resolve(...args).flatMap(({ label, ticked }) => (ticked ? label : []))
  const event = { refHosp: '县医院', followupClass: '1' }
  const missed = { visitEffect: '2', noVisitReason: '3', followupMeth: '2', ...event }
  expect(ticked(['hypertension', 'diabetes'], missed)).toEqual(['随访方式'])
  expect(ticked(['diabetes', 'diabetes'], { ...missed, visitEffect: '1', noVisitReason: '' })).toEqual([
    '随访方式',
    '转归',
  ])
  expect(ticked(['hypertension', 'copdActive'], missed, { isLost: '2' })).toEqual(['主动随访方式'])
})

it.each([
  ['its value', {}, { glyHemo: '6.8', checkDate: '2024-03-05' }],
  ['no other value', { glyHemo: '7.1', checkDate: '2024-06-05' }, {}],
])('takes over the day of a laboratory value with %s', (_, today, data) => {
  const source = { glyHemo: '6.8', checkDate: '2024-03-05' }
  expect(everything(['diabetes', 'diabetes'], source, today)).toEqual(data)
  expect(everything(['hypertension', 'diabetes'], { checkDate: '2024-03-05' })).toEqual({})
})

it('hands out copies of what is ticked', () => {
  const items = resolve(['hypertension', 'diabetes'], { weight: '70', dietaryList: [{ foodName: '山药' }] })
  const { data, count } = buildImportData(items, ['dietaryList'])
  expect([data, count]).toEqual([{ dietaryList: [{ foodName: '山药' }] }, 1])
  expect(data.dietaryList).not.toBe(items.find(({ keys }) => keys[0] === 'dietaryList')?.data.dietaryList)
})
