/** Form fields that the visits for all chronic diseases share. */
import { toText } from '@/common/values'
import type { Card, Field, FieldHandler, FormCondition, SingleChoiceField } from '@/forms/types'
import { clearFieldsWhile, combineHandlers, withUndo } from '@/forms/undo'
import type { classifyByGlucose } from './classes'
import {
  CARE_ENDED_CODE,
  INTERMITTENT_MEDICATION_CODE,
  OTHER_OPTION_CODE,
  REGULAR_MEDICATION_CODE,
  residentMetCondition,
} from './codes'
import { fillInAdditionalVisitDate, fillInMissingNextVisitDate, onVisitDateChange } from './dates'
import { doctorField } from './doctor-field'

/**
 * `nextFlupDate` is not among these keys, although the handlers below fill it. Its field is in
 * `nextVisitFields`.
 */
type DateAndOutcomeKeys =
  'followupDate' | 'followupMeth' | 'visitEffect' | 'noVisitReason' | 'noVisitReasonOtherNot'

/** Clears the reasons for a missed visit once the resident is met, and fills in a missing next date. */
const onOutcomeChange = combineHandlers([
  clearFieldsWhile(residentMetCondition, 'noVisitReason', 'noVisitReasonOtherNot'),
  withUndo(['nextFlupDate'], ['visitEffect'], fillInMissingNextVisitDate),
])

/**
 * A change of the outcome clears the reasons and fills in the next date, while leaving the field
 * only does the latter. The text for another reason shows only while `noVisitReason` contains
 * '99'.
 */
export const dateAndOutcomeFields: readonly Field<DateAndOutcomeKeys>[] = [
  {
    kind: 'date',
    label: '随访日期',
    key: 'followupDate',
    nature: 'own',
    marked: true,
    on: { change: onVisitDateChange },
  },
  {
    kind: 'choice',
    label: '随访方式',
    key: 'followupMeth',
    nature: 'passing',
    options: 'sfTypeList',
    clearable: true,
    marked: true,
  },
  {
    kind: 'choice',
    label: '转归',
    key: 'visitEffect',
    options: 'sfValueList',
    clearable: true,
    marked: true,
    on: { change: onOutcomeChange, blur: fillInMissingNextVisitDate },
  },
  {
    kind: 'choice',
    label: '转归原因',
    key: 'noVisitReason',
    options: 'sfCauseList',
    clearable: true,
    hideable: true,
  },
  {
    kind: 'text',
    label: '其他转归原因',
    key: 'noVisitReasonOtherNot',
    show: { key: 'noVisitReason', has: OTHER_OPTION_CODE },
  },
]

/**
 * The record keys differ between kinds of visits, so the caller supplies them. `K` becomes the
 * union of these keys, which lets the compiler check the returned fields against them.
 */
interface CaseAndSymptomKeys<K extends string> {
  change: K
  type: K
  /**
   * Holds several codes. Code '1' excludes the others, and '99' reveals the field for
   * `otherSymptoms`.
   */
  symptoms: K
  otherSymptoms: K
}

/** Creates the fields for the type of the case and the symptoms. */
export const createCaseAndSymptomFields = <K extends string>(keys: CaseAndSymptomKeys<K>): Field<K>[] => [
  {
    kind: 'choice',
    label: '发生转型',
    key: keys.change,
    nature: 'passing',
    options: 'sfTrList',
    hideable: true,
    marked: true,
  },
  { kind: 'choice', label: '病例种类', key: keys.type, options: 'sfCaseList', hideable: true, marked: true },
  {
    kind: 'choices',
    label: '症状',
    key: keys.symptoms,
    nature: 'passing',
    options: 'tnBzList',
    exclusive: { code: '1', how: 'lock' },
    marked: true,
    wide: true,
  },
  {
    kind: 'text',
    label: '其他症状',
    key: keys.otherSymptoms,
    nature: 'passing',
    show: { key: keys.symptoms, has: OTHER_OPTION_CODE },
  },
]

/**
 * The order matters, because placeholders and natures are matched to the keys by position. For
 * hypertension, the weight pair would be `weight`, then `targetWeight`. Swapped keys would still
 * compile, but store the target as the measured value.
 */
type ActualAndTargetKeys<K extends string> = readonly [actual: K, target: K]

/** Creates the fields for height, weight and body mass index. */
export function createBodyMeasurementFields<K extends string>(
  weightKeys: ActualAndTargetKeys<K>,
  bmiKeys: ActualAndTargetKeys<K>,
  updateBmi: FieldHandler,
): Field<K | 'height'>[] {
  // The index depends on both weight and height, so leaving either field has to update it. The
  // index pair itself has no handler.
  const on = { blur: updateBmi }
  return [
    {
      kind: 'pair',
      label: '体重(KG)',
      keys: weightKeys,
      placeholders: ['实际体重', '目标体重'],
      natures: ['measured', 'usual'],
      marked: true,
      on,
    },
    { kind: 'number', label: '身高(CM)', key: 'height', nature: 'lasting', marked: true, on },
    {
      kind: 'pair',
      label: '体质指数(BMI(kg/㎡))',
      keys: bmiKeys,
      placeholders: ['实际指数', '目标指数'],
      natures: ['measured', 'usual'],
      marked: true,
    },
  ]
}

interface HabitKeys<K extends string> {
  smoking: ActualAndTargetKeys<K>
  drinking: ActualAndTargetKeys<K>
  /**
   * Unlike the pairs above, both values are current ones: times per week, then minutes each time.
   * The units below rely on this order.
   */
  exercise: readonly [times: K, minutes: K]
  exerciseTarget: readonly [times: K, minutes: K]
}

/**
 * A pair holds two values, so exercise, which has four, is split into a current and a target pair.
 * Only the drinking pair sets decimals and a maximum: one decimal place, up to 999.9.
 */
export const createHabitFields = <K extends string>(keys: HabitKeys<K>): Field<K>[] => [
  {
    kind: 'pair',
    label: '日吸烟量(支)',
    keys: keys.smoking,
    placeholders: ['实际日吸烟量', '目标日吸烟量'],
    marked: true,
  },
  {
    kind: 'pair',
    label: '日饮酒量(两)',
    keys: keys.drinking,
    placeholders: ['实际日饮酒量', '目标日饮酒量'],
    decimals: 1,
    maximum: 999.9,
    marked: true,
  },
  {
    kind: 'pair',
    label: '运动',
    keys: keys.exercise,
    placeholders: ['当前次数', '当前时长'],
    units: ['次/周', '分钟/次'],
    marked: true,
  },
  {
    kind: 'pair',
    label: '运动目标',
    keys: keys.exerciseTarget,
    placeholders: ['目标次数', '目标时长'],
    units: ['次/周', '分钟/次'],
    marked: true,
  },
]

/**
 * Shared by the handler that clears the reasons and, negated, by the conditions that enable them.
 * If these differed, a disabled field could keep an old reason. An empty adherence doesn't meet
 * it, so the reasons stay enabled until regular use is chosen.
 */
const regularMedicationCondition: FormCondition<'medicCompli'> = {
  key: 'medicCompli',
  is: REGULAR_MEDICATION_CODE,
}

/**
 * Already part of `treatmentFields`, so a form that uses that list must not add it again.
 */
export const medicationAdherenceField: SingleChoiceField<'medicCompli'> = {
  kind: 'choice',
  label: '服药依从性',
  key: 'medicCompli',
  options: 'fuyaoList',
  marked: true,
  // Clears the reasons for irregular use.
  on: { change: clearFieldsWhile(regularMedicationCondition, 'medicineNot', 'medicineOtherNot') },
}

type TreatmentKeys = 'treatment' | 'treatmentOther' | 'medicCompli' | 'medicineNot' | 'medicineOtherNot'

/**
 * The reason is marked only for adherence '2', but enabled for every code except '1', so with '3'
 * it can be filled in without being marked. The text for another treatment opens on code '2', not
 * on '99' like the other free texts here.
 */
export const treatmentFields: readonly Field<TreatmentKeys>[] = [
  {
    kind: 'choice',
    label: '治疗方式',
    key: 'treatment',
    options: 'treatList',
    hideable: true,
    marked: true,
  },
  { kind: 'text', label: '其他治疗方式', key: 'treatmentOther', show: { key: 'treatment', is: '2' } },
  medicationAdherenceField,
  {
    kind: 'choice',
    label: '不规律服药原因',
    key: 'medicineNot',
    options: 'sfIrregularityList',
    marked: { key: 'medicCompli', is: INTERMITTENT_MEDICATION_CODE },
    enable: { not: regularMedicationCondition },
  },
  {
    kind: 'text',
    label: '其他不规律服药原因',
    key: 'medicineOtherNot',
    show: { key: 'medicineNot', is: OTHER_OPTION_CODE },
    enable: { not: regularMedicationCondition },
  },
]

/**
 * The setting controls the whole card, so its only field needs no condition.
 */
export const dietaryCard: Card<'dietaryList'> = {
  title: '药食同源',
  show: { setting: 'appOptionConfig.medicatedDietHealth.value' },
  fields: [{ kind: 'slot', label: '膳食建议', name: 'dietary', key: 'dietaryList', wide: true }],
}

/** Met unless the server forbids the doctor to change the visit class and the next date. */
const manualInputCondition: FormCondition<never> = { not: { setting: 'banFollowupClassAndNextFlupDate' } }

/**
 * Has no `enable` condition, so it stays editable when the server locks the visit class beside it.
 */
export const riskLevelField: SingleChoiceField<'riskLevel'> = {
  kind: 'choice',
  label: '管控级别',
  key: 'riskLevel',
  options: 'sfRankList',
  clearable: true,
}

/**
 * `classify` returns the class by the server's limits. If the server locks the field, the doctor can still change a
 * class that doesn't match these limits.
 */
export const createVisitClassFields = (
  classify: typeof classifyByGlucose,
): readonly Field<'followupClass' | 'riskLevel'>[] => [
  {
    kind: 'choice',
    label: '此次随访分类',
    key: 'followupClass',
    // The class is as old as the measured values that determine it.
    nature: 'measured',
    options: 'sfTTypeList',
    enable: {
      any: [
        manualInputCondition,
        { tells: (visit, settings) => classify(visit, settings) !== toText(visit.followupClass) },
      ],
    },
    marked: true,
  },
  riskLevelField,
]

/**
 * The nature is set on the card and covers both fields. Both keys are also in `REFERRAL_KEYS`,
 * because a referral belongs to one visit and isn't repeated in the next.
 */
export const referralCard: Card<'reasonRef' | 'refHosp'> = {
  title: '转诊',
  nature: 'event',
  fields: [
    { kind: 'text', label: '转诊原因', key: 'reasonRef' },
    { kind: 'text', label: '机构及科别', key: 'refHosp' },
  ],
}

/** Met unless care has ended. Then no next visit is due. */
export const inCareCondition: FormCondition<'visitEffect'> = {
  not: { key: 'visitEffect', is: CARE_ENDED_CODE },
}

/**
 * Two of these keys have no field of their own below: `flupDoc` is the name kept beside the
 * doctor's number, and `visitEffect` is read by `inCareCondition`.
 */
type NextVisitKeys = 'flupDocId' | 'flupDoc' | 'nextFlupDate' | 'photo' | 'visitEffect'

/**
 * The next date is hidden only for outcome '3', so it shows while the outcome is still empty. If
 * the server bans manual input, the date is disabled and the button for an additional visit
 * disappears, but handlers can still fill the date.
 */
export const nextVisitFields: readonly Field<NextVisitKeys>[] = [
  doctorField,
  {
    kind: 'date',
    label: '下次随访日期',
    key: 'nextFlupDate',
    nature: 'own',
    show: inCareCondition,
    enable: manualInputCondition,
    action: { label: '追加随访', run: fillInAdditionalVisitDate, show: manualInputCondition },
  },
  { kind: 'photo', label: '拍照', key: 'photo', show: { setting: 'followPhoto' } },
]
