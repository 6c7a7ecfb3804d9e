/** Validates a constitution record: its required fields, and the resident's age. */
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

/** Returns false if the resident is too young for the questionnaire, and tells the doctor. */
export function validateAge({ record, settings }: Form): boolean {
  const certNumId = toText(record.certNumId)
  if (certNumId.length !== 18) return true
  const age = getAnalysisIdCard(certNumId, 'age')
  if (age === '') $toast('身份证校验不通过，请检查身份证')
  if (age === '' || Number(age) >= getElderlyAge(settings())) return true
  $toast('该居民不是老年人')
  return false
}
