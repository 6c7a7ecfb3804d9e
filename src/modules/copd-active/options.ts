/** Option lists that only active COPD visits use. The server's dictionary doesn't replace them. */
import { createOptions, type OptionItem } from '@/dictionary/options/option'

export const YES_CODE = '1'
export const NO_CODE = '2'
export const yesNoList = createOptions('1 是', '2 否')

/** Stored instead of a value that can't be measured. */
export const NOT_APPLICABLE_TEXT = '不适用'

export const visitWayList = createOptions('1 门诊', '2 家庭', '3 视频', '4 电话')

export const OTHER_SYMPTOM_CODE = '99'
export const symptomsList = createOptions(
  '1 无症状',
  '2 气短',
  '3 喘息',
  '4 胸闷',
  '5 咳嗽',
  '6 咳痰',
  '7 发热',
  '8 咯血',
  '9 打喷嚏、流鼻涕',
  '99 其他',
)

export const reliefDegreeList = createOptions('1 改善', '2 部分改善', '3 未改善')

export const signStatusList = createOptions('1 有', '2 无', '3 不适用')

export const OTHER_DISEASE_NAME = '其他'
/** Diseases besides COPD. Visits store their names instead of codes. */
export const comorbidityList: OptionItem[] = [
  '冠心病',
  '高血压',
  '心律失常',
  '感染',
  '糖尿病',
  OTHER_DISEASE_NAME,
].map((name) => ({ value: name, text: name }))

export const drugTypeList = createOptions('1 吸入药物', '2 口服药物', '3 雾化药物', '4 输液药物')

export const visitEvaluateList = createOptions('1 控制满意', '2 控制不满意', '3 不良反应', '4 并发症')
