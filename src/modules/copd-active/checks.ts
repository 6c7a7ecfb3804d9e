import { type Rules, required } from '@/forms/checks'

export const copdActiveRules: Rules = {
  residentName: required('姓名不能为空'),
  certNumId: required('身份证不能为空'),
  followupDate: required('请选择随访日期'),
  visitWay: required('请选择随访方式'),
  visitEvaluate: required('请选择随访分类'),
  nextFlupDate: required('请选择下次随访日期'),
  flupDocId: required('请选择随访医生'),
}
