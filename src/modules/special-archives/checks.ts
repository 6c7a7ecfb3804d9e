import { required, type ValidationRules } from '@/forms/checks'
import { optionalPressureRules, WIDE_PRESSURE_MAXIMUMS } from '@/forms/measurements/blood-pressure'

/** Findings are optional, but a blood pressure must be plausible. */
export const specialArchiveRules: ValidationRules = {
  certNumId: required('请先选择姓名'),
  ...optionalPressureRules(['systolicPress', 'diastolicPress'], WIDE_PRESSURE_MAXIMUMS),
}
