/** Choices of this visit alone, which no dictionary replaces. */
import { createOptions, type OptionItem } from '@/dictionary/options/option'

export const YES = '1'
export const NO = '2'
export const yesNo = createOptions('1 是', '2 否')

/** Takes the place of a value that can't be measured. */
export const NOT_APPLICABLE = '不适用'

export const visitWayList = createOptions('1 门诊', '2 家庭', '3 视频', '4 电话')

export const OTHER_SYMPTOM = '99'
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

export const OTHER_DISEASE = '其他'
/** Diseases beside COPD. The visit keeps their names. */
export const comorbidityList: OptionItem[] = [
  '冠心病',
  '高血压',
  '心律失常',
  '感染',
  '糖尿病',
  OTHER_DISEASE,
].map((name) => ({ value: name, text: name }))

export const drugTypeList = createOptions('1 吸入药物', '2 口服药物', '3 雾化药物', '4 输液药物')

export const visitEvaluateList = createOptions('1 控制满意', '2 控制不满意', '3 不良反应', '4 并发症')
