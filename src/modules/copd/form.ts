/** The form of routine COPD visits, in the order of the paper form. */
import { isBlank } from '@/common/values'
import type { OptionItem } from '@/dictionary'
import { createBloodPressureField } from '@/forms/measurements/blood-pressure'
import { createBodyMassIndexHandler } from '@/forms/measurements/body-mass'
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
import { withUndo } from '@/forms/undo'
import { createEmptyTexts } from '@/records/blank'
import { blankCopdVisit } from '@/records/copd'
import {
  createCaseAndSymptomFields,
  dateAndOutcomeFields,
  dietaryCard,
  medicationAdherenceField,
  nextVisitFields,
  riskLevelField,
} from '@/visits/form/common-fields'
import { createFindingDateHandler } from '@/visits/form/dates'
import { residentFields } from '@/visits/form/resident-fields'
import { updateBronchodilationResult } from './lung-function'
import {
  applicableList,
  complicationsList,
  drugChangeReasonList,
  hospitalizedList,
  MEASURED_CODE,
  NO_SIDE_EFFECT_CODE,
  NOT_MEASURED_CODE,
  positiveNegativeList,
  referralWayList,
  respiratoryDrugSideEffectsList,
  signStatusList,
  smokingStatusList,
  YES_CODE,
  yesNoList,
} from './options'

/**
 * The blank record and the CAT slot in the form both read this list, so a key added here reaches
 * both. With `as const` the names stay literal types instead of widening to string, which VisitKey
 * relies on to check field keys.
 */
const CAT_ANSWER_KEYS = ['cat1', 'cat2', 'cat3', 'cat4', 'cat5', 'cat6', 'cat7', 'cat8'] as const

/**
 * Holds the starting value of the keys that the form works with, and is also the source of the
 * VisitKey type. The order of the spreads matters: blankCopdVisit comes first, so a key that is
 * repeated further down takes its value from here. Keys such as currentWeight and
 * copdFollowUpCurdrugstatList aren't listed here and come from blankCopdVisit. dietaryList is
 * written out because it starts as a list, not as a text.
 */
export const blankVisit = {
  ...blankCopdVisit,
  ...createEmptyTexts('cat', ...CAT_ANSWER_KEYS, 'mmrc'),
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
  // The server receives these flags. The application doesn't use them.
  lungFunctionRequired: true,
  oxygenSaturationRequired: false,
}

/**
 * Because the type is derived from the blank record, a new field needs its key there first.
 * Otherwise the field helpers below and copdForm don't compile. The check exists only at compile
 * time, so it says nothing about the keys in a record that is loaded at run time.
 */
export type VisitKey = keyof typeof blankVisit

/** Events since the last visit aren't copied into the next one. */
const EVENT_FIELD_OPTIONS = { nature: 'event', anew: true } as const

/**
 * Each entry pairs a weight with the index that is calculated from it. The height field shares
 * this handler with the weight field, because a new height changes the index just as a new weight
 * does: 65 kg at 170 cm is about 22.5 kg/m², at 160 cm about 25.4. Both fields run it on blur, so
 * that a half-typed number such as the 6 of 65 isn't used.
 */
const setBodyMassIndex = createBodyMassIndexHandler({
  currentWeight: 'currentBodMasIndx',
  targtWeight: 'targtBodMasIndx',
})

/**
 * Meant for option lists that the application holds itself, which is why the list is wrapped in a
 * function. Fields whose options are given by a name, such as 'sfTTypeList', are written out in
 * copdForm instead. The field options are spread last, so they win over the values that are set
 * before them.
 */
const createChoiceField = (
  label: string,
  key: VisitKey,
  options: readonly OptionItem[],
  fieldOptions: Partial<SingleChoiceField<VisitKey>> = {},
): SingleChoiceField<VisitKey> => ({ kind: 'choice', label, key, options: () => options, ...fieldOptions })

/**
 * The unit is left out where the label already contains it, as in '体重(kg)'. Callers that still
 * need field options then pass undefined in its place. As with choices, the field options are
 * spread last and can replace anything set before them, including the unit.
 */
const createNumberField = (
  label: string,
  key: VisitKey,
  unit?: string,
  fieldOptions: Partial<NumberField<VisitKey>> = {},
): NumberField<VisitKey> => ({ kind: 'number', label, key, unit, ...fieldOptions })

/** Creates a choice, and a field that is only shown while the option with this code is selected. */
const createChoiceWithDetail = (
  field: SingleChoiceField<VisitKey>,
  code: string,
  detailField: TextField<VisitKey> | NumberField<VisitKey> | DateField<VisitKey>,
): Field<VisitKey>[] => [field, { ...detailField, show: { key: field.key, is: code } }]

/** Creates the choice whether a value was measured, and the field for the value. Entering a value selects "适用". */
const createMeasurementFields = (
  label: string,
  [key, valueKey]: readonly [VisitKey, VisitKey],
  unit: string,
): Field<VisitKey>[] => [
  createChoiceField(`${label}(${unit})`, key, applicableList),
  createNumberField(`${label}测量值`, valueKey, unit, {
    show: { not: { key, is: NOT_MEASURED_CODE } },
    on: {
      input: withUndo([key], [valueKey], (form, text) =>
        form.fill({ [key]: isBlank(text) ? '' : MEASURED_CODE }),
      ),
    },
  }),
]

/** Creates a multiple choice, and a text field that is only shown while "其他" is selected. */
const createMultipleChoiceFields = (
  label: string,
  [key, otherKey]: readonly [VisitKey, VisitKey],
  options: readonly OptionItem[],
  otherCode: string,
  natureOptions: Pick<MultipleChoiceField, 'nature' | 'anew'> = { nature: 'lasting' },
  choiceOptions: Pick<MultipleChoiceField, 'exclusive' | 'on'> = {},
): Field<VisitKey>[] => [
  { kind: 'choices', label, key, ...natureOptions, options: () => options, wide: true, ...choiceOptions },
  { kind: 'text', label: `其他${label}`, key: otherKey, ...natureOptions, show: { key, has: otherCode } },
]

/** Restores the side effects that "无" has replaced, if the doctor deselects it again. */
const onSideEffectsChange: FieldHandler = (form, selectedCodes, before) => {
  // The handler itself is the key of its undo entry, so the entry can't collide with one stored
  // under another key. It has to be read before the next line deletes it. Example: two side
  // effects are selected and the doctor picks "无", which replaces them, so the earlier values are
  // stored. If the next change deselects "无", nothing is selected any more, and the two side
  // effects are filled in again.
  const undoEntry = form.undoEntries.get(onSideEffectsChange)
  // Deleting the entry on every change limits the restoration to the very next one. If the doctor
  // picks "无", then a side effect, and then deselects that too, the field stays empty, because the
  // second step has already dropped the stored values.
  form.undoEntries.delete(onSideEffectsChange)
  // The comparison is with the whole value, so it holds only while "无" is the sole selection. The
  // entry needs the record alone, because the restoring branch below reads nothing else from it;
  // the other parts are left empty to complete its shape. Without earlier values there is nothing
  // to store.
  if (selectedCodes === NO_SIDE_EFFECT_CODE && before)
    form.undoEntries.set(onSideEffectsChange, { from: [], record: before, origins: {}, written: {} })
  else if (undoEntry && !selectedCodes) form.fill(undoEntry.record)
}

/**
 * Returns the choice first and its date second, and callers spread both into a card. The date
 * appears only while the choice holds YES_CODE. `datedKey` links the date to the choice, in the
 * same way as the date of the chest examination is linked to its result.
 */
const createVaccinationFields = (label: string, [key, dateKey]: readonly [VisitKey, VisitKey]) =>
  createChoiceWithDetail(createChoiceField(label, key, yesNoList), YES_CODE, {
    kind: 'date',
    label: `${label}接种日期`,
    key: dateKey,
    datedKey: key,
  })

/**
 * The nature is given twice because the choice and its description are separate fields, and
 * createChoiceWithDetail adds only the display condition to the second. Leaving it out of one
 * would let the two be treated differently. For oxygen therapy, YES_CODE in jtfzy makes
 * jt_other_fzy appear.
 */
const createSideEffectFields = (label: string, [key, descriptionKey]: readonly [VisitKey, VisitKey]) =>
  createChoiceWithDetail(createChoiceField(label, key, yesNoList, { nature: 'passing' }), YES_CODE, {
    kind: 'text',
    label: `${label}描述`,
    key: descriptionKey,
    nature: 'passing',
    placeholder: '请描述副作用',
  })

/**
 * A nature on a card is meant for its fields, and a field can state its own: height is 'lasting'
 * within the 'measured' card of physical signs. The literal codes '10', '9' and '5' must match
 * "其他" in their option lists, and '3' the smoking status that asks for a daily count; otherwise
 * the detail field appears for the wrong option. Required rules are defined in checks.ts, so
 * `marked` and those rules have to change together. Both FEV1 fields run the same handler, because
 * a change to either one affects the bronchodilation result.
 */
export const copdForm: FormDefinition<VisitKey> = {
  hiddenFields: 'copdVisit',
  cards: [
    {
      title: '基本信息',
      fields: [
        ...residentFields,
        ...dateAndOutcomeFields,
        ...createCaseAndSymptomFields({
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
          parts: CAT_ANSWER_KEYS,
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
        createChoiceField('口唇紫绀', 'kczg', signStatusList),
        createChoiceField('外周水肿', 'wzsz', signStatusList),
        createBloodPressureField(['bloodPressure', 'bloodPressureTwo'], { marked: true }),
        createNumberField('体重(kg)', 'currentWeight', undefined, {
          marked: true,
          on: { blur: setBodyMassIndex },
        }),
        createNumberField('身高(cm)', 'height', undefined, {
          nature: 'lasting',
          marked: true,
          on: { blur: setBodyMassIndex },
        }),
        createNumberField('体质指数(kg/m²)', 'currentBodMasIndx', undefined, { marked: true }),
        ...createMeasurementFields('心率', ['heartRate', 'heartRateText'], '次/分'),
        ...createMeasurementFields('SpO₂', ['sp', 'spText'], '%'),
        { kind: 'slot', label: '血氧仪', name: 'oximeter', namesItself: true, wide: true },
        ...createMeasurementFields('体温', ['temperature', 'temperatureText'], '℃'),
        createNumberField('呼吸频率(次/分)', 'respiratoryFrequency'),
        { kind: 'text', label: '其他', key: 'other' },
        ...createMultipleChoiceFields('合并症', ['adSymptoms', 'adSymptomsOther'], complicationsList, '10'),
      ],
    },
    {
      title: '生活方式指导',
      nature: 'usual',
      fields: [
        ...createChoiceWithDetail(
          createChoiceField('平均每日吸烟量', 'whetherSmoke', smokingStatusList),
          '3',
          createNumberField('每日支数', 'smokeCount', '支/天'),
        ),
        { kind: 'heading', label: '平均每周运动量' },
        createNumberField('低强度', 'dqdydLow', '分钟/周'),
        createNumberField('中强度', 'dqdydMid', '分钟/周'),
        createNumberField('高强度', 'dqdydHigh', '分钟/周'),
        { kind: 'choice', label: '心理调整', key: 'psychAdjst', options: 'xinliStatusList', marked: true },
        { kind: 'choice', label: '遵医行为', key: 'compliBeh', options: 'xinliStatusList', marked: true },
      ],
    },
    {
      title: '疫苗免疫史',
      fields: [
        ...createVaccinationFields('流感疫苗', ['lgymjz', 'lgymjzDate']),
        ...createVaccinationFields('肺炎球菌疫苗', ['fyymjz', 'fyymjzDate']),
      ],
    },
    {
      title: '辅助检查',
      nature: 'measured',
      fields: [
        { kind: 'heading', label: '血常规' },
        createNumberField('嗜酸性粒细胞 EOS', 'eosinophilsL', '×10⁹/L'),
        createNumberField('或嗜酸性粒细胞计数', 'eosinophils', '个/μl'),
        { kind: 'heading', label: '肺通气功能检查 (未做不填)' },
        { kind: 'slot', label: '肺功能仪', name: 'spirometer', namesItself: true, wide: true },
        createNumberField('FEV1(L)', 'fev1', undefined, { on: { input: updateBronchodilationResult } }),
        createNumberField('FVC(L)', 'fvc1'),
        createNumberField('FEV1/FVC(%)', 'fev1Fvc'),
        createNumberField('FEV1占预计值百分比(%)', 'fev1Yjz'),
        createNumberField('PEF(%)', 'pefYjz'),
        { kind: 'heading', label: '支气管舒张试验' },
        createNumberField('舒张后FEV1(L)', 'szhFev1', undefined, {
          on: { input: updateBronchodilationResult },
        }),
        createNumberField('舒张后FEV1/FVC(%)', 'szhFev1Fvc'),
        createNumberField('舒张后FEV1占预计值百分比(%)', 'szhFev1Yjz'),
        createChoiceField('支气管舒张试验结果', 'zqgjg', positiveNegativeList, { clearable: true }),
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
        medicationAdherenceField,
        ...createMultipleChoiceFields(
          '呼吸疾病用药不良反应',
          ['hxyyblfy', 'hxyyblfy_other'],
          respiratoryDrugSideEffectsList,
          '9',
          { nature: 'passing' },
          { exclusive: { code: NO_SIDE_EFFECT_CODE, how: 'swap' }, on: { change: onSideEffectsChange } },
        ),
        {
          kind: 'slot',
          label: '用药用量',
          name: 'medication',
          key: 'copdFollowUpCurdrugstatList',
          wide: true,
        },
        ...createMultipleChoiceFields(
          '药物变更原因',
          ['ywbgyy', 'ywbgyy_other'],
          drugChangeReasonList,
          '5',
          EVENT_FIELD_OPTIONS,
        ),
      ],
    },
    dietaryCard,
    {
      title: '其他治疗',
      fields: [
        { kind: 'heading', label: '家庭氧疗' },
        createNumberField('每日氧疗时间', 'jtyltime', '小时'),
        createNumberField('氧流量', 'yll', 'L/分'),
        ...createSideEffectFields('氧疗副作用', ['jtfzy', 'jt_other_fzy']),
        { kind: 'heading', label: '无创呼吸机使用' },
        createNumberField('每日使用时间', 'wcyltime', '小时'),
        ...createSideEffectFields('呼吸机副作用', ['wcfzy', 'wc_other_fzy']),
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
        riskLevelField,
      ],
    },
    {
      title: '转诊',
      nature: 'event',
      fields: [
        createChoiceField('转诊方式', 'reasonWay', referralWayList, { clearable: true }),
        { kind: 'text', label: '转诊具体原因', key: 'referralReason' },
        { kind: 'text', label: '转诊机构及科别', key: 'referralOffice' },
      ],
    },
    {
      // Hidden, because the paper form doesn't have these fields. A glucose meter fills in the fasting glucose.
      title: '检查',
      show: { any: [] },
      nature: 'measured',
      fields: [
        { kind: 'date', label: '检查日期', key: 'checkDate', nature: 'own' },
        createNumberField('空腹血糖值', 'fasBdGluMg', 'mmol/L', { anew: true }),
        createNumberField('餐后血糖值', 'posBdGluMg', 'mmol/L', { anew: true }),
      ],
    },
    {
      title: '因急性加重住院',
      fields: [createChoiceField('因急性加重住院', 'acute', hospitalizedList, EVENT_FIELD_OPTIONS)],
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
