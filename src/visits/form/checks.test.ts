import { expect, it } from 'vitest'
import type { ValidationRules } from '@/forms/checks'
import type { Form, FormRecord } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { getCopdVisitRules } from '@/modules/copd/checks'
import { getDiabetesVisitRules } from '@/modules/diabetes/checks'
import { getCommonVisitRules } from '@/modules/general/checks'
import { getHeightVisitRules } from '@/modules/hypertension/checks'

type Settings = Record<string, unknown>

/** What is asked of a field, by its messages. */
function asked(
  getRules: (form: Form) => ValidationRules,
  key: string,
  record: FormRecord,
  settings: Settings = {},
) {
  const form = useForm({
    definition: { hiddenFields: 'heightVisit', cards: [] },
    record,
    settings: () => settings,
  })
  return [getRules(form)[key] || []].flat().map(({ message }) => message)
}

const PRESSURE = { heightVisitRules: { reasonRef: { value: true, systolicPress: 180, diastolicPress: 110 } } }
const GLUCOSE = { diabetesVisitRules: { reasonRef: { value: 1, fasBdGluMgGt: 16.7, fasBdGluMgLt: 3.9 } } }
const on = (rules: string, name: string) => ({ [rules]: { [name]: { value: '1' } } })

const tooHigh = ['收缩压大于180 舒张压大于110 转诊原因不能为空']
const outside = ['空腹血糖大于16.7 小于3.9 转诊原因不能为空']
const noDrugs = ['治疗方式选用药时,请至少输入一个用药用量']

it.each<[string, FormRecord, Settings, string[]]>([
  ['reasonRef', { systolicPress: '180', diastolicPress: '80' }, PRESSURE, tooHigh],
  ['reasonRef', { systolicPress: '179', diastolicPress: '' }, PRESSURE, []],
  ['reasonRef', { systolicPress: '200' }, { heightVisitRules: { reasonRef: { systolicPress: 180 } } }, []],
  ['reasonRef', { systolicPress: '200' }, on('heightVisitRules', 'reasonRef'), []],
  ['refHosp', { diastolicPress: '110' }, PRESSURE, ['转诊机构及类别不能为空']],
  ['medicineNot', { medicCompli: '1' }, {}, []],
  ['medicineNot', { medicCompli: '2' }, {}, ['不规律服药原因不能为空']],
  [
    'medicineNot',
    { medicCompli: '2' },
    on('heightVisitRules', 'medicineNot'),
    ['服药依从性为间断时，请选择不规律原因'],
  ],
  ['advDrugReacDescr', { advDrugReac: 'y' }, on('heightVisitRules', 'advDrugReac'), ['不良反应不能为空']],
  ['advDrugReacDescr', { advDrugReac: 'n' }, on('heightVisitRules', 'advDrugReac'), []],
  [
    'hyptensFollowUpCurdrugstatList',
    { treatment: '1' },
    on('heightVisitRules', 'hyptensFollowUpCurdrugstatList'),
    noDrugs,
  ],
  ['rate', {}, { heightVisit: { rate: '1' } }, []],
  ['rate', {}, { heightVisit: { rate: 0 } }, ['心率不能为空']],
])('asks of %s in a hypertension visit with %j', (key, record, settings, messages) => {
  expect(asked(getHeightVisitRules, key, record, settings)).toEqual(messages)
})

it.each<[string, FormRecord, Settings, string[]]>([
  ['reasonRef', { fasBdGluMg: '16.7' }, GLUCOSE, outside],
  ['reasonRef', { fasBdGluMg: 3.9 }, GLUCOSE, outside],
  ['reasonRef', { fasBdGluMg: '' }, GLUCOSE, []],
  ['refHosp', { fasBdGluMg: '3.9' }, GLUCOSE, ['转诊机构及类别不能为空']],
  ['bloodPressure', {}, {}, ['收缩压不能为空', '收缩压要在50-300']],
  ['fasBdGluMg', {}, {}, ['空腹血糖值不能为空']],
  ['fasBdGluMg', { fasBdGluMgRequired: false }, {}, []],
  ['posBdGluMg', {}, {}, []],
  ['posBdGluMg', { posBdGluMgRequired: true }, {}, ['餐后血糖值不能为空']],
  ['hypReac', {}, on('diabetesVisitRules', 'hypReac'), ['低血糖反应不能为空']],
])('asks of %s in a diabetes visit with %j', (key, record, settings, messages) => {
  expect(asked(getDiabetesVisitRules, key, record, settings)).toEqual(messages)
})

it.each<[string, FormRecord, string[]]>([
  ['dailySmokNum', { smokingStatus: '2' }, ['日吸烟量不能为空']],
  ['dailySmokNum', { smokingStatus: '' }, []],
  ['drinkDaily', { drinkingStatus: '' }, ['日饮酒量不能为空']],
  ['drinkDaily', { drinkingStatus: '1' }, []],
  ['drinkDaily', {}, []],
])('asks of %s in a general visit with %j', (key, record, messages) => {
  expect(asked(getCommonVisitRules, key, record)).toEqual(messages)
})

it.each([
  ['1', ['服药依从性为规律或间断时,请至少输入一个用药用量']],
  ['3', []],
])('asks for drugs in a COPD visit with adherence %s', (medicCompli, messages) => {
  const settings = on('copdVisitRules', 'copdFollowUpCurdrugstatList')
  expect(asked(getCopdVisitRules, 'copdFollowUpCurdrugstatList', { medicCompli }, settings)).toEqual(messages)
})
