import { text } from '@/common/values'
import { type Check, type Rules, required, requiredDay } from '@/forms/checks'

const mobile: Check = {
  message: '请输入正确的手机号码',
  fails: (value) => !/^1[3-9]\d{9}$/.test(text(value)),
}

export const dietaryRules: Rules = {
  residentName: required('请选择居民'),
  certNumId: required('身份证号不能为空'),
  visitDate: requiredDay('请选择随访日期'),
  phone: [required('手机号码不能为空'), mobile],
}
