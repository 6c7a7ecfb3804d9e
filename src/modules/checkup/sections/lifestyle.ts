import type { OptionListName } from '@/dictionary'
import { clearFieldsWhile } from '@/forms/way-back'
import { type CheckupCard, type CheckupField, createTabCards } from '../cards'

const NEVER = '1'
const NO_EXERCISE = '4'
const STILL_DRINKS = '1'
const OTHER_DRINK = '9'

const exercise = 'lifeData.lifePhysicalExercise'
const smoke = 'lifeData.lifeSmoke'
const drink = 'lifeData.lifeDrinkWine'
const hazards = 'lifeData.lifeOde'

const neverExercises = { key: `${exercise}.phyExerFrq`, is: NO_EXERCISE } as const
const neverSmokes = { key: `${smoke}.smokingInfoStatus`, is: NEVER } as const
const neverDrinks = { key: `${drink}.drkInfoFrq`, is: NEVER } as const
const stillDrinks = { key: `${drink}.drkInfoIsAbs`, is: STILL_DRINKS } as const
const exercises = { not: neverExercises } as const
const smokes = { not: neverSmokes } as const
const drinks = { not: neverDrinks } as const

type Hazard = 'dust' | 'radiate' | 'physicalFactor' | 'chemicalSubstances' | 'others'

/** What somebody is exposed to at work, and what protects them from it. */
const hazard = (label: string, key: Hazard, measures: OptionListName): CheckupField[] => [
  { kind: 'text', label, key: `${hazards}.${key}` },
  {
    kind: 'choice',
    label: `${label} 防护措施`,
    key: `${hazards}.${key}Measures`,
    options: measures,
    clearable: true,
    remark: {
      key: `${hazards}.${key}MeasuresExplain`,
      room: { key: `${hazards}.${key}Measures`, chosen: '有', of: measures },
    },
  },
]

export const lifestyle: readonly CheckupCard[] = createTabCards('/lifestyle', [
  {
    title: '体育锻炼',
    nature: 'usual',
    right: '/physical',
    fields: [
      {
        kind: 'choice',
        label: '锻炼频率',
        key: `${exercise}.phyExerFrq`,
        options: 'exerciseRate',
        wide: true,
        on: {
          change: clearFieldsWhile(
            neverExercises,
            `${exercise}.phyExerTime`,
            `${exercise}.phyExerStickTime`,
            `${exercise}.phyExerOtherForm`,
          ),
        },
      },
      {
        kind: 'number',
        label: '每次锻炼时间',
        key: `${exercise}.phyExerTime`,
        unit: '分钟',
        short: true,
        show: exercises,
      },
      {
        kind: 'number',
        label: '坚持锻炼时间',
        key: `${exercise}.phyExerStickTime`,
        unit: '年',
        short: true,
        show: exercises,
      },
      { kind: 'text', label: '锻炼方式', key: `${exercise}.phyExerOtherForm`, show: exercises },
    ],
  },
  {
    title: '饮食习惯',
    nature: 'usual',
    right: '/dietaryhabit',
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
    right: '/smoking',
    fields: [
      {
        kind: 'choice',
        label: '吸烟状况',
        key: `${smoke}.smokingInfoStatus`,
        options: 'smokeStatus',
        wide: true,
        on: {
          change: clearFieldsWhile(
            neverSmokes,
            `${smoke}.smokingInfoDaily`,
            `${smoke}.smokingInfoStart`,
            `${smoke}.smokingInfoCess`,
          ),
        },
      },
      {
        kind: 'number',
        label: '日吸烟量平均',
        key: `${smoke}.smokingInfoDaily`,
        unit: '支',
        short: true,
        show: smokes,
      },
      {
        kind: 'number',
        label: '开始吸烟年龄',
        key: `${smoke}.smokingInfoStart`,
        nature: 'lasting',
        unit: '岁',
        short: true,
        show: smokes,
      },
      {
        kind: 'number',
        label: '戒烟年龄',
        key: `${smoke}.smokingInfoCess`,
        nature: 'lasting',
        unit: '岁',
        short: true,
        show: smokes,
      },
    ],
  },
  {
    title: '饮酒情况',
    nature: 'usual',
    right: '/drinking',
    fields: [
      {
        kind: 'choice',
        label: '饮酒频率',
        key: `${drink}.drkInfoFrq`,
        options: 'drinkStatus',
        wide: true,
        on: {
          change: clearFieldsWhile(
            neverDrinks,
            `${drink}.drkInfoStartDrk`,
            `${drink}.drkInfoVol`,
            `${drink}.drkInfoIsAbsYear`,
            `${drink}.drkInfoIsAbs`,
            `${drink}.drkInfoAbsAge`,
            `${drink}.drkInfoTypeDesc`,
            `${drink}.drkInfoType`,
          ),
        },
      },
      {
        kind: 'number',
        label: '开始饮酒年龄',
        key: `${drink}.drkInfoStartDrk`,
        nature: 'lasting',
        unit: '岁',
        short: true,
        show: drinks,
      },
      {
        kind: 'number',
        label: '日均饮酒量',
        key: `${drink}.drkInfoVol`,
        unit: '两',
        short: true,
        show: drinks,
      },
      {
        kind: 'choice',
        label: '近一年内是否曾醉酒',
        key: `${drink}.drkInfoIsAbsYear`,
        options: 'drkInfoIsAbsYear',
        clearable: true,
        show: drinks,
      },
      {
        kind: 'choice',
        label: '是否戒酒',
        key: `${drink}.drkInfoIsAbs`,
        options: 'isNotDrink',
        clearable: true,
        show: drinks,
        on: { change: clearFieldsWhile(stillDrinks, `${drink}.drkInfoAbsAge`) },
      },
      {
        kind: 'number',
        label: '戒酒年龄',
        key: `${drink}.drkInfoAbsAge`,
        nature: 'lasting',
        unit: '岁',
        show: { all: [drinks, { not: stillDrinks }] },
      },
      {
        kind: 'choices',
        label: '饮酒种类',
        key: `${drink}.drkInfoType`,
        options: 'wineTypeList',
        asList: true,
        wide: true,
        remark: {
          key: `${drink}.drkInfoTypeDesc`,
          enable: { all: [drinks, { key: `${drink}.drkInfoType`, has: OTHER_DRINK }] },
        },
      },
    ],
  },
  {
    title: '职业病危害因素接触史',
    right: '/contacthistory',
    fields: [
      {
        kind: 'choice',
        label: '接触史',
        key: `${hazards}.factorsExposureHistoryAnyHarm`,
        options: 'isHarmStatus',
        wide: true,
      },
      { kind: 'text', label: '工种', key: `${hazards}.typeOfWork`, short: true },
      { kind: 'number', label: '从业时间', key: `${hazards}.workingSeniority`, unit: '年', short: true },
      { kind: 'heading', label: '毒物种类' },
      ...hazard('粉尘', 'dust', 'isHarmStatus1'),
      ...hazard('放射物质', 'radiate', 'isHarmStatus2'),
      ...hazard('物理因素', 'physicalFactor', 'isHarmStatus3'),
      ...hazard('化学物质', 'chemicalSubstances', 'isHarmStatus4'),
      ...hazard('其他', 'others', 'isHarmStatus5'),
    ],
  },
])
