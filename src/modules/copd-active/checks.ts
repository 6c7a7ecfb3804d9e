import { required, type ValidationRules } from '@/forms/checks'

export const copdActiveVisitRules: ValidationRules = {
  residentName: required('姓名不能为空'),
  certNumId: required('身份证不能为空'),
  followupDate: required('请选择随访日期'),
  visitWay: required('请选择随访方式'),
  // The next two values are required, because only they tell the server about a hospital stay or a new disease.
  hospDay: { message: '请填写住院天数，要大于0', fails: (days) => !(Number(days) > 0), required: true },
  comorBidityFlag: required('请勾选新增的合并症'),
  visitEvaluate: required('请选择随访分类'),
  nextFlupDate: required('请选择下次随访日期'),
  flupDocId: required('请选择随访医生'),
}
