import { createOptions, placeholderOptions } from './option'

/** Options for smoking, drinking, diet and exercise. */
export const lifestyleOptions = {
  smokeStatus: createOptions('1 从不吸烟', '2 吸烟', '3 已戒烟'),
  /** Smoking, in the special archive for hypertension. */
  sfSmokingList: createOptions('1 现在每天吸', '2 现在吸,但不是每天吸', '3 过去吸,现在不吸', '4 从不吸'),
  /** How often the resident drinks alcohol. */
  drinkStatus: createOptions('1 从不', '2 偶尔', '3 经常', '4 每天'),
  /**
   * How often the resident drinks alcohol, in the special archive for hypertension. A second digit makes a code more
   * precise: "21" belongs to "2".
   */
  sfDringList: createOptions(
    '0 已戒酒',
    '1 从不',
    '2 偶尔',
    '21 1d/月~3d/月',
    '22 少于1d/月',
    '3 经常',
    '31 5d/周~6d/周',
    '32 3d/周~4d/周',
    '33 1d/周~2d/周',
    '4 每天',
  ),
  /** Whether the resident has stopped drinking. */
  isNotDrink: createOptions('1 否', '2 是'),
  /** Whether the resident was drunk within the last year. */
  drkInfoIsAbsYear: placeholderOptions,
  /** Kinds of alcohol. */
  wineTypeList: createOptions('1 白酒', '2 啤酒', '3 红酒', '4 黄酒', '5 其他'),
  /** Kinds of alcohol, in the special archive for hypertension. */
  zdwineTypeList: createOptions(
    '1 白酒(≥42度)',
    '2 白酒(＜42度)',
    '3 啤酒',
    '4 黄酒、米酒',
    '5 红酒',
    '6 其他',
  ),
  /** Salt intake. */
  saleStatusList: createOptions('1 轻', '2 中', '3 重'),
  eatUsual: createOptions('1 荤素均衡', '2 荤食为主', '3 素食为主', '4 嗜盐', '5 嗜油', '6 嗜糖'),
  exerciseRate: createOptions('1 每天', '2 每周一次以上', '3 偶尔', '4 不锻炼'),
  /**
   * How often the resident exercises, in the special archive for hypertension. A second digit makes a code more precise:
   * "21" belongs to "2".
   */
  sfWorkList: createOptions(
    '1 每天',
    '2 每周一次以上',
    '21 5次/周~6次/周',
    '22 3次/周~4次/周',
    '23 1次/周~2次/周',
    '3 偶尔',
    '31 1次/月~3次/月',
    '32 少于1次/月',
    '4 不运动',
  ),
}
