/** What a constitution record demands, and that it is about somebody old. */
import { getAnalysisIdCard } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { toText } from '@/common/values'
import { getElderlyAge } from '@/config/settings'
import { required, type ValidationRules } from '@/forms/checks'
import type { Form } from '@/forms/types'

export const constitutionRules: ValidationRules = {
  residentName: required('姓名不能为空'),
  certNumId: required('身份证不能为空'),
  assesDocId: required('医生不能为空'),
  assesTime: required('体检日期不能为空'),
  height: required('身高不能为空'),
  weight: required('体重不能为空'),
  waistline: required('BMI不能为空'),
}

/** Answers false for somebody who is too young for the questionnaire, and says so. */
export function isOldEnough({ record, settings }: Form): boolean {
  const certNumId = toText(record.certNumId)
  if (certNumId.length !== 18) return true
  const age = getAnalysisIdCard(certNumId, 'age')
  if (age === '') $toast('身份证校验不通过，请检查身份证')
  if (age === '' || Number(age) >= getElderlyAge(settings())) return true
  $toast('该居民不是老年人')
  return false
}
