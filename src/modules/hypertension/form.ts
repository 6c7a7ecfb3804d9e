/** The form of hypertension visits, in the order of the paper form. */
import { watch } from 'vue'
import { isRightIdCardLength } from '@/common/id-card'
import { toText } from '@/common/values'
import { createBloodPressureField } from '@/forms/measurements/blood-pressure'
import { createBodyMassIndexHandler } from '@/forms/measurements/body-mass'
import type { Form, FormCondition, FormDefinition } from '@/forms/types'
import { clearFieldsWhile, withUndo } from '@/forms/undo'
import type { blankHypertensionVisit } from '@/records/hypertension'
import { classifyByBloodPressure, isElderly, updateVisitClass } from '@/visits/form/classes'
import {
  createBodyMeasurementFields,
  createHabitFields,
  createVisitClassFields,
  dateAndOutcomeFields,
  dietaryCard,
  nextVisitFields,
  referralCard,
  treatmentFields,
} from '@/visits/form/common-fields'
import { createFindingDateHandler } from '@/visits/form/dates'
import { residentFields } from '@/visits/form/resident-fields'

/**
 * The four extra keys are not part of the blank visit. A field or condition in this form with a
 * key outside this union does not compile.
 */
export type VisitKey =
  keyof typeof blankHypertensionVisit | 'checkDate' | 'treatmentOther' | 'photo' | 'dietaryList'

/**
 * Shared by the classification, its undo wrapper and the pressure field, so that all three work on
 * the same two keys in the same order.
 */
const BLOOD_PRESSURE_KEYS = ['systolicPress', 'diastolicPress'] as const

/**
 * Returns whether the class limits for elderly residents apply. While the ID number is being typed, the last known age
 * counts.
 */
const isResidentElderly = ({ record, state }: Form): boolean =>
  isRightIdCardLength(toText(record.certNumId)) ? isElderly(record) : state.isOld === true

/** Sets the visit class in the form, according to the blood pressure. */
export const getFollowupClass = (form: Form): void =>
  updateVisitClass(form, BLOOD_PRESSURE_KEYS, (visit, settings) =>
    classifyByBloodPressure(visit, settings, isResidentElderly(form)),
  )

/**
 * Create this wrapper once only. The same function object is the input handler of the pressure
 * field and the key under which the watcher below deletes undo entries, so a second wrapper would
 * leave the old entry in place.
 */
const updateVisitClassWithUndo = withUndo(['followupClass'], BLOOD_PRESSURE_KEYS, getFollowupClass)

/** Updates the visit class when another ID number changes the age group. A class that the doctor selected stays. */
export function autoUpdateVisitClassByAge(form: Form): void {
  // Besides reacting to changes, the watcher runs once at the start, which records the age group
  // of the resident already in the form. Without that run, an elderly resident's group would be
  // unknown as soon as the number is cleared for retyping.
  watch(
    () => form.record.certNumId,
    () => {
      // Reads the former group before it is overwritten. For an incomplete number
      // isResidentElderly returns that same stored group, so both values agree and nothing changes
      // while the doctor types.
      const [wasElderly, isElderlyNow] = [form.state.isOld === true, isResidentElderly(form)]
      if (isElderlyNow === wasElderly) return
      // Stored even if the class then stays, because later pressure input falls back on it
      // whenever the number is incomplete.
      form.state.isOld = isElderlyNow
      // What the undo entry kept belongs to the limits of the former age group, so it must not be
      // brought back under the new ones.
      form.undoEntries.delete(updateVisitClassWithUndo)
      // No flag tells who set the class, so the class that the former limits would give is
      // calculated again and compared. With limits of 140 and 150 for the elderly, 145/85 gave
      // class 2: a stored 2 is replaced by 1 when the resident turns out to be elderly, while a 4
      // differs and stays. A choice by the doctor that equals the calculated class cannot be told
      // apart and is updated too.
      const classByFormerLimits = classifyByBloodPressure(form.record, form.settings(), wasElderly)
      // A locked form keeps its class, though the new age group has already been stored.
      if (!form.state.locked && form.record.followupClass === classByFormerLimits) getFollowupClass(form)
    },
    { immediate: true },
  )
}

/** Compares the option's text, because its code depends on the server. */
const noAdverseReactionCondition: FormCondition<VisitKey> = {
  key: 'advDrugReac',
  chosen: '无',
  of: 'sfBadList',
}

/**
 * Pairs each weight with its own index, so that one handler serves both the current and the target
 * values.
 */
const setBodyMassIndex = createBodyMassIndexHandler({ weight: 'bodyMassIndex', targetWeight: 'targetBmi' })

/**
 * Several fields act on others by key, so renaming or moving one means checking its partners.
 * Pressure input sets followupClass in a later card, and typing other signs affects checkDate.
 * Symptom code 10 shows the text field for other symptoms. Choosing 无 as adverse reaction clears
 * the description and disables it, with one shared condition for both, so that the two cannot
 * disagree.
 */
export const hypertensionForm: FormDefinition<VisitKey> = {
  hiddenFields: 'heightVisit',
  cards: [
    {
      title: '基本信息',
      fields: [
        ...residentFields,
        ...dateAndOutcomeFields,
        {
          kind: 'choices',
          label: '症状',
          key: 'hyptensSymptoms',
          nature: 'passing',
          options: 'sfZzList',
          exclusive: { code: '9', how: 'lock' },
          marked: true,
          wide: true,
        },
        {
          kind: 'text',
          label: '其他症状',
          key: 'other',
          nature: 'passing',
          show: { key: 'hyptensSymptoms', has: '10' },
        },
      ],
    },
    {
      title: '体征',
      nature: 'measured',
      fields: [
        createBloodPressureField(BLOOD_PRESSURE_KEYS, {
          anew: true,
          marked: true,
          on: { input: updateVisitClassWithUndo },
        }),
        {
          kind: 'number',
          label: '心率(次/分钟)',
          key: 'rate',
          placeholder: '当前心率',
          marked: true,
        },
        ...createBodyMeasurementFields(
          ['weight', 'targetWeight'],
          ['bodyMassIndex', 'targetBmi'],
          setBodyMassIndex,
        ),
        {
          kind: 'text',
          label: '其他检查',
          key: 'otherSigns',
          on: { input: createFindingDateHandler('otherSigns', 'checkDate') },
        },
        {
          kind: 'date',
          label: '检查日期',
          key: 'checkDate',
          nature: 'lasting',
          datedKey: 'otherSigns',
          noFinding: '无',
          hideable: true,
        },
      ],
    },
    {
      title: '生活方式指导',
      nature: 'usual',
      fields: [
        ...createHabitFields({
          smoking: ['dailySmokingNum', 'targetSmokeCount'],
          drinking: ['dailySmk', 'targetDrinkCount'],
          exercise: ['motionFrequency', 'exerDura'],
          exerciseTarget: ['targetTrainTimesWeek', 'targetTrainMinute'],
        }),
        {
          kind: 'choice',
          label: '摄盐情况(咸淡)',
          key: 'sltIntake',
          options: 'saleStatusList',
          marked: true,
        },
        { kind: 'choice', label: '目标值', key: 'targetSalt', options: 'saleStatusList', marked: true },
        { kind: 'choice', label: '心理调整', key: 'psychFeat', options: 'xinliStatusList', marked: true },
        { kind: 'choice', label: '遵医行为', key: 'compliBeh', options: 'xinliStatusList', marked: true },
        { kind: 'text', label: '辅助检查', key: 'auxiExam', nature: 'measured' },
      ],
    },
    {
      title: '用药情况',
      fields: [
        ...treatmentFields,
        {
          kind: 'choice',
          label: '药物不良反应',
          key: 'advDrugReac',
          nature: 'passing',
          options: 'sfBadList',
          marked: true,
          on: { change: clearFieldsWhile(noAdverseReactionCondition, 'advDrugReacDescr') },
        },
        {
          kind: 'text',
          label: '不良反应',
          key: 'advDrugReacDescr',
          nature: 'passing',
          enable: { not: noAdverseReactionCondition },
        },
        {
          kind: 'slot',
          label: '用药用量',
          name: 'medication',
          key: 'hyptensFollowUpCurdrugstatList',
          wide: true,
        },
      ],
    },
    dietaryCard,
    {
      title: '此次随访分类',
      fields: [
        ...createVisitClassFields(classifyByBloodPressure),
        { kind: 'text', label: '修改原因', key: 'updateReason' },
      ],
    },
    referralCard,
    {
      title: '随访医生及下次随访时间',
      fields: [
        ...nextVisitFields,
        {
          kind: 'signature',
          label: '签名',
          key: 'residentSigna',
          show: { setting: 'followResidentSignaImg' },
        },
      ],
    },
  ],
}
