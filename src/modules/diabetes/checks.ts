/*
 * Builds the validation rules of a diabetes visit from its current values, the settings and the
 * server's rules. Common and diabetes rules are merged and reduced to the fields that are shown;
 * rules for referral, low blood sugar reactions and drugs are then added on top. The result
 * depends on the record at the time of the call, so it has to be built again after a change.
 */
import { oneOf, required, type ValidationRules } from '@/forms/checks'
import { requiredPressureRules, WIDE_PRESSURE_MAXIMUMS } from '@/forms/measurements/blood-pressure'
import type { Form } from '@/forms/types'
import {
  COMMON_VISIT_RULES,
  createServerRuleLookup,
  getDrugRules,
  isAtLeast,
  isAtMost,
  omitHiddenFieldRules,
} from '@/visits/form/checks'
import { INTERMITTENT_MEDICATION_CODE } from '@/visits/form/codes'

/**
 * Rules that hold whatever the record contains. Those that depend on other answers are added in
 * `getDiabetesVisitRules`.
 */
const DIABETES_VISIT_RULES: ValidationRules = {
  diabeteschange: required('发生转型不能为空'),
  diabatesType: required('请选择病例种类'),
  diabatesSymptoms: required('请选择症状'),
  ...requiredPressureRules(['bloodPressure', 'bloodPressureTwo'], WIDE_PRESSURE_MAXIMUMS),
  currentWeight: required('体重不能为空'),
  targtWeight: required('体重目标不能为空'),
  height: required('身高不能为空'),
  currentBodMasIndx: required('体质不能为空'),
  targtBodMasIndx: required('体质不能为空'),
  dorPedisArteryPuls: required('足背动脉搏动不能为空'),
  dailySmokingNum: required('吸烟量不能为空'),
  targtDailySmok: required('吸烟量不能为空'),
  currentDailyClclCon: required('饮酒量不能为空'),
  targtDailyAlclCon: required('饮酒量不能为空'),
  exerTimes: required('运动不能为空'),
  currentExeMin: required('运动不能为空'),
  targtMovTimes: required('运动不能为空'),
  targtMovMin: required('运动不能为空'),
  currentStapleFood: required('主食不能为空'),
  targtStapleFood: required('主食目标不能为空'),
  psychAdjst: required('心理调整不能为空'),
  compliBeh: required('遵医行为不能为空'),
  treatment: required('治疗方式不能为空'),
  medicCompli: required('服药依从性不能为空'),
  followupClass: required('此次随访分类不能为空'),
}

export function getDiabetesVisitRules(form: Form): ValidationRules {
  const { record } = form
  const findServerRule = createServerRuleLookup(form, 'diabetesVisitRules')
  const isMedicationIntermittent = record.medicCompli === INTERMITTENT_MEDICATION_CODE
  // The empty object lets the limits be read as undefined if the server has no such rule.
  const referralLimits = findServerRule('reasonRef') ?? {}
  // One limit is enough: with an upper limit of 16.7 and a lower one of 3.9, both 17 and 3.5
  // require a referral, but 7 doesn't.
  const needsReferral =
    isAtLeast(record.fasBdGluMg, referralLimits.fasBdGluMgGt) ||
    isAtMost(record.fasBdGluMg, referralLimits.fasBdGluMgLt)
  // Later entries replace earlier ones with the same key. What follows the first spread isn't
  // passed through `omitHiddenFieldRules`, so it doesn't depend on whether a field is hidden.
  // Conditions that aren't met leave `false` in place of a rule. `String()` makes the boolean and
  // the text form of a requirement count alike.
  return {
    ...omitHiddenFieldRules(form, {
      ...COMMON_VISIT_RULES,
      ...DIABETES_VISIT_RULES,
      // The doctor can choose which of the two values is required. By default, it is the fasting glucose.
      fasBdGluMg: String(record.fasBdGluMgRequired) !== 'false' && required('空腹血糖值不能为空'),
      posBdGluMg: String(record.posBdGluMgRequired) === 'true' && required('餐后血糖值不能为空'),
      medicineNot: isMedicationIntermittent && required('不规律服药原因不能为空'),
      adverseReactions: [
        required('药物不良反应不能为空'),
        oneOf(form.options('sfBBadList'), '药物不良反应不能为空'),
      ],
      advDrugReacDescr: record.adverseReactions === '2' && required('药物不良反应描述不能为空'),
    }),
    ...(needsReferral && {
      reasonRef: required(
        `空腹血糖大于${referralLimits.fasBdGluMgGt ?? ''} 小于${referralLimits.fasBdGluMgLt ?? ''} 转诊原因不能为空`,
      ),
      refHosp: required('转诊机构及类别不能为空'),
    }),
    ...(findServerRule('hypReac') && { hypReac: required('低血糖反应不能为空') }),
    ...getDrugRules(form, findServerRule, 'diabatesFollowUpCurdrugstatList'),
  }
}
