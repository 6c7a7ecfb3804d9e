import { createOptions } from './option'

export const medicationOptions = {
  /** Whether the resident takes drugs. */
  treatList: createOptions('1 服药', '2 无需服药'),
  /** How regularly the resident takes drugs. */
  fuyaoList: createOptions('1 规律', '2 间断', '3 不服药'),
  sfYcList: createOptions('1 规律', '2 间断', '3 不服药'),
  /** Reason for taking drugs irregularly. */
  sfIrregularityList: createOptions('1 经济原因', '2 忘记', '3 不良反应', '4 配药不方便', '99 其他'),
  /** Adverse reactions to hypertension drugs. */
  sfBadList: createOptions('n 无', 'y 有'),
  /** Adverse reactions to diabetes and COPD drugs. */
  sfBBadList: createOptions('1 无', '2 有'),
  /** Low blood sugar caused by drugs. */
  sfWhippleList: createOptions('1 无', '2 偶尔', '3 频繁'),
  /** Units of a dose. */
  unitList: createOptions(
    '1 片',
    '2 颗',
    '3 粒',
    '4 克(g)',
    '5 包',
    '6 毫升(ml)',
    '7 毫克(mg)',
    '8 单位',
    '9 支',
    '10 微克(μg)',
  ),
}
