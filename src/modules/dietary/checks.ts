/*
 * Sets the checks of the dietary follow-up form: resident, identity number, visit date and mobile
 * number.
 */
import { toText } from '@/common/values'
import { required, requiredDay, type ValidationRule, type ValidationRules } from '@/forms/checks'

const mobileNumberRule: ValidationRule = {
  message: '请输入正确的手机号码',
  // The anchors demand exactly 11 digits, so spaces or a country code fail.
  fails: (value) => !/^1[3-9]\d{9}$/.test(toText(value)),
}

export const dietaryRules: ValidationRules = {
  residentName: required('请选择居民'),
  certNumId: required('身份证号不能为空'),
  visitDate: requiredDay('请选择随访日期'),
  phone: [required('手机号码不能为空'), mobileNumberRule],
}
