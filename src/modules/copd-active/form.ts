/** What a doctor asks a COPD patient between the regular follow-ups. */
import { isBlank } from '@/common/values'
import type { FieldHandler, FormCondition, FormDefinition, FormRecord } from '@/forms/types'
import { clearFieldsWhile, combineHandlers, withUndo } from '@/forms/way-back'
import { createEmptyLists, createEmptyTexts } from '@/records/blank'
import { dietaryCard } from '@/visits/form/common-fields'
import { doctorField } from '@/visits/form/doctor-field'
import { residentFields } from '@/visits/form/resident-fields'
import {
  comorbidityList,
  NO,
  NOT_APPLICABLE,
  OTHER_DISEASE,
  OTHER_SYMPTOM,
  reliefDegreeList,
  signStatusList,
  symptomsList,
  visitEvaluateList,
  visitWayList,
  YES,
  yesNo,
} from './options'

export const blankVisit = {
  ...createEmptyTexts('residentName', 'certNumId', 'followupDate', 'nextFlupDate', 'flupDocId', 'flupDoc'),
  visitWay: '1',
  isLost: NO,
  noVisitReason: '',
  managerVisit: NO,
  isHosp: NO,
  hospDay: '',
  ...createEmptyTexts('symptoms', 'symptomsDesc', 'reliefDegree'),
  ...createEmptyTexts('kczg', 'wzsz', 'heartRate', 'sp', 'betterment'),
  condWorsenCheck: NO,
  adSymptoms: '',
  isNewComorbidity: NO,
  ...createEmptyTexts('comorBidityFlag', 'comorBidityDesc'),
  ...createEmptyLists('copdDrugList', 'dietaryList'),
  visitEvaluate: '',
}

type VisitKey = keyof typeof blankVisit

/** Questions to be answered with yes or no, and what describes a yes. */
const DESCRIPTIONS = {
  isLost: ['noVisitReason'],
  isHosp: ['hospDay'],
  condWorsenCheck: ['adSymptoms'],
  isNewComorbidity: ['comorBidityFlag', 'comorBidityDesc'],
} satisfies Partial<Record<VisitKey, VisitKey[]>>

/** Some stored visits lack the answers: there a description stands for yes. */
export const addMissingAnswers = (record: FormRecord): FormRecord => ({
  ...Object.fromEntries(
    Object.entries(DESCRIPTIONS).map(([key, described]) => [
      key,
      described.some((name) => !isBlank(record[name]) && record[name] !== '0') ? YES : NO,
    ]),
  ),
  ...record,
})

/** What describes an answer that is no by now, emptied. */
export const clearUnusedDescriptions = (record: FormRecord): FormRecord =>
  createEmptyTexts(
    ...Object.entries(DESCRIPTIONS).flatMap(([key, described]) => (record[key] === NO ? described : [])),
  )

const emptyDescriptions = (key: keyof typeof DESCRIPTIONS): FieldHandler =>
  clearFieldsWhile({ key, is: NO }, ...DESCRIPTIONS[key])

/** What a visit begins with a "no" to. */
const DENIED = ['managerVisit', 'isHosp', 'condWorsenCheck', 'isNewComorbidity'] satisfies VisitKey[]

/** Of somebody who wasn't reached nobody has said no to anything. */
const chooseReached = withUndo(DENIED, ['isLost'], (form, isLost) => {
  const [former, now] = isLost === YES ? [NO, ''] : ['', NO]
  const answers = DENIED.filter((key) => form.record[key] === former)
  form.fill(Object.fromEntries(answers.map((key) => [key, now])))
})

/** What has happened since the last visit would pass for happening twice. */
const news = { nature: 'event', anew: true } as const

const isYes = (key: VisitKey): FormCondition<VisitKey> => ({ key, is: YES })

export const copdActiveForm: FormDefinition<VisitKey> = {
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
          ...news,
          options: () => yesNo,
          on: { change: combineHandlers([chooseReached, emptyDescriptions('isLost')]) },
        },
        { kind: 'text', label: '失访原因', key: 'noVisitReason', ...news, show: isYes('isLost') },
        {
          kind: 'choice',
          label: '上级医院就诊情况',
          key: 'managerVisit',
          ...news,
          options: () => yesNo,
          wide: true,
        },
        {
          kind: 'choice',
          label: '住院情况(含急诊留观)',
          key: 'isHosp',
          ...news,
          options: () => yesNo,
          on: { change: emptyDescriptions('isHosp') },
        },
        {
          kind: 'number',
          label: '住院天数',
          key: 'hospDay',
          ...news,
          unit: '天',
          show: isYes('isHosp'),
          marked: true,
        },
        {
          kind: 'choices',
          label: '症状',
          key: 'symptoms',
          nature: 'usual',
          options: () => symptomsList,
          wide: true,
        },
        {
          kind: 'text',
          label: '其他症状描述',
          key: 'symptomsDesc',
          nature: 'usual',
          show: { key: 'symptoms', has: OTHER_SYMPTOM },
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
          instead: NOT_APPLICABLE,
        },
        { kind: 'number', label: '血氧饱和度SpO₂(%)', key: 'sp', anew: true, instead: NOT_APPLICABLE },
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
          ...news,
          options: () => yesNo,
          wide: true,
          on: { change: emptyDescriptions('condWorsenCheck') },
        },
        {
          kind: 'choices',
          label: '请勾选:',
          key: 'adSymptoms',
          ...news,
          options: () => comorbidityList,
          show: isYes('condWorsenCheck'),
          wide: true,
        },
        {
          kind: 'choice',
          label: '新增合并症情况',
          key: 'isNewComorbidity',
          ...news,
          options: () => yesNo,
          wide: true,
          on: { change: emptyDescriptions('isNewComorbidity') },
        },
        {
          kind: 'choices',
          label: '请勾选:',
          key: 'comorBidityFlag',
          ...news,
          options: () => comorbidityList,
          show: isYes('isNewComorbidity'),
          marked: true,
          wide: true,
        },
        {
          kind: 'text',
          label: '其他合并症描述',
          key: 'comorBidityDesc',
          ...news,
          show: { all: [isYes('isNewComorbidity'), { key: 'comorBidityFlag', has: OTHER_DISEASE }] },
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
          options: () => visitEvaluateList,
          // Nobody knows how somebody is who wasn't reached.
          show: { not: isYes('isLost') },
          marked: true,
          wide: true,
        },
        { kind: 'date', label: '下次随访日期', key: 'nextFlupDate', nature: 'own', marked: true },
        { ...doctorField, marked: true },
      ],
    },
  ],
}
