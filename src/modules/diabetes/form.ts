/** The form of diabetes visits, in the order of the paper form. */

import { createBloodPressureField } from '@/forms/measurements/blood-pressure'
import { createBodyMassIndexHandler } from '@/forms/measurements/body-mass'
import type { FieldHandler, Form, FormCondition, FormDefinition, PairField } from '@/forms/types'
import { combineHandlers, withUndo } from '@/forms/undo'
import { blankDiabetesVisit } from '@/records/diabetes'
import { classifyByGlucose, updateVisitClass } from '@/visits/form/classes'
import {
  createBodyMeasurementFields,
  createCaseAndSymptomFields,
  createHabitFields,
  createVisitClassFields,
  dateAndOutcomeFields,
  dietaryCard,
  nextVisitFields,
  referralCard,
  treatmentFields,
} from '@/visits/form/common-fields'
import { createMeasurementDateHandler } from '@/visits/form/dates'
import { residentFields } from '@/visits/form/resident-fields'

/**
 * Lists every key of a visit with its blank value, on top of the keys from the shared record.
 * `VisitKey` is derived from it, so a key must be added here before a field of the form can use
 * it. The two glucose requirements are booleans and start with the fasting value required and the
 * other optional.
 */
export const blankVisit = {
  ...blankDiabetesVisit,
  bloodPressureTwo: '',
  treatmentOther: '',
  // Type and dosage of up to three insulins.
  ydstype: '',
  ydsfre: '',
  ydstype2: '',
  ydsfre2: '',
  ydstype3: '',
  ydsfre3: '',
  fasBdGluMgRequired: true,
  posBdGluMgRequired: false,
  photo: '',
  removeMedicineRecordIds: '',
  dietaryList: [],
}

/**
 * Ties the form to the blank visit: a misspelled or unknown field key fails the type check.
 */
type VisitKey = keyof typeof blankVisit

/** Sets the visit class in the form, according to the fasting glucose. */
export const getFollowupClass = (form: Form): void =>
  updateVisitClass(form, ['fasBdGluMg'], classifyByGlucose)

/**
 * Pairs each weight with the body mass index that follows from it. The pairs match those passed to
 * `createBodyMeasurementFields` below, where the handler is used, so a renamed key has to change
 * in both places.
 */
const setBodyMassIndex = createBodyMassIndexHandler({
  currentWeight: 'currentBodMasIndx',
  targtWeight: 'targtBodMasIndx',
})

/**
 * Choices work with text values, while the record stores booleans. The handler converts 'true' to
 * true and anything else to false, and the conditions of the fields compare with the text again.
 */
const GLUCOSE_REQUIRED_CODE = 'true'
/**
 * The other choices name a list of the dictionary. These two options exist only here, so the
 * fields get a function that builds them, and both requirement fields share it.
 */
const getRequirementOptions = () => [
  { text: '必填', value: GLUCOSE_REQUIRED_CODE },
  { text: '选填', value: 'false' },
]

/** Keeps at least one of the two glucose values required. The record stores the choice as a boolean. */
const createGlucoseRequirementHandler = (key: VisitKey, otherKey: VisitKey): FieldHandler =>
  combineHandlers([
    (form, value) => form.fill({ [key]: value === GLUCOSE_REQUIRED_CODE }),
    withUndo([otherKey], [key], (form, value) => {
      // Runs after the first handler has stored the choice itself. If the fasting value becomes
      // optional, the record goes to false for it and true for the other value. If it becomes
      // required, the other value isn't touched, so both can be required at once but not both
      // optional. `withUndo` is told that `otherKey` is what changes here and `key` is what caused
      // it.
      if (value !== GLUCOSE_REQUIRED_CODE) form.fill({ [otherKey]: true })
    }),
  ])

/**
 * Shows the field for the description. `getDiabetesVisitRules` compares with the same code to
 * require the description, so the two must stay equal, or a hidden field could be asked for.
 */
const HAD_ADVERSE_REACTION_CODE = '2'

/** Met if a setting lets the doctor choose which glucose value is required. */
const requirementChoiceCondition: FormCondition<never> = { setting: 'velmoraFollowup' }

/**
 * Builds the fields 胰岛素1 to 胰岛素3 from their keys; the label number is the index plus one. `as
 * const` keeps the literal key names that `PairField<VisitKey>` needs. A further insulin needs a
 * pair here and its two keys in `blankVisit`.
 */
const insulinFields = (
  [
    ['ydstype', 'ydsfre'],
    ['ydstype2', 'ydsfre2'],
    ['ydstype3', 'ydsfre3'],
  ] as const
).map(
  (keys, index): PairField<VisitKey> => ({
    kind: 'pair',
    label: `胰岛素${index + 1}`,
    keys,
    placeholders: ['种类', '用法和用量'],
    words: true,
  }),
)

/**
 * The order of cards and fields is the order on the page. A card's `nature` applies to its fields
 * unless a field gives its own, as the staple food pair does with one nature per half. `anew`
 * keeps the glucose values from being copied to the next visit, while `glyHemo` is copied together
 * with `checkDate`, which `datedKey` ties to it. Typing a fasting glucose updates the visit class,
 * and typing a new `glyHemo` updates its date. Without the setting for the requirement choice, the
 * defaults of `blankVisit` decide which glucose value is required.
 */
export const diabetesForm: FormDefinition<VisitKey> = {
  hiddenFields: 'diabetesVisit',
  cards: [
    {
      title: '基本信息',
      fields: [
        ...residentFields,
        ...dateAndOutcomeFields,
        ...createCaseAndSymptomFields({
          change: 'diabeteschange',
          type: 'diabatesType',
          symptoms: 'diabatesSymptoms',
          otherSymptoms: 'diabatesSymptomsOther',
        }),
      ],
    },
    {
      title: '体征',
      nature: 'measured',
      fields: [
        createBloodPressureField(['bloodPressure', 'bloodPressureTwo'], { marked: true }),
        ...createBodyMeasurementFields(
          ['currentWeight', 'targtWeight'],
          ['currentBodMasIndx', 'targtBodMasIndx'],
          setBodyMassIndex,
        ),
        {
          kind: 'choice',
          label: '足背动脉搏动',
          key: 'dorPedisArteryPuls',
          options: 'sfZbList',
          marked: true,
          wide: true,
        },
        { kind: 'text', label: '其他', key: 'other' },
      ],
    },
    {
      title: '生活方式指导',
      nature: 'usual',
      fields: [
        ...createHabitFields({
          smoking: ['dailySmokingNum', 'targtDailySmok'],
          drinking: ['currentDailyClclCon', 'targtDailyAlclCon'],
          exercise: ['exerTimes', 'currentExeMin'],
          exerciseTarget: ['targtMovTimes', 'targtMovMin'],
        }),
        {
          kind: 'pair',
          label: '主食(克/天)',
          keys: ['currentStapleFood', 'targtStapleFood'],
          placeholders: ['实际量', '目标量'],
          // Imported separately, because the target depends on the weight, not on what the resident eats.
          natures: ['usual', 'lasting'],
          marked: true,
        },
        { kind: 'choice', label: '心理调整', key: 'psychAdjst', options: 'xinliStatusList', marked: true },
        { kind: 'choice', label: '遵医行为', key: 'compliBeh', options: 'xinliStatusList', marked: true },
      ],
    },
    {
      title: '辅助检查※',
      fields: [
        {
          kind: 'number',
          label: '空腹血糖值',
          key: 'fasBdGluMg',
          unit: 'mmol/L',
          nature: 'measured',
          anew: true,
          marked: { not: { key: 'fasBdGluMgRequired', is: 'false' } },
          on: { input: withUndo(['followupClass'], ['fasBdGluMg'], getFollowupClass) },
        },
        {
          kind: 'choice',
          label: '空腹血糖值要求',
          key: 'fasBdGluMgRequired',
          options: getRequirementOptions,
          show: requirementChoiceCondition,
          on: { change: createGlucoseRequirementHandler('fasBdGluMgRequired', 'posBdGluMgRequired') },
        },
        {
          kind: 'number',
          label: '餐后血糖值',
          key: 'posBdGluMg',
          unit: 'mmol/L',
          nature: 'measured',
          anew: true,
          marked: { key: 'posBdGluMgRequired', is: GLUCOSE_REQUIRED_CODE },
        },
        {
          kind: 'choice',
          label: '餐后血糖值要求',
          key: 'posBdGluMgRequired',
          options: getRequirementOptions,
          show: requirementChoiceCondition,
          on: { change: createGlucoseRequirementHandler('posBdGluMgRequired', 'fasBdGluMgRequired') },
        },
        { kind: 'text', label: '修改原因', key: 'updateReason' },
        {
          kind: 'number',
          label: '糖化血红蛋白',
          key: 'glyHemo',
          unit: '%',
          nature: 'measured',
          hideable: true,
          on: { input: createMeasurementDateHandler('checkDate') },
        },
        { kind: 'date', label: '检查日期', key: 'checkDate', datedKey: 'glyHemo', hideable: true },
        {
          kind: 'text',
          label: '其他检查',
          key: 'otherCheck',
          nature: 'measured',
          placeholder: '请输入辅助检查的其他检查内容',
        },
      ],
    },
    {
      title: '用药情况',
      fields: [
        ...treatmentFields,
        {
          kind: 'choice',
          label: '药物不良反应',
          key: 'adverseReactions',
          nature: 'passing',
          options: 'sfBBadList',
          marked: true,
        },
        {
          kind: 'text',
          label: '描述:',
          key: 'advDrugReacDescr',
          nature: 'passing',
          placeholder: '请输入药物不良反应描述',
          show: { key: 'adverseReactions', is: HAD_ADVERSE_REACTION_CODE },
          marked: true,
        },
        { kind: 'choice', label: '低血糖反应', key: 'hypReac', nature: 'passing', options: 'sfWhippleList' },
        ...insulinFields,
        {
          kind: 'slot',
          label: '用药用量',
          name: 'medication',
          key: 'diabatesFollowUpCurdrugstatList',
          wide: true,
        },
      ],
    },
    dietaryCard,
    { title: '此次随访分类', fields: createVisitClassFields(classifyByGlucose) },
    referralCard,
    {
      title: '下次随访日期',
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
