/*
 * Defines the lifestyle tab: exercise, diet, smoking, drinking and hazards at work. The cards for
 * exercise, smoking and drinking each start with a question whose answer decides about the fields
 * after it. One condition serves both purposes: it clears those fields when the answer changes,
 * and its negation shows them. The hazard fields come from `createHazardFields`, which derives
 * their keys from the hazard's name.
 */
import type { OptionListName } from '@/dictionary'
import { clearFieldsWhile } from '@/forms/undo'
import { type CheckupCard, type CheckupField, createTabCards } from '../cards'

/**
 * Used for two questions, smoking status and drinking frequency. Both option lists must keep this
 * code for "never", or the wrong answer would clear the details.
 */
const NEVER_CODE = '1'
const NO_EXERCISE_CODE = '4'
/**
 * Belongs to the question whether the resident has given up drinking. It equals `NEVER_CODE` but
 * refers to another option list, so the two can't be merged.
 */
const STILL_DRINKS_CODE = '1'
/**
 * Drinks are a multiple choice, so this code is looked for with `has` among the selected ones
 * instead of being compared with `is`.
 */
const OTHER_DRINK_CODE = '9'

const exerciseKey = 'lifeData.lifePhysicalExercise'
const smokingKey = 'lifeData.lifeSmoke'
const drinkingKey = 'lifeData.lifeDrinkWine'
/**
 * Holds the kind of work, the years in it and the hazards. None of these fields depends on the
 * answer about exposure, so they stay visible whatever is chosen there.
 */
const hazardsKey = 'lifeData.lifeOde'

/** Conditions for showing or clearing fields. */
const noExerciseCondition = { key: `${exerciseKey}.phyExerFrq`, is: NO_EXERCISE_CODE } as const
/**
 * Met only by the code '1'. An unanswered question is '', which doesn't count as never, so the
 * details are neither hidden nor cleared before the doctor has answered.
 */
const neverSmokedCondition = { key: `${smokingKey}.smokingInfoStatus`, is: NEVER_CODE } as const
/**
 * Clears seven fields, among them the kinds of drink and their remark. The choice of drinks has no
 * `show` condition and stays visible, so clearing is what empties it for someone who never drank.
 */
const neverDrankCondition = { key: `${drinkingKey}.drkInfoFrq`, is: NEVER_CODE } as const
/**
 * Clears just the age of giving up. The other drinking details still apply to someone who drinks.
 */
const stillDrinksCondition = { key: `${drinkingKey}.drkInfoIsAbs`, is: STILL_DRINKS_CODE } as const
/**
 * The frequency '4' hides the minutes, the years and the form of exercise. Any other answer, and
 * also none, shows them.
 */
const exercisesCondition = { not: noExerciseCondition } as const
const everSmokedCondition = { not: neverSmokedCondition } as const
/**
 * Also takes part in combined conditions. The age of giving up needs this one and an answer other
 * than "still drinks", so it is shown while that question is unanswered. The remark on drinks
 * needs this one and the selected code '9'.
 */
const everDrankCondition = { not: neverDrankCondition } as const

/**
 * The names become parts of stored keys: 'dust' leads to `dust`, `dustMeasures` and
 * `dustMeasuresExplain` under `lifeData.lifeOde`. A new name therefore needs all three keys in the
 * check-up's record. The explanation gets room when the option "有" is chosen. It is named by its
 * text and its list, so the condition here doesn't contain that option's code.
 */
type HazardName = 'dust' | 'radiate' | 'physicalFactor' | 'chemicalSubstances' | 'others'

/** Creates the fields for a hazard at work and for the protection against it. */
const createHazardFields = (
  label: string,
  key: HazardName,
  protectionOptions: OptionListName,
): CheckupField[] => [
  { kind: 'text', label, key: `${hazardsKey}.${key}` },
  {
    kind: 'choice',
    label: `${label} 防护措施`,
    key: `${hazardsKey}.${key}Measures`,
    options: protectionOptions,
    clearable: true,
    remark: {
      key: `${hazardsKey}.${key}MeasuresExplain`,
      room: { key: `${hazardsKey}.${key}Measures`, chosen: '有', of: protectionOptions },
    },
  },
]

/**
 * Hiding a field doesn't empty it, so a field with a `show` condition also belongs in the matching
 * `clearFieldsWhile` list. For example, changing the smoking status to '1' hides the daily amount
 * and both ages, and the handler clears the same three keys. If a new detail had only the
 * condition, its old value would stay in the record and be saved unseen.
 */
export const lifestyleCards: readonly CheckupCard[] = createTabCards('/lifestyle', [
  {
    title: '体育锻炼',
    nature: 'usual',
    permission: '/physical',
    fields: [
      {
        kind: 'choice',
        label: '锻炼频率',
        key: `${exerciseKey}.phyExerFrq`,
        options: 'exerciseRate',
        wide: true,
        on: {
          change: clearFieldsWhile(
            noExerciseCondition,
            `${exerciseKey}.phyExerTime`,
            `${exerciseKey}.phyExerStickTime`,
            `${exerciseKey}.phyExerOtherForm`,
          ),
        },
      },
      {
        kind: 'number',
        label: '每次锻炼时间',
        key: `${exerciseKey}.phyExerTime`,
        unit: '分钟',
        short: true,
        show: exercisesCondition,
      },
      {
        kind: 'number',
        label: '坚持锻炼时间',
        key: `${exerciseKey}.phyExerStickTime`,
        unit: '年',
        short: true,
        show: exercisesCondition,
      },
      { kind: 'text', label: '锻炼方式', key: `${exerciseKey}.phyExerOtherForm`, show: exercisesCondition },
    ],
  },
  {
    title: '饮食习惯',
    nature: 'usual',
    permission: '/dietaryhabit',
    fields: [
      {
        kind: 'choices',
        label: '饮食习惯',
        key: 'lifeData.lifeEatHabits.eatingHabits',
        options: 'eatUsual',
        asList: true,
        wide: true,
      },
    ],
  },
  {
    title: '吸烟状况',
    nature: 'usual',
    permission: '/smoking',
    fields: [
      {
        kind: 'choice',
        label: '吸烟状况',
        key: `${smokingKey}.smokingInfoStatus`,
        options: 'smokeStatus',
        wide: true,
        on: {
          change: clearFieldsWhile(
            neverSmokedCondition,
            `${smokingKey}.smokingInfoDaily`,
            `${smokingKey}.smokingInfoStart`,
            `${smokingKey}.smokingInfoCess`,
          ),
        },
      },
      {
        kind: 'number',
        label: '日吸烟量平均',
        key: `${smokingKey}.smokingInfoDaily`,
        unit: '支',
        short: true,
        show: everSmokedCondition,
      },
      {
        kind: 'number',
        label: '开始吸烟年龄',
        key: `${smokingKey}.smokingInfoStart`,
        nature: 'lasting',
        unit: '岁',
        short: true,
        show: everSmokedCondition,
      },
      {
        kind: 'number',
        label: '戒烟年龄',
        key: `${smokingKey}.smokingInfoCess`,
        nature: 'lasting',
        unit: '岁',
        short: true,
        show: everSmokedCondition,
      },
    ],
  },
  {
    title: '饮酒情况',
    nature: 'usual',
    permission: '/drinking',
    fields: [
      {
        kind: 'choice',
        label: '饮酒频率',
        key: `${drinkingKey}.drkInfoFrq`,
        options: 'drinkStatus',
        wide: true,
        on: {
          change: clearFieldsWhile(
            neverDrankCondition,
            `${drinkingKey}.drkInfoStartDrk`,
            `${drinkingKey}.drkInfoVol`,
            `${drinkingKey}.drkInfoIsAbsYear`,
            `${drinkingKey}.drkInfoIsAbs`,
            `${drinkingKey}.drkInfoAbsAge`,
            `${drinkingKey}.drkInfoTypeDesc`,
            `${drinkingKey}.drkInfoType`,
          ),
        },
      },
      {
        kind: 'number',
        label: '开始饮酒年龄',
        key: `${drinkingKey}.drkInfoStartDrk`,
        nature: 'lasting',
        unit: '岁',
        short: true,
        show: everDrankCondition,
      },
      {
        kind: 'number',
        label: '日均饮酒量',
        key: `${drinkingKey}.drkInfoVol`,
        unit: '两',
        short: true,
        show: everDrankCondition,
      },
      {
        kind: 'choice',
        label: '近一年内是否曾醉酒',
        key: `${drinkingKey}.drkInfoIsAbsYear`,
        options: 'drkInfoIsAbsYear',
        clearable: true,
        show: everDrankCondition,
      },
      {
        kind: 'choice',
        label: '是否戒酒',
        key: `${drinkingKey}.drkInfoIsAbs`,
        options: 'isNotDrink',
        clearable: true,
        show: everDrankCondition,
        on: { change: clearFieldsWhile(stillDrinksCondition, `${drinkingKey}.drkInfoAbsAge`) },
      },
      {
        kind: 'number',
        label: '戒酒年龄',
        key: `${drinkingKey}.drkInfoAbsAge`,
        nature: 'lasting',
        unit: '岁',
        show: { all: [everDrankCondition, { not: stillDrinksCondition }] },
      },
      {
        kind: 'choices',
        label: '饮酒种类',
        key: `${drinkingKey}.drkInfoType`,
        options: 'wineTypeList',
        asList: true,
        wide: true,
        remark: {
          key: `${drinkingKey}.drkInfoTypeDesc`,
          enable: { all: [everDrankCondition, { key: `${drinkingKey}.drkInfoType`, has: OTHER_DRINK_CODE }] },
        },
      },
    ],
  },
  {
    title: '职业病危害因素接触史',
    permission: '/contacthistory',
    fields: [
      {
        kind: 'choice',
        label: '接触史',
        key: `${hazardsKey}.factorsExposureHistoryAnyHarm`,
        options: 'isHarmStatus',
        wide: true,
      },
      { kind: 'text', label: '工种', key: `${hazardsKey}.typeOfWork`, short: true },
      { kind: 'number', label: '从业时间', key: `${hazardsKey}.workingSeniority`, unit: '年', short: true },
      { kind: 'heading', label: '毒物种类' },
      ...createHazardFields('粉尘', 'dust', 'isHarmStatus1'),
      ...createHazardFields('放射物质', 'radiate', 'isHarmStatus2'),
      ...createHazardFields('物理因素', 'physicalFactor', 'isHarmStatus3'),
      ...createHazardFields('化学物质', 'chemicalSubstances', 'isHarmStatus4'),
      ...createHazardFields('其他', 'others', 'isHarmStatus5'),
    ],
  },
])
