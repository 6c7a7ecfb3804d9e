import { createOptions } from './option'

/** Options for a household's living conditions. */
export const householdOptions = {
  /** Whether the living conditions are recorded. */
  fillList: createOptions('y 是', 'n 否'),
  /** Kitchen ventilation. */
  sfKitList: createOptions('1 无', '2 油烟机', '3 换气扇', '4 烟囱', '9 其他'),
  sfFuelList: createOptions('1 液化气', '2 煤', '3 天然气', '4 沼气', '5 柴火', '6 其他'),
  /** Drinking water. */
  sfDrwList: createOptions('1 自来水', '2 经净化过滤的水', '3 井水', '4 河湖水', '5 塘水', '9 其他'),
  sfWcLists: createOptions(
    '1 卫生厕所',
    '2 一格或二格粪池式',
    '3 马桶',
    '4 露天粪坑',
    '5 简易棚厕',
    '9 其他',
  ),
  /** Where poultry and livestock are kept. */
  sfBirdList: createOptions('1 无', '2 单设', '3 室内', '4 室外'),
  povertyTypeList: createOptions('1 贫困户', '2 监测户', '3 普通户'),
}
