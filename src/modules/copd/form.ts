/** The routine follow-up of a resident with COPD, in the order of the paper form. */
import { isBlank } from '@/common/values'
import type { OptionItem } from '@/dictionary'
import { pressureField } from '@/forms/measured/blood-pressure'
import { createBodyMassIndexHandler } from '@/forms/measured/body-mass'
import type {
  DateField,
  Field,
  FieldHandler,
  FormDefinition,
  MultipleChoiceField,
  NumberField,
  SingleChoiceField,
  TextField,
} from '@/forms/types'
import { withUndo } from '@/forms/way-back'
import { createEmptyTexts } from '@/records/blank'
import { blankCopdVisit } from '@/records/copd'
import {
  adherenceField,
  createCaseFields,
  dietaryCard,
  nextVisitFields,
  riskField,
  visitFields,
} from '@/visits/form/common-fields'
import { createFindingDateHandler } from '@/visits/form/dates'
import { residentFields } from '@/visits/form/resident-fields'
import { updateBronchodilationResult } from './lung-function'
import {
  applicableList,
  complicationsList,
  drugChangeReasonList,
  hospitalizedList,
  MEASURED,
  NO_SIDE_EFFECT,
  NOT_MEASURED,
  positiveNegativeList,
  referralWayList,
  respiratoryDrugSideEffectsList,
  signList,
  smokingStatusList,
  YES,
  yesNoList,
} from './options'

const CAT_ANSWERS = ['cat1', 'cat2', 'cat3', 'cat4', 'cat5', 'cat6', 'cat7', 'cat8'] as const

export const blankVisit = {
  ...blankCopdVisit,
  ...createEmptyTexts('cat', ...CAT_ANSWERS, 'mmrc'),
  ...createEmptyTexts('bloodPressure', 'bloodPressureTwo', 'heartRate', 'heartRateText', 'sp', 'spText'),
  ...createEmptyTexts('temperature', 'temperatureText', 'respiratoryFrequency'),
  ...createEmptyTexts('kczg', 'wzsz', 'other', 'adSymptoms', 'adSymptomsOther'),
  ...createEmptyTexts('whetherSmoke', 'smokeCount', 'dqdydLow', 'dqdydMid', 'dqdydHigh'),
  ...createEmptyTexts('lgymjz', 'lgymjzDate', 'fyymjz', 'fyymjzDate', 'eosinophils', 'eosinophilsL'),
  ...createEmptyTexts(
    'fev1',
    'fvc1',
    'fev1Fvc',
    'fev1Yjz',
    'pefYjz',
    'szhFev1',
    'szhFev1Fvc',
    'szhFev1Yjz',
    'zqgjg',
  ),
  ...createEmptyTexts('drctDate', 'drctJg', 'fasBdGluMg', 'posBdGluMg'),
  ...createEmptyTexts('medicCompli', 'medicineNot', 'medicineOtherNot', 'treatmentOther'),
  ...createEmptyTexts('hxyyblfy', 'hxyyblfy_other', 'ywbgyy', 'ywbgyy_other', 'removeMedicineRecordIds'),
  ...createEmptyTexts('jtyltime', 'yll', 'jtfzy', 'jt_other_fzy', 'wcyltime', 'wcfzy', 'wc_other_fzy'),
  ...createEmptyTexts(
    'hxweektime',
    'hxmin_time',
    'reasonWay',
    'referralReason',
    'referralOffice',
    'acute',
    'photo',
  ),
  dietaryList: [],
  // What the server is told that this form asks for.
  lungFunctionRequired: true,
  oxygenSaturationRequired: false,
}

export type VisitKey = keyof typeof blankVisit

/** What has happened since the last visit is told once. */
const NEWS = { nature: 'event', anew: true } as const

const renewIndex = createBodyMassIndexHandler({
  currentWeight: 'currentBodMasIndx',
  targtWeight: 'targtBodMasIndx',
})

const choice = (
  label: string,
  key: VisitKey,
  options: readonly OptionItem[],
  others: Partial<SingleChoiceField<VisitKey>> = {},
): SingleChoiceField<VisitKey> => ({ kind: 'choice', label, key, options: () => options, ...others })

const number = (
  label: string,
  key: VisitKey,
  unit?: string,
  others: Partial<NumberField<VisitKey>> = {},
): NumberField<VisitKey> => ({ kind: 'number', label, key, unit, ...others })

/** A choice, and what it needs besides when this code is chosen. */
const andThen = (
  field: SingleChoiceField<VisitKey>,
  code: string,
  more: TextField<VisitKey> | NumberField<VisitKey> | DateField<VisitKey>,
): Field<VisitKey>[] => [field, { ...more, show: { key: field.key, is: code } }]

/** Whether something was measured, and its value. Typing a value answers the first question, too. */
const measured = (
  label: string,
  [key, value]: readonly [VisitKey, VisitKey],
  unit: string,
): Field<VisitKey>[] => [
  choice(`${label}(${unit})`, key, applicableList),
  number(`${label}测量值`, value, unit, {
    show: { not: { key, is: NOT_MEASURED } },
    on: {
      input: withUndo([key], [value], (form, text) => form.fill({ [key]: isBlank(text) ? '' : MEASURED })),
    },
  }),
]

const several = (
  label: string,
  [key, other]: readonly [VisitKey, VisitKey],
  options: readonly OptionItem[],
  otherCode: string,
  about: Pick<MultipleChoiceField, 'nature' | 'anew'> = { nature: 'lasting' },
  alone: Pick<MultipleChoiceField, 'exclusive' | 'on'> = {},
): Field<VisitKey>[] => [
  { kind: 'choices', label, key, ...about, options: () => options, wide: true, ...alone },
  { kind: 'text', label: `其他${label}`, key: other, ...about, show: { key, has: otherCode } },
]

/** Who has denied them by mistake takes that back with a second tap, and they are there again. */
const denySideEffects: FieldHandler = (form, chosen, before) => {
  const denied = form.undoEntries.get(denySideEffects)
  form.undoEntries.delete(denySideEffects)
  if (chosen === NO_SIDE_EFFECT && before)
    form.undoEntries.set(denySideEffects, { from: [], record: before, origins: {}, written: {} })
  else if (denied && !chosen) form.fill(denied.record)
}

const vaccination = (label: string, [key, date]: readonly [VisitKey, VisitKey]) =>
  andThen(choice(label, key, yesNoList), YES, {
    kind: 'date',
    label: `${label}接种日期`,
    key: date,
    datedKey: key,
  })

const sideEffects = (label: string, [key, description]: readonly [VisitKey, VisitKey]) =>
  andThen(choice(label, key, yesNoList, { nature: 'passing' }), YES, {
    kind: 'text',
    label: `${label}描述`,
    key: description,
    nature: 'passing',
    placeholder: '请描述副作用',
  })

export const copdForm: FormDefinition<VisitKey> = {
  hiddenFields: 'copdVisit',
  cards: [
    {
      title: '基本信息',
      fields: [
        ...residentFields,
        ...visitFields,
        ...createCaseFields({
          change: 'copdchange',
          type: 'copdType',
          symptoms: 'copdSymptoms',
          otherSymptoms: 'copdSymptomsOther',
        }),
      ],
    },
    {
      title: 'CAT评估测试',
      fields: [
        {
          kind: 'slot',
          label: 'CAT评估测试',
          name: 'cat',
          key: 'cat',
          parts: CAT_ANSWERS,
          nature: 'measured',
          namesItself: true,
          wide: true,
        },
      ],
    },
    {
      title: 'mMRC呼吸困难评估',
      fields: [
        {
          kind: 'slot',
          label: 'mMRC呼吸困难评估',
          name: 'mmrc',
          key: 'mmrc',
          nature: 'measured',
          namesItself: true,
          wide: true,
        },
      ],
    },
    {
      title: '体征',
      nature: 'measured',
      fields: [
        choice('口唇紫绀', 'kczg', signList),
        choice('外周水肿', 'wzsz', signList),
        pressureField(['bloodPressure', 'bloodPressureTwo'], { marked: true }),
        number('体重(kg)', 'currentWeight', undefined, { marked: true, on: { blur: renewIndex } }),
        number('身高(cm)', 'height', undefined, {
          nature: 'lasting',
          marked: true,
          on: { blur: renewIndex },
        }),
        number('体质指数(kg/m²)', 'currentBodMasIndx', undefined, { marked: true }),
        ...measured('心率', ['heartRate', 'heartRateText'], '次/分'),
        ...measured('SpO₂', ['sp', 'spText'], '%'),
        { kind: 'slot', label: '血氧仪', name: 'oximeter', namesItself: true, wide: true },
        ...measured('体温', ['temperature', 'temperatureText'], '℃'),
        number('呼吸频率(次/分)', 'respiratoryFrequency'),
        { kind: 'text', label: '其他', key: 'other' },
        ...several('合并症', ['adSymptoms', 'adSymptomsOther'], complicationsList, '10'),
      ],
    },
    {
      title: '生活方式指导',
      nature: 'usual',
      fields: [
        ...andThen(
          choice('平均每日吸烟量', 'whetherSmoke', smokingStatusList),
          '3',
          number('每日支数', 'smokeCount', '支/天'),
        ),
        { kind: 'heading', label: '平均每周运动量' },
        number('低强度', 'dqdydLow', '分钟/周'),
        number('中强度', 'dqdydMid', '分钟/周'),
        number('高强度', 'dqdydHigh', '分钟/周'),
        { kind: 'choice', label: '心理调整', key: 'psychAdjst', options: 'xinliStatusList', marked: true },
        { kind: 'choice', label: '遵医行为', key: 'compliBeh', options: 'xinliStatusList', marked: true },
      ],
    },
    {
      title: '疫苗免疫史',
      fields: [
        ...vaccination('流感疫苗', ['lgymjz', 'lgymjzDate']),
        ...vaccination('肺炎球菌疫苗', ['fyymjz', 'fyymjzDate']),
      ],
    },
    {
      title: '辅助检查',
      nature: 'measured',
      fields: [
        { kind: 'heading', label: '血常规' },
        number('嗜酸性粒细胞 EOS', 'eosinophilsL', '×10⁹/L'),
        number('或嗜酸性粒细胞计数', 'eosinophils', '个/μl'),
        { kind: 'heading', label: '肺通气功能检查 (未做不填)' },
        { kind: 'slot', label: '肺功能仪', name: 'spirometer', namesItself: true, wide: true },
        number('FEV1(L)', 'fev1', undefined, { on: { input: updateBronchodilationResult } }),
        number('FVC(L)', 'fvc1'),
        number('FEV1/FVC(%)', 'fev1Fvc'),
        number('FEV1占预计值百分比(%)', 'fev1Yjz'),
        number('PEF(%)', 'pefYjz'),
        { kind: 'heading', label: '支气管舒张试验' },
        number('舒张后FEV1(L)', 'szhFev1', undefined, { on: { input: updateBronchodilationResult } }),
        number('舒张后FEV1/FVC(%)', 'szhFev1Fvc'),
        number('舒张后FEV1占预计值百分比(%)', 'szhFev1Yjz'),
        choice('支气管舒张试验结果', 'zqgjg', positiveNegativeList, { clearable: true }),
        { kind: 'heading', label: '胸部 DR/CT 检查' },
        { kind: 'date', label: '检查日期', key: 'drctDate', datedKey: 'drctJg', nature: 'lasting' },
        {
          kind: 'text',
          label: '结果',
          key: 'drctJg',
          lines: 3,
          placeholder: '请输入检查结果',
          on: { input: createFindingDateHandler('drctJg', 'drctDate') },
        },
      ],
    },
    {
      title: '用药情况',
      fields: [
        adherenceField,
        ...several(
          '呼吸疾病用药不良反应',
          ['hxyyblfy', 'hxyyblfy_other'],
          respiratoryDrugSideEffectsList,
          '9',
          { nature: 'passing' },
          { exclusive: { code: NO_SIDE_EFFECT, how: 'swap' }, on: { change: denySideEffects } },
        ),
        {
          kind: 'slot',
          label: '用药用量',
          name: 'medication',
          key: 'copdFollowUpCurdrugstatList',
          wide: true,
        },
        ...several('药物变更原因', ['ywbgyy', 'ywbgyy_other'], drugChangeReasonList, '5', NEWS),
      ],
    },
    dietaryCard,
    {
      title: '其他治疗',
      fields: [
        { kind: 'heading', label: '家庭氧疗' },
        number('每日氧疗时间', 'jtyltime', '小时'),
        number('氧流量', 'yll', 'L/分'),
        ...sideEffects('氧疗副作用', ['jtfzy', 'jt_other_fzy']),
        { kind: 'heading', label: '无创呼吸机使用' },
        number('每日使用时间', 'wcyltime', '小时'),
        ...sideEffects('呼吸机副作用', ['wcfzy', 'wc_other_fzy']),
        {
          kind: 'pair',
          label: '呼吸肌功能训练',
          keys: ['hxweektime', 'hxmin_time'],
          placeholders: ['次数', '时长'],
          units: ['次/周', '分钟/次'],
        },
      ],
    },
    {
      title: '此次随访分类',
      fields: [
        {
          kind: 'choice',
          label: '此次随访分类',
          key: 'followupClass',
          nature: 'measured',
          options: 'sfTTypeList',
          marked: true,
        },
        riskField,
      ],
    },
    {
      title: '转诊',
      nature: 'event',
      fields: [
        choice('转诊方式', 'reasonWay', referralWayList, { clearable: true }),
        { kind: 'text', label: '转诊具体原因', key: 'referralReason' },
        { kind: 'text', label: '转诊机构及科别', key: 'referralOffice' },
      ],
    },
    {
      // The visit has them, though the paper form doesn't ask for them: a glucose meter fills in its values.
      title: '检查',
      show: { any: [] },
      nature: 'measured',
      fields: [
        { kind: 'date', label: '检查日期', key: 'checkDate', nature: 'own' },
        number('空腹血糖值', 'fasBdGluMg', 'mmol/L', { anew: true }),
        number('餐后血糖值', 'posBdGluMg', 'mmol/L', { anew: true }),
      ],
    },
    {
      title: '因急性加重住院',
      fields: [choice('因急性加重住院', 'acute', hospitalizedList, NEWS)],
    },
    {
      title: '随访医生及下次随访日期',
      fields: [
        ...nextVisitFields,
        {
          kind: 'signature',
          label: '签名',
          key: 'residentSignaImg',
          show: { setting: 'followResidentSignaImg' },
        },
      ],
    },
  ],
}
