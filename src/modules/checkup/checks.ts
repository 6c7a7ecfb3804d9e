/*
 * Defines the input rules of the check-up form, keyed by field: ranges for the general
 * measurements and optional rules for the blood pressure of both arms.
 */
import { numberWithin, required, type ValidationRules } from '@/forms/checks'
import { optionalPressureRules } from '@/forms/measurements/blood-pressure'
import type { CheckupKey } from './cards'
import { getPressureKeys, VITAL_SIGNS_KEY } from './sections/general-condition'

/**
 * A list combines a `required` rule with a range, each with its own message. The pulse has a range
 * but no `required` rule, unlike the other measurements here.
 */
const rules: Partial<Record<CheckupKey, ValidationRules[string]>> = {
  [`${VITAL_SIGNS_KEY}.temperature`]: [required('请输入体温'), numberWithin(34, 42, '体温要在 34 - 42℃')],
  [`${VITAL_SIGNS_KEY}.pulseRate`]: numberWithin(40, 120, '脉搏要在40-120之间'),
  [`${VITAL_SIGNS_KEY}.respiratoryRate`]: [
    required('请输入呼吸频率'),
    numberWithin(10, 30, '呼吸频率要在10-30之间'),
  ],
  [`${VITAL_SIGNS_KEY}.waistline`]: [required('请输入腰围'), numberWithin(40, 200, '腰围要在40-200之间')],
  [`${VITAL_SIGNS_KEY}.height`]: [required('请输入身高'), numberWithin(80, 220, '身高要在80-220之间')],
  [`${VITAL_SIGNS_KEY}.weight`]: [required('请输入体重'), numberWithin(30, 150, '体重要在30-150之间')],
  [`${VITAL_SIGNS_KEY}.bodyMassIndex`]: [
    required('请输入体质指数'),
    numberWithin(10, 50, '体质指数要在10-50之间'),
  ],
  ...optionalPressureRules(getPressureKeys('right')),
  ...optionalPressureRules(getPressureKeys('left')),
}

/**
 * Widens the keys to those of the general rule type, while the table above stays typed by the
 * check-up's own keys.
 */
export const checkupRules = rules as ValidationRules
