/*
 * Checks which messages the rule builders for four kinds of visits give a field, depending on the
 * record and the server's settings. `getMessages` builds a form, passes it to a builder and reads
 * the texts of the rules for one key. No validator runs, so an empty expectation means that the
 * field has no rule, not that its value passed.
 */
import { expect, it } from 'vitest'
import type { ValidationRules } from '@/forms/checks'
import type { Form, FormRecord } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { getCopdVisitRules } from '@/modules/copd/checks'
import { getDiabetesVisitRules } from '@/modules/diabetes/checks'
import { getCommonVisitRules } from '@/modules/general/checks'
import { getHeightVisitRules } from '@/modules/hypertension/checks'

type Settings = Record<string, unknown>

/** Returns the messages of a field's validation rules. */
function getMessages(
  getRules: (form: Form) => ValidationRules,
  key: string,
  record: FormRecord,
  settings: Settings = {},
) {
  // The definition has no cards, so differences between cases come from the record and the
  // settings. The other kinds of visits use this definition too.
  const form = useForm({
    definition: { hiddenFields: 'heightVisit', cards: [] },
    record,
    settings: () => settings,
  })
  // A key may have no rule, one rule or an array of rules. This turns each into a flat list, such
  // as the two messages for `bloodPressure`.
  return [getRules(form)[key] || []].flat().map(({ message }) => message)
}

/**
 * `value` switches the rule on, and the other entries are its limits. A limit itself counts: 180
 * gives the message, 179 doesn't.
 */
const PRESSURE_LIMITS = {
  heightVisitRules: { reasonRef: { value: true, systolicPress: 180, diastolicPress: 110 } },
}
const GLUCOSE_LIMITS = {
  diabetesVisitRules: { reasonRef: { value: 1, fasBdGluMgGt: 16.7, fasBdGluMgLt: 3.9 } },
}
/**
 * Switches a rule on without any limits. A pressure of 200 then gives no message, because a
 * comparison with a missing limit is false.
 */
const enableRule = (rules: string, name: string) => ({ [rules]: { [name]: { value: '1' } } })

const pressureMessages = ['收缩压大于180 舒张压大于110 转诊原因不能为空']
const glucoseMessages = ['空腹血糖大于16.7 小于3.9 转诊原因不能为空']
const missingDrugMessages = ['治疗方式选用药时,请至少输入一个用药用量']

// `medicineNot` has a rule even without server settings. Switching on the server's rule replaces
// its message instead of adding a second one.
it.each<[string, FormRecord, Settings, string[]]>([
  ['reasonRef', { systolicPress: '180', diastolicPress: '80' }, PRESSURE_LIMITS, pressureMessages],
  ['reasonRef', { systolicPress: '179', diastolicPress: '' }, PRESSURE_LIMITS, []],
  ['reasonRef', { systolicPress: '200' }, { heightVisitRules: { reasonRef: { systolicPress: 180 } } }, []],
  ['reasonRef', { systolicPress: '200' }, enableRule('heightVisitRules', 'reasonRef'), []],
  ['refHosp', { diastolicPress: '110' }, PRESSURE_LIMITS, ['转诊机构及类别不能为空']],
  ['medicineNot', { medicCompli: '1' }, {}, []],
  ['medicineNot', { medicCompli: '2' }, {}, ['不规律服药原因不能为空']],
  [
    'medicineNot',
    { medicCompli: '2' },
    enableRule('heightVisitRules', 'medicineNot'),
    ['服药依从性为间断时，请选择不规律原因'],
  ],
  [
    'advDrugReacDescr',
    { advDrugReac: 'y' },
    enableRule('heightVisitRules', 'advDrugReac'),
    ['不良反应不能为空'],
  ],
  ['advDrugReacDescr', { advDrugReac: 'n' }, enableRule('heightVisitRules', 'advDrugReac'), []],
  [
    'hyptensFollowUpCurdrugstatList',
    { treatment: '1' },
    enableRule('heightVisitRules', 'hyptensFollowUpCurdrugstatList'),
    missingDrugMessages,
  ],
  ['rate', {}, { heightVisit: { rate: '1' } }, []],
  ['rate', {}, { heightVisit: { rate: 0 } }, ['心率不能为空']],
])('validates %s in a hypertension visit with %j and the settings %j', (key, record, settings, messages) => {
  expect(getMessages(getHeightVisitRules, key, record, settings)).toEqual(messages)
})

// The empty reading guards against `Number('')`, which is 0 and would count as below 3.9. Fasting
// glucose is required unless its flag is false, the other glucose value only if its flag is true.
it.each<[string, FormRecord, Settings, string[]]>([
  ['reasonRef', { fasBdGluMg: '16.7' }, GLUCOSE_LIMITS, glucoseMessages],
  ['reasonRef', { fasBdGluMg: 3.9 }, GLUCOSE_LIMITS, glucoseMessages],
  ['reasonRef', { fasBdGluMg: '' }, GLUCOSE_LIMITS, []],
  ['refHosp', { fasBdGluMg: '3.9' }, GLUCOSE_LIMITS, ['转诊机构及类别不能为空']],
  ['bloodPressure', {}, {}, ['收缩压不能为空', '收缩压要在50-300']],
  ['fasBdGluMg', {}, {}, ['空腹血糖值不能为空']],
  ['fasBdGluMg', { fasBdGluMgRequired: false }, {}, []],
  ['posBdGluMg', {}, {}, []],
  ['posBdGluMg', { posBdGluMgRequired: true }, {}, ['餐后血糖值不能为空']],
  ['hypReac', {}, enableRule('diabetesVisitRules', 'hypReac'), ['低血糖反应不能为空']],
])('validates %s in a diabetes visit with %j', (key, record, settings, messages) => {
  expect(getMessages(getDiabetesVisitRules, key, record, settings)).toEqual(messages)
})

// An empty `drinkingStatus` requires the amount, but a missing one doesn't.
it.each<[string, FormRecord, string[]]>([
  ['dailySmokNum', { smokingStatus: '2' }, ['日吸烟量不能为空']],
  ['dailySmokNum', { smokingStatus: '' }, []],
  ['drinkDaily', { drinkingStatus: '' }, ['日饮酒量不能为空']],
  ['drinkDaily', { drinkingStatus: '1' }, []],
  ['drinkDaily', {}, []],
])('validates %s in a general visit with %j', (key, record, messages) => {
  expect(getMessages(getCommonVisitRules, key, record)).toEqual(messages)
})

// The record holds no `treatment`: here the adherence code alone decides whether a drug is needed.
it.each([
  ['1', ['服药依从性为规律或间断时,请至少输入一个用药用量']],
  ['3', []],
])(
  'requires a drug in a COPD visit only if the resident takes drugs: adherence %s',
  (medicCompli, messages) => {
    const settings = enableRule('copdVisitRules', 'copdFollowUpCurdrugstatList')
    expect(getMessages(getCopdVisitRules, 'copdFollowUpCurdrugstatList', { medicCompli }, settings)).toEqual(
      messages,
    )
  },
)
