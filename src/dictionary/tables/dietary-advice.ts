/**
 * Supplies default food advice for five conditions, in the shape of a condition with its list of
 * foods. `createDailyFood` builds each food in the table, so all of them share the frequency 每日.
 * Entries that describe a whole diet without a quantity leave both amount and unit empty.
 */
export interface DietaryFood {
  foodName: string
  frequency: string
  /** A number, or an empty text if the advice names no quantity. */
  amount: string
  /** A code from `unitList`. */
  unit: string
  description: string
}

/**
 * One condition with its foods. In the built-in table, the first food of each condition is a
 * general diet rule, and single foods follow.
 */
export interface DietaryAdvice {
  value: string
  text: string
  foods: DietaryFood[]
}

const GRAM_UNIT_CODE = '4'
const PIECE_UNIT_CODE = '2'

/**
 * Amount and unit are both plain text, so swapped arguments would still compile: walnuts pass '2'
 * and `PIECE_UNIT_CODE`, which is '2' as well. Pass both or neither, because an amount alone would
 * be stored with an empty unit.
 */
function createDailyFood(foodName: string, description: string, amount = '', unit = ''): DietaryFood {
  return { foodName, frequency: '每日', amount, unit, description }
}

/** Built-in advice, used until the product catalogue is downloaded. */
export const dietaryConfig: DietaryAdvice[] = [
  {
    value: 'hypertension',
    text: '高血压',
    foods: [
      createDailyFood('低盐饮食', '全天食盐不超过5克，少吃咸菜、腊肉和酱料。', '5', GRAM_UNIT_CODE),
      createDailyFood('芹菜', '焯水后凉拌或清炒，富含钾和膳食纤维。', '100', GRAM_UNIT_CODE),
      createDailyFood('黑木耳', '按干品计量，泡发后煮熟食用；有出血倾向者少吃。', '10', GRAM_UNIT_CODE),
      createDailyFood('山楂', '泡水或煮水饮用，胃酸过多者不宜。', '10', GRAM_UNIT_CODE),
    ],
  },
  {
    value: 'diabetes',
    text: '糖尿病',
    foods: [
      createDailyFood('控糖饮食', '定时定量进餐，主食粗细搭配，不喝含糖饮料。'),
      createDailyFood('燕麦', '代替部分精米白面，选择无糖的原味燕麦。', '50', GRAM_UNIT_CODE),
      createDailyFood('苦瓜', '清炒或凉拌，不能代替降糖药物。', '100', GRAM_UNIT_CODE),
      createDailyFood('山药', '蒸熟食用，同时相应减少主食。', '100', GRAM_UNIT_CODE),
    ],
  },
  {
    value: 'hyperlipidemia',
    text: '高血脂',
    foods: [
      createDailyFood(
        '低脂饮食',
        '全天烹调油不超过25克，少吃肥肉、动物内脏和油炸食品。',
        '25',
        GRAM_UNIT_CODE,
      ),
      createDailyFood('燕麦', '煮粥食用，所含膳食纤维有助于降低胆固醇。', '50', GRAM_UNIT_CODE),
      createDailyFood('核桃', '原味食用，热量较高，不宜多吃。', '2', PIECE_UNIT_CODE),
    ],
  },
  {
    value: 'gout',
    text: '痛风',
    foods: [
      createDailyFood('低嘌呤饮食', '不吃动物内脏和浓肉汤，少吃海鲜，不饮酒，多喝水。'),
      createDailyFood('冬瓜', '煮汤或清炒，嘌呤含量低，汤中少放盐。', '200', GRAM_UNIT_CODE),
      createDailyFood('樱桃', '洗净鲜食，血糖高者减量。', '10', PIECE_UNIT_CODE),
    ],
  },
  {
    value: 'copd',
    text: 'COPD',
    foods: [
      createDailyFood('高蛋白饮食', '少量多餐，选择易消化、有营养的食物，避免吃得过饱。'),
      createDailyFood('鸡蛋', '煮熟食用，补充优质蛋白质。', '1', PIECE_UNIT_CODE),
      createDailyFood('百合', '煮粥或煮汤食用，腹泻时不宜。', '20', GRAM_UNIT_CODE),
    ],
  },
]
