/** Option lists that the server's dictionary doesn't replace. */
import { createOptions } from '@/dictionary/options/option'

/** Diseases that the resident has besides COPD. */
export const complicationsList = createOptions(
  '0 无',
  '1 冠心病',
  '2 高血压',
  '3 心律失常',
  '4 骨质疏松',
  '5 焦虑抑郁',
  '6 肺癌',
  '7 感染',
  '8 糖尿病',
  '9 过敏性鼻炎',
  '10 其他',
)

export const smokingStatusList = createOptions('1 从不吸烟', '2 已戒烟', '3 吸烟')

/**
 * Repeats the number in front of 无 in the list below, so the two must change together.
 */
export const NO_SIDE_EFFECT_CODE = '1'
export const respiratoryDrugSideEffectsList = createOptions(
  '1 无',
  '2 心悸、心慌',
  '3 头晕、头痛',
  '4 口干',
  '5 便秘',
  '6 口腔黏膜白斑',
  '7 声音嘶哑',
  '8 尿潴留',
  '9 其他',
)

/**
 * Codes are the leading numbers. Stored visits refer to them, so renumbering an entry would change
 * the meaning of earlier answers.
 */
export const drugChangeReasonList = createOptions(
  '1 症状控制不满意',
  '2 药物不良反应',
  '3 缺乏药物',
  '4 自行停药',
  '5 其他',
)

export const signStatusList = createOptions('1 有', '2 无', '3 不适用')

/** Codes of `applicableList`: whether a value was measured. */
export const NOT_MEASURED_CODE = '1'
export const MEASURED_CODE = '2'
export const applicableList = createOptions('1 不适用', '2 适用')

/**
 * This list has 无 first, unlike `signStatusList`: code 1 means 无 here but 有 there, so a code must
 * be read with its own list.
 */
export const YES_CODE = '2'
export const yesNoList = createOptions('1 无', '2 有')

/**
 * The positive result comes first here, whereas `yesNoList` puts the affirmative answer second.
 */
export const POSITIVE_CODE = '1'
export const NEGATIVE_CODE = '2'
export const positiveNegativeList = createOptions('1 阳性', '2 阴性')

export const hospitalizedList = createOptions('1 未住院', '2 住院')

export const referralWayList = createOptions('1 普通转诊', '2 紧急转诊')
