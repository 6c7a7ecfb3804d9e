/*
 * Builds the required-field rules of a general visit by adding its own rules to those common to
 * all visits. The amounts smoked and drunk depend on the current answers, so the rules must be
 * built again when the record changes.
 */
import { required, type ValidationRules } from '@/forms/checks'
import { getDicVal } from '@/forms/codes'
import { requiredPressureRules } from '@/forms/measurements/blood-pressure'
import type { Form } from '@/forms/types'
import { COMMON_VISIT_RULES, omitHiddenFieldRules } from '@/visits/form/checks'

const GENERAL_VISIT_RULES: ValidationRules = {
  ...requiredPressureRules(['systolicPressure', 'diastolicPressure']),
  heartRate: required('心率不能为空'),
  height: required('身高不能为空'),
  weight: required('体重不能为空'),
  smokingStatus: required('请选择吸烟情况'),
  drinkingStatus: required('请选择饮酒情况'),
  exerciseFrequency: required('请选择运动频率'),
  dietStatus: required('请选择饮食情况'),
  sleepStatus: required('请选择睡眠情况'),
  mentalState: required('请选择心理调整'),
  obeyDoctor: required('请选择遵医行为'),
  discomfortSymptoms: required('请选择近期不适症状'),
}

/** Omits the rules for hidden fields, such as those that the server doesn't support. */
export function getCommonVisitRules(form: Form): ValidationRules {
  const { smokingStatus, drinkingStatus } = form.record
  // The code is looked up by its text, with a fixed one if the list has no such entry.
  const smokerCode = getDicVal(form.options('smokeStatus'), '吸烟') || '2'
  const nonDrinkerCode = getDicVal(form.options('drinkStatus'), '从不') || '1'
  // A condition that isn't met puts false in place of the rule. A missing drinking status counts
  // as "从不", so no amount is demanded.
  return omitHiddenFieldRules(form, {
    ...COMMON_VISIT_RULES,
    ...GENERAL_VISIT_RULES,
    dailySmokNum: String(smokingStatus) === smokerCode && required('日吸烟量不能为空'),
    drinkDaily: String(drinkingStatus ?? nonDrinkerCode) !== nonDrinkerCode && required('日饮酒量不能为空'),
  })
}
