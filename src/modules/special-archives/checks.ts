import { type Rules, required } from '@/forms/checks'
import { pressureRanges, WHERE_ONLY_NOTED } from '@/forms/measured/blood-pressure'

/** Nothing is demanded of what the doctor found back then, but it has to make sense. */
export const archiveRules: Rules = {
  certNumId: required('请先选择姓名'),
  ...pressureRanges(['systolicPress', 'diastolicPress'], WHERE_ONLY_NOTED),
}
