import { createOptions, placeholderOptions } from './option'

export const hypertensionOptions = {
  /** Symptoms of hypertension. */
  sfZzList: createOptions(
    '1 无症状',
    '2 恶心呕吐',
    '3 眼花耳鸣',
    '4 呼吸困难',
    '5 心悸胸闷',
    '6 鼻衄出血不止',
    '7 四肢发麻',
    '8 下肢水肿',
    '9 其他',
  ),
  /** How the hypertension was discovered. */
  sfCheckWaymList: createOptions('1 健康档案', '2 35岁首诊测压', '3 普查', '4 门诊就诊', '5 体检'),
  /** Family history. */
  sfFamList: createOptions('1 无', '2 高血压', '3 糖尿病', '4 冠心病', '5 脑卒中', '6 拒答', '7 其他'),
  /** Where the resident is usually treated. */
  sfSeedoctorList: createOptions('1 本院', '2 其他一级医院', '3 本区二、三级医院', '4 其他'),
  /** How much help the resident needs in daily life. */
  sfCareList: createOptions('1 完全自理', '2 部分自理', '3 完全不能自理'),
  isOrNot: placeholderOptions,
}
