/*
 * Builds the validation rules of a hypertension visit from fixed requirements, limits set by the
 * server and the values now in the form. The result reflects the record at the time of the call,
 * so it has to be built again after the values change. Groups of rules are spread one after
 * another, and a later group replaces an earlier rule for the same key.
 */
import { oneOf, required, type ValidationRules } from '@/forms/checks'
import { requiredPressureRules } from '@/forms/measurements/blood-pressure'
import type { Form } from '@/forms/types'
import {
  COMMON_VISIT_RULES,
  createServerRuleLookup,
  getDrugRules,
  isAtLeast,
  isOptionSelected,
  omitHiddenFieldRules,
} from '@/visits/form/checks'
import { INTERMITTENT_MEDICATION_CODE } from '@/visits/form/codes'

const HYPERTENSION_VISIT_RULES: ValidationRules = {
  hyptensSymptoms: required('请选择症状'),
  ...requiredPressureRules(['systolicPress', 'diastolicPress']),
  rate: required('心率不能为空'),
  bodyMassIndex: required('体质不能为空'),
  targetBmi: required('体质不能为空'),
  weight: required('体重不能为空'),
  targetWeight: required('体重目标不能为空'),
  height: required('身高不能为空'),
  dailySmokingNum: required('吸烟量不能为空'),
  targetSmokeCount: required('吸烟量不能为空'),
  dailySmk: required('饮酒量不能为空'),
  targetDrinkCount: required('饮酒量不能为空'),
  motionFrequency: required('运动不能为空'),
  exerDura: required('运动不能为空'),
  targetTrainTimesWeek: required('运动不能为空'),
  targetTrainMinute: required('运动不能为空'),
  sltIntake: required('摄盐不能为空'),
  targetSalt: required('摄盐目标不能为空'),
  psychFeat: required('心理调整不能为空'),
  compliBeh: required('遵医行为不能为空'),
  treatment: required('治疗方式不能为空'),
  medicCompli: required('服药依从性不能为空'),
  followupClass: required('此次随访分类不能为空'),
}

/** In the server's names, "height" means high blood pressure. */
export function getHeightVisitRules(form: Form): ValidationRules {
  const { record } = form
  const findServerRule = createServerRuleLookup(form, 'heightVisitRules')
  // With any other code, medicineNot below becomes false instead of a rule, which also overrides a
  // rule of that key from the groups spread before it.
  const isMedicationIntermittent = record.medicCompli === INTERMITTENT_MEDICATION_CODE
  // The empty object keeps the property reads below from throwing when the server has no rule for
  // reasonRef.
  const referralLimits = findServerRule('reasonRef') ?? {}
  // One limit is enough: with limits of 180 and 110, a pressure of 185/80 makes both the reason
  // and the institution required.
  const needsReferral =
    isAtLeast(record.systolicPress, referralLimits.systolicPress) ||
    isAtLeast(record.diastolicPress, referralLimits.diastolicPress)
  // Only the first group passes through omitHiddenFieldRules. The rules for referral, for the
  // description of a reaction and for drugs are added afterwards and are not filtered by it.
  return {
    ...omitHiddenFieldRules(form, {
      ...COMMON_VISIT_RULES,
      ...HYPERTENSION_VISIT_RULES,
      medicineNot: isMedicationIntermittent && required('不规律服药原因不能为空'),
      advDrugReac: [
        required('药物不良反应不能为空'),
        oneOf(form.options('sfBadList'), '药物不良反应不能为空'),
      ],
    }),
    ...(needsReferral && {
      reasonRef: required(
        `收缩压大于${referralLimits.systolicPress ?? ''} 舒张压大于${referralLimits.diastolicPress ?? ''} 转诊原因不能为空`,
      ),
      refHosp: required('转诊机构及类别不能为空'),
    }),
    ...(findServerRule('advDrugReac') &&
      isOptionSelected(form, 'advDrugReac', 'sfBadList', '有') && {
        advDrugReacDescr: required('不良反应不能为空'),
      }),
    ...getDrugRules(form, findServerRule, 'hyptensFollowUpCurdrugstatList'),
  }
}
