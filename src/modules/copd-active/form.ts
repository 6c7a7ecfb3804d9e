/** The form of active COPD visits, which take place between the routine ones. */
import { isBlank } from '@/common/values'
import type { FieldHandler, FormCondition, FormDefinition, FormRecord } from '@/forms/types'
import { clearFieldsWhile, combineHandlers, withUndo } from '@/forms/undo'
import { createEmptyLists, createEmptyTexts } from '@/records/blank'
import { dietaryCard } from '@/visits/form/common-fields'
import { doctorField } from '@/visits/form/doctor-field'
import { residentFields } from '@/visits/form/resident-fields'
import {
  comorbidityList,
  NO_CODE,
  NOT_APPLICABLE_TEXT,
  OTHER_DISEASE_NAME,
  OTHER_SYMPTOM_CODE,
  reliefDegreeList,
  signStatusList,
  symptomsList,
  visitEvaluateList,
  visitWayList,
  YES_CODE,
  yesNoList,
} from './options'

/**
 * The values of a new visit, and the source of `VisitKey`. `fromStored` also spreads it beneath a
 * stored visit, so a key that is missing there gets its value from here, such as `visitWay` '1'.
 * The questions with a default answer start with "no" and their details start empty, which keeps
 * the two consistent from the beginning.
 */
export const blankVisit = {
  ...createEmptyTexts('residentName', 'certNumId', 'followupDate', 'nextFlupDate', 'flupDocId', 'flupDoc'),
  visitWay: '1',
  isLost: NO_CODE,
  noVisitReason: '',
  managerVisit: NO_CODE,
  isHosp: NO_CODE,
  hospDay: '',
  ...createEmptyTexts('symptoms', 'symptomsDesc', 'reliefDegree'),
  ...createEmptyTexts('kczg', 'wzsz', 'heartRate', 'sp', 'betterment'),
  condWorsenCheck: NO_CODE,
  adSymptoms: '',
  isNewComorbidity: NO_CODE,
  ...createEmptyTexts('comorBidityFlag', 'comorBidityDesc'),
  ...createEmptyLists('copdDrugList', 'dietaryList'),
  visitEvaluate: '',
}

/**
 * Derived from the blank visit, so a field, condition or question with a key that has no blank
 * value doesn't compile. Add a new key to `blankVisit` first.
 */
type VisitKey = keyof typeof blankVisit

/** Yes-or-no questions, with the keys that hold the details of a "yes". */
const DETAIL_KEYS_BY_QUESTION = {
  isLost: ['noVisitReason'],
  isHosp: ['hospDay'],
  condWorsenCheck: ['adSymptoms'],
  isNewComorbidity: ['comorBidityFlag', 'comorBidityDesc'],
} satisfies Partial<Record<VisitKey, VisitKey[]>>

/** Fills in missing answers of a stored visit: "yes" if there are details, otherwise "no". */
export const addMissingAnswers = (record: FormRecord): FormRecord => ({
  ...Object.fromEntries(
    Object.entries(DETAIL_KEYS_BY_QUESTION).map(([key, detailKeys]) => [
      key,
      detailKeys.some((detailKey) => !isBlank(record[detailKey]) && record[detailKey] !== '0')
        ? YES_CODE
        : NO_CODE,
    ]),
  ),
  ...record,
})

/** Returns empty details for all questions that were answered with "no". */
export const createEmptyDetails = (record: FormRecord): FormRecord =>
  createEmptyTexts(
    ...Object.entries(DETAIL_KEYS_BY_QUESTION).flatMap(([key, detailKeys]) =>
      record[key] === NO_CODE ? detailKeys : [],
    ),
  )

/**
 * Takes the details from the same table as `createEmptyDetails`, so the form and the saved record
 * agree on what a "no" empties. For `isHosp`, the answer '2' clears `hospDay`. A blank answer,
 * which `updateDefaultAnswers` can leave behind, isn't a "no" and doesn't meet the condition.
 */
const clearDetailsWhileNo = (key: keyof typeof DETAIL_KEYS_BY_QUESTION): FieldHandler =>
  clearFieldsWhile({ key, is: NO_CODE }, ...DETAIL_KEYS_BY_QUESTION[key])

/** Questions that are answered with "no" by default, but not if the resident wasn't reached. */
const KEYS_WITH_DEFAULT_NO = [
  'managerVisit',
  'isHosp',
  'condWorsenCheck',
  'isNewComorbidity',
] satisfies VisitKey[]

/** Clears the default answers if the resident wasn't reached, and fills them in again if that is corrected. */
const updateDefaultAnswers = withUndo(KEYS_WITH_DEFAULT_NO, ['isLost'], (form, isLost) => {
  // The pair holds the answer to look for and its replacement. If `isLost` is '1', each '2'
  // becomes blank; otherwise, also when `isLost` itself is blank, each blank becomes '2'.
  const [formerAnswer, newAnswer] = isLost === YES_CODE ? [NO_CODE, ''] : ['', NO_CODE]
  // Leaves answers that the doctor has changed. With `managerVisit` '2' and `isHosp` '1', marking
  // the resident as not reached blanks only `managerVisit`, and the hospital stay remains.
  const changedKeys = KEYS_WITH_DEFAULT_NO.filter((key) => form.record[key] === formerAnswer)
  form.fill(Object.fromEntries(changedKeys.map((key) => [key, newAnswer])))
})

/** Events aren't copied into the next visit, where they would seem to have happened again. */
const EVENT_FIELD_OPTIONS = { nature: 'event', anew: true } as const

/**
 * Met only by an explicit "yes", so details stay hidden for a blank answer as well as for "no".
 */
const createYesCondition = (key: VisitKey): FormCondition<VisitKey> => ({ key, is: YES_CODE })

/**
 * A question with details appears in three places that must agree: its entry in
 * `DETAIL_KEYS_BY_QUESTION`, its change handler here, and the `show` condition of each detail. If
 * the entry is missing, a hidden detail could still be saved after a "no". The nature of a field
 * or card and `anew` matter when an earlier visit is copied: events start again from their blank
 * values.
 */
export const copdActiveVisitForm: FormDefinition<VisitKey> = {
  cards: [
    { title: '基本信息', fields: residentFields },
    {
      title: '随访信息',
      fields: [
        { kind: 'date', label: '主动随访日期', key: 'followupDate', nature: 'own', marked: true },
        { kind: 'choice', label: '主动随访方式', key: 'visitWay', options: () => visitWayList, marked: true },
        {
          kind: 'choice',
          label: '是否失访',
          key: 'isLost',
          ...EVENT_FIELD_OPTIONS,
          // The two handlers change different keys: the first one the default answers of other
          // questions, the second one only `noVisitReason`. Changing the answer back to "no"
          // therefore refills the defaults and removes the reason.
          options: () => yesNoList,
          on: { change: combineHandlers([updateDefaultAnswers, clearDetailsWhileNo('isLost')]) },
        },
        {
          kind: 'text',
          label: '失访原因',
          key: 'noVisitReason',
          ...EVENT_FIELD_OPTIONS,
          show: createYesCondition('isLost'),
        },
        {
          kind: 'choice',
          label: '上级医院就诊情况',
          key: 'managerVisit',
          ...EVENT_FIELD_OPTIONS,
          // This question has no details and so no handler of its own, but its answer is blanked
          // and refilled when `isLost` changes.
          options: () => yesNoList,
          wide: true,
        },
        {
          kind: 'choice',
          label: '住院情况(含急诊留观)',
          key: 'isHosp',
          ...EVENT_FIELD_OPTIONS,
          // A "no" clears the number of days below. That number is required only while it is
          // shown, and must then be greater than 0.
          options: () => yesNoList,
          on: { change: clearDetailsWhileNo('isHosp') },
        },
        {
          kind: 'number',
          label: '住院天数',
          key: 'hospDay',
          ...EVENT_FIELD_OPTIONS,
          unit: '天',
          show: createYesCondition('isHosp'),
          marked: true,
        },
        {
          kind: 'choices',
          label: '症状',
          key: 'symptoms',
          nature: 'usual',
          // Several symptoms can be chosen, so the description below tests with `has` whether the
          // code for other symptoms is among them, instead of comparing the whole value.
          options: () => symptomsList,
          wide: true,
        },
        {
          kind: 'text',
          label: '其他症状描述',
          key: 'symptomsDesc',
          nature: 'usual',
          show: { key: 'symptoms', has: OTHER_SYMPTOM_CODE },
        },
        { kind: 'choice', label: '症状改善程度', key: 'reliefDegree', options: () => reliefDegreeList },
      ],
    },
    {
      title: '体征',
      nature: 'measured',
      fields: [
        { kind: 'choice', label: '口唇紫绀', key: 'kczg', options: () => signStatusList },
        { kind: 'choice', label: '外周水肿', key: 'wzsz', options: () => signStatusList },
        {
          kind: 'number',
          label: '心率(次/分钟)',
          key: 'heartRate',
          anew: true,
          instead: NOT_APPLICABLE_TEXT,
        },
        { kind: 'number', label: '血氧饱和度SpO₂(%)', key: 'sp', anew: true, instead: NOT_APPLICABLE_TEXT },
        { kind: 'slot', label: '血氧仪', name: 'oximeter', namesItself: true, wide: true },
        { kind: 'choice', label: '体征改善程度', key: 'betterment', options: () => reliefDegreeList },
      ],
    },
    {
      title: '合并症',
      fields: [
        {
          kind: 'choice',
          label: '原有合并症有无加重',
          key: 'condWorsenCheck',
          ...EVENT_FIELD_OPTIONS,
          options: () => yesNoList,
          wide: true,
          on: { change: clearDetailsWhileNo('condWorsenCheck') },
        },
        {
          kind: 'choices',
          label: '请勾选:',
          key: 'adSymptoms',
          ...EVENT_FIELD_OPTIONS,
          // Offers the same diseases as `comorBidityFlag` below, but under a separate key: these
          // are known diseases that got worse, those are new ones.
          options: () => comorbidityList,
          show: createYesCondition('condWorsenCheck'),
          wide: true,
        },
        {
          kind: 'choice',
          label: '新增合并症情况',
          key: 'isNewComorbidity',
          ...EVENT_FIELD_OPTIONS,
          // Unlike the other questions, this one has two details. A "no" clears both the chosen
          // diseases and their description.
          options: () => yesNoList,
          wide: true,
          on: { change: clearDetailsWhileNo('isNewComorbidity') },
        },
        {
          kind: 'choices',
          label: '请勾选:',
          key: 'comorBidityFlag',
          ...EVENT_FIELD_OPTIONS,
          // The values are names such as '感染', which is why the description's condition looks for
          // `OTHER_DISEASE_NAME` and not for a code. It also requires the "yes", so that it can't
          // show while this field is hidden.
          options: () => comorbidityList,
          show: createYesCondition('isNewComorbidity'),
          marked: true,
          wide: true,
        },
        {
          kind: 'text',
          label: '其他合并症描述',
          key: 'comorBidityDesc',
          ...EVENT_FIELD_OPTIONS,
          show: {
            all: [
              createYesCondition('isNewComorbidity'),
              { key: 'comorBidityFlag', has: OTHER_DISEASE_NAME },
            ],
          },
          wide: true,
        },
      ],
    },
    {
      title: '用药方案',
      fields: [
        { kind: 'slot', label: '药品', name: 'drugs', key: 'copdDrugList', namesItself: true, wide: true },
      ],
    },
    dietaryCard,
    {
      title: '随访结果',
      fields: [
        {
          kind: 'choice',
          label: '此次随访分类',
          key: 'visitEvaluate',
          nature: 'measured',
          // The condition is negated, so the class is shown for "no" and also for a blank
          // `isLost`. While it is hidden, a save doesn't require it.
          options: () => visitEvaluateList,
          // The doctor can't assess a resident who wasn't reached.
          show: { not: createYesCondition('isLost') },
          marked: true,
          wide: true,
        },
        { kind: 'date', label: '下次随访日期', key: 'nextFlupDate', nature: 'own', marked: true },
        { ...doctorField, marked: true },
      ],
    },
  ],
}
