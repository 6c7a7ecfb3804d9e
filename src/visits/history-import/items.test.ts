import { beforeEach, expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { partten } from '@/dictionary'
import { options } from '@/dictionary/options/option'
import type { FormRecord, FormTable } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { copdImport } from '@/modules/copd/import'
import { copdActiveImport } from '@/modules/copd-active/import'
import { diabetesImport } from '@/modules/diabetes/import'
import { generalImport } from '@/modules/general/import'
import { hypertensionImport } from '@/modules/hypertension/import'
import { installTestPlatform } from '@/platform/testing'
import { buildImportData, resolveImportFields } from './items'

const sources = {
  hypertension: hypertensionImport,
  diabetes: diabetesImport,
  general: generalImport,
  copd: copdImport,
  copdActive: copdActiveImport,
}
type Name = keyof typeof sources

const table: FormTable = {
  cards: [
    {
      title: '用药情况',
      fields: [
        { kind: 'choices', label: '症状', key: 'diabatesSymptoms', options: 'tnBzList' },
        { kind: 'choice', label: '低血糖反应', key: 'hypReac', options: 'sfWhippleList' },
      ],
    },
  ],
}

beforeEach(() => {
  installTestPlatform()
  setCachedConfig('doctorList', [{ doctorNo: '88', name: '王医生' }])
  partten.sfZzList = options('9 无症状', '3 眼花耳鸣', '4 呼吸困难', '8 下肢水肿', '10 其他')
})

function resolve([source, target]: readonly [Name, Name], sourceData: FormRecord, record: FormRecord = {}) {
  const form = useForm({ table, record, settings: () => ({}) })
  return resolveImportFields({ source: sources[source], target: sources[target], sourceData, form })
}

const everything = (...args: Parameters<typeof resolve>) => {
  const items = resolve(...args)
  return buildImportData(
    items,
    items.map(({ canonical }) => canonical),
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

it('shows what would come, and leaves the date and the photograph to the doctor', () => {
  const source = {
    hypReac: '2',
    ydstype: '甘精',
    diabatesSymptoms: '2,4',
    followupDate: '2024-03-05',
    photo: 'data:image/png;',
  }
  const items = resolve(['diabetes', 'diabetes'], source, { diabatesSymptoms: '1' })
  expect(
    items.map(({ label, group, preview, overwrite, ticked }) => [label, group, preview, overwrite, ticked]),
  ).toEqual([
    ['随访日期', '基本信息', '2024-03-05', false, false],
    ['症状', '症状与合并症', '多饮、多尿', true, true],
    ['随访照片', '照片与签名', '已上传（图片）', false, false],
    ['低血糖反应', '其他', '偶尔', false, true],
    ['ydstype', '其他', '甘精', false, true],
  ])
})

it('hands out copies of what is ticked', () => {
  const items = resolve(['hypertension', 'diabetes'], { weight: '70', dietaryList: [{ foodName: '山药' }] })
  const { data, count } = buildImportData(items, ['dietaryList'])
  expect([data, count]).toEqual([{ dietaryList: [{ foodName: '山药' }] }, 1])
  expect(data.dietaryList).not.toBe(
    items.find(({ canonical }) => canonical === 'dietaryList')?.data.dietaryList,
  )
})
