/*
 * Builds the required-field rules of a COPD visit from fixed rules and from the state of the open
 * form. The fixed rules pass through a filter for hidden fields. Rules for referral, medication
 * and side effects are then added according to FEV1, the adherence code and the rules that the
 * server sent.
 */
import { required, type ValidationRules } from '@/forms/checks'
import { requiredPressureRules, WIDE_PRESSURE_MAXIMUMS } from '@/forms/measurements/blood-pressure'
import type { Form } from '@/forms/types'
import {
  COMMON_VISIT_RULES,
  createServerRuleLookup,
  isAtLeast,
  isAtMost,
  omitHiddenFieldRules,
} from '@/visits/form/checks'
import { INTERMITTENT_MEDICATION_CODE, REGULAR_MEDICATION_CODE } from '@/visits/form/codes'

/**
 * Spread after the common rules, so an entry here replaces a common one with the same key.
 */
const COPD_VISIT_RULES: ValidationRules = {
  copdchange: required('发生转型不能为空'),
  copdType: required('请选择病例种类'),
  copdSymptoms: required('请选择症状'),
  ...requiredPressureRules(['bloodPressure', 'bloodPressureTwo'], WIDE_PRESSURE_MAXIMUMS),
  currentWeight: required('体重不能为空'),
  height: required('身高不能为空'),
  currentBodMasIndx: required('体质指数不能为空'),
  dorPedisArteryPuls: required('足背动脉搏动不能为空'),
  psychAdjst: required('心理调整不能为空'),
  compliBeh: required('遵医行为不能为空'),
  medicCompli: required('服药依从性不能为空'),
  followupClass: required('随访分类不能为空'),
}

export function getCopdVisitRules(form: Form): ValidationRules {
  const { fev1, medicCompli } = form.record
  // The medication and side effect rules need an entry from the server as well as a matching
  // adherence code.
  const findServerRule = createServerRuleLookup(form, 'copdVisitRules')
  const isMedicationIntermittent = medicCompli === INTERMITTENT_MEDICATION_CODE
  // Without limits from the server, both bounds are undefined, and the message shows empty texts
  // for them.
  const referralLimits = findServerRule('referralReason') ?? {}
  return {
    ...omitHiddenFieldRules(form, { ...COMMON_VISIT_RULES, ...COPD_VISIT_RULES }),
    ...((isAtLeast(fev1, referralLimits.fev1Gt) || isAtMost(fev1, referralLimits.fev1Lt)) && {
      referralReason: required(
        `FEV1大于${referralLimits.fev1Gt ?? ''} 小于${referralLimits.fev1Lt ?? ''} 转诊原因不能为空`,
      ),
      referralOffice: required('转诊机构及科别不能为空'),
    }),
    ...(findServerRule('copdFollowUpCurdrugstatList') &&
      (medicCompli === REGULAR_MEDICATION_CODE || isMedicationIntermittent) && {
        copdFollowUpCurdrugstatList: required('服药依从性为规律或间断时,请至少输入一个用药用量'),
      }),
    ...(findServerRule('hxyyblfy') &&
      isMedicationIntermittent && { hxyyblfy: required('服药依从性为间断时，请选择呼吸疾病用药不良反应') }),
  }
}
