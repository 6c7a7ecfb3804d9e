import { required, type ValidationRules } from '@/forms/checks'
import { optionalPressureRules, WIDE_PRESSURE_LIMITS } from '@/forms/measured/blood-pressure'

/** Nothing is demanded of what the doctor found back then, but it has to make sense. */
export const specialArchiveRules: ValidationRules = {
  certNumId: required('请先选择姓名'),
  ...optionalPressureRules(['systolicPress', 'diastolicPress'], WIDE_PRESSURE_LIMITS),
}
