/*
 * Gives each listed key of the contract record a required check with its own message. Keys that
 * may stay empty, such as `phone` or `signingTeamTele`, have no rule here.
 */
import { required, type ValidationRules } from '@/forms/checks'

export const contractRules: ValidationRules = {
  residentName: required('姓名不能为空'),
  certNumId: required('身份证不能为空'),
  sex: required('请选择性别'),
  validTerm: required('有效年限不能为空'),
  signaTime: required('签约日期不能为空'),
  validTermYear: required('到期日期不能为空'),
  signingTeamNo: required('签约团队不能为空'),
  contractDocId: required('签约医生不能为空'),
  assesDocName: required('甲方确认不能为空'),
  partybName: required('乙方确认不能为空'),
  residentType: required('人群分类不能为空'),
  serverPackage: required('服务包不能为空'),
}
