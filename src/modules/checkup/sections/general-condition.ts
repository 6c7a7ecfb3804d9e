/*
 * Defines the general condition tab: vital signs, blood pressure, symptoms and the assessments of
 * elderly residents. Input of height or weight updates the body mass index, from which a waist is
 * estimated. The blood pressure of one arm can likewise be estimated from the other. Both
 * estimates reach the record only when the doctor uses the field's link, and they are written with
 * `fillDerivedValues`, together with the keys from which they were derived.
 */
import { fillDerivedValues } from '@/forms/carry-over'
import { createBloodPressureField } from '@/forms/measurements/blood-pressure'
import { createBodyMassIndexHandler } from '@/forms/measurements/body-mass'
import type { Form } from '@/forms/types'
import { type CheckupCard, createTabCards } from '../cards'

/**
 * Height, weight, body mass index and waist share this prefix, and the calculations below read and
 * fill them by these full keys.
 */
export const VITAL_SIGNS_KEY = 'comData.comCheck'
export const BLOOD_PRESSURE_KEY = 'comData.comBloodPressure'
const assessmentKey = 'comData.comAssessment'

/**
 * The order of the keys matters. `fillEstimatedPressure` pairs the two arms by position, so both
 * lists must name their readings in the same order.
 */
const arms = {
  right: {
    name: '右侧',
    keys: [`${BLOOD_PRESSURE_KEY}.bloodPressureRight1`, `${BLOOD_PRESSURE_KEY}.bloodPressureRight2`],
  },
  left: {
    name: '左侧',
    keys: [`${BLOOD_PRESSURE_KEY}.bloodPressureLeft1`, `${BLOOD_PRESSURE_KEY}.bloodPressureLeft2`],
  },
} as const

type Arm = keyof typeof arms

/**
 * Accepts any value, because the arm may not have been chosen yet. For '' or undefined, it returns
 * the keys of the left arm.
 */
export const getPressureKeys = (arm: unknown) => (arms[arm as Arm] ?? arms.left).keys

/**
 * The same handler is attached to height and weight, so the index follows whichever of them is
 * entered last.
 */
const updateBodyMassIndex = createBodyMassIndexHandler(
  { [`${VITAL_SIGNS_KEY}.weight`]: `${VITAL_SIGNS_KEY}.bodyMassIndex` },
  `${VITAL_SIGNS_KEY}.height`,
)

/** Estimates the waist in centimetres from the body mass index. The doctor decides whether to use it. */
const estimateWaist = (form: Form): number =>
  Math.floor(3.3 * Number(form.record[`${VITAL_SIGNS_KEY}.bodyMassIndex`])) || 0

/**
 * Estimates the blood pressure of the arm `to` from that of the arm `from`, and fills it in. The right arm has slightly
 * higher values.
 */
function fillEstimatedPressure(form: Form, from: Arm, to: Arm): void {
  // With the default of 5, a right reading of 130 becomes 125 on the left, and a left reading of
  // 125 becomes 130 on the right. A setting of 0 is kept, as `??` replaces only null and
  // undefined.
  const pressureDifference = Number(form.settings().bloodPressureSyncValue ?? 5) * (to === 'left' ? -1 : 1)
  // An empty reading becomes NaN here and stays NaN after the addition.
  const estimatedPressures = getPressureKeys(from).map(
    (key) => Number.parseInt(String(form.record[key]), 10) + pressureDifference,
  )
  // Both readings are needed. If one is missing, nothing is filled in and the other arm keeps its
  // values.
  if (estimatedPressures.every(Number.isFinite)) {
    const pressureEntries = getPressureKeys(to).map((key, position) => [
      key,
      String(estimatedPressures[position]),
    ])
    // The values are stored as text, like typed readings.
    fillDerivedValues(form, getPressureKeys(from), Object.fromEntries(pressureEntries))
  }
}

/**
 * The link belongs to the arm that was measured and fills the other one, so each arm's field is
 * created with the two names swapped.
 */
const createPressureField = (arm: Arm, otherArm: Arm) =>
  createBloodPressureField(getPressureKeys(arm), {
    label: `${arms[arm].name}血压`,
    units: ['', 'mmHg'],
    link: { label: `填到${arms[otherArm].name}`, run: (form) => fillEstimatedPressure(form, arm, otherArm) },
  })

export const generalConditionCards: readonly CheckupCard[] = createTabCards('/gensit', [
  {
    title: '检测',
    nature: 'measured',
    permission: '/detection',
    fields: [
      {
        kind: 'number',
        label: '体温',
        key: `${VITAL_SIGNS_KEY}.temperature`,
        unit: '℃',
        marked: true,
        short: true,
      },
      { kind: 'number', label: '脉率', key: `${VITAL_SIGNS_KEY}.pulseRate`, unit: '次/分钟', short: true },
      {
        kind: 'number',
        label: '呼吸频率',
        key: `${VITAL_SIGNS_KEY}.respiratoryRate`,
        unit: '次/分钟',
        marked: true,
        short: true,
      },
      {
        kind: 'number',
        label: '身高',
        key: `${VITAL_SIGNS_KEY}.height`,
        nature: 'lasting',
        unit: 'CM',
        marked: true,
        short: true,
        on: { input: updateBodyMassIndex },
      },
      {
        kind: 'number',
        label: '体重',
        key: `${VITAL_SIGNS_KEY}.weight`,
        unit: 'Kg',
        marked: true,
        short: true,
        on: { input: updateBodyMassIndex },
      },
      {
        kind: 'number',
        label: '体质指数(BMI)',
        key: `${VITAL_SIGNS_KEY}.bodyMassIndex`,
        unit: 'kg/m^2',
        marked: true,
        short: true,
      },
      {
        kind: 'number',
        label: '腰围',
        key: `${VITAL_SIGNS_KEY}.waistline`,
        unit: 'CM',
        marked: true,
        // An index of 22.5 gives 3.3 × 22.5 = 74.25, shown as 74. An empty or unreadable index
        // gives 0, and then there is no note.
        note: (form) => (estimateWaist(form) ? `按体质指数估计约 ${estimateWaist(form)} CM` : ''),
        link: {
          label: '采用估计值',
          show: { not: { key: `${VITAL_SIGNS_KEY}.bodyMassIndex`, is: '' } },
          // Estimates again when the link is used, so the value fits the index that the form has
          // at that moment.
          run: (form) =>
            fillDerivedValues(form, [`${VITAL_SIGNS_KEY}.bodyMassIndex`], {
              [`${VITAL_SIGNS_KEY}.waistline`]: String(estimateWaist(form)),
            }),
        },
      },
    ],
  },
  {
    title: '血压测量',
    nature: 'measured',
    permission: '/bloodtest',
    fields: [
      {
        kind: 'choice',
        label: '血压计测量',
        key: 'measuredArm',
        nature: 'own',
        // The values must be keys of `arms`, as `getPressureKeys` looks them up there.
        // `omitMeasuredArm` drops the choice on saving.
        options: () =>
          (['right', 'left'] as const).map((value) => ({ value, text: `${arms[value].name}血压` })),
        wide: true,
      },
      createPressureField('right', 'left'),
      createPressureField('left', 'right'),
    ],
  },
  {
    title: '症状',
    nature: 'usual',
    permission: '/symptom',
    fields: [
      {
        kind: 'choices',
        label: '症状',
        key: 'comData.comSymptom.symptoms',
        options: 'zzList',
        asList: true,
        exclusive: { code: '01', how: 'swap' },
        remark: { key: 'comData.comSymptom.symptomsRemark' },
        wide: true,
      },
    ],
  },
  {
    title: '评估',
    permission: '/assess',
    fields: [
      {
        kind: 'choice',
        label: '老年人健康状态自我评估',
        key: `${assessmentKey}.elderSelfAssess`,
        options: 'healthZwPgList',
        wide: true,
      },
      {
        kind: 'choice',
        label: '老年人认知功能',
        key: `${assessmentKey}.elderCognitive`,
        options: 'oldMenStatus',
        clearable: true,
      },
      {
        kind: 'choice',
        label: '老年人情感状态',
        key: `${assessmentKey}.elderEmotional`,
        options: 'oldMenStatus',
        clearable: true,
      },
    ],
  },
  {
    title: '自我评估',
    permission: '/selfassessment',
    show: { state: 'elderly' },
    fields: [
      {
        kind: 'slot',
        label: '老年人生活自理能力自我评估',
        name: 'selfCare',
        key: 'oldElderData.totalResult',
        wide: true,
      },
    ],
  },
])
