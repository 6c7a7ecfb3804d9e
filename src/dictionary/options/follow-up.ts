import { createOptions } from './option'

/** What the follow-up visits of all chronic diseases ask. */
export const followUpOptions = {
  /** How the visit took place. */
  sfTypeList: createOptions('1 门诊', '2 家庭', '3 电话'),
  /** What follows from the visit. */
  sfValueList: createOptions('1 继续随访', '2 暂时失访', '3 终止管理'),
  /** Why a resident is no longer visited. */
  sfCauseList: createOptions('1 死亡', '2 迁出', '3 失访', '4 拒绝', '99 其他'),
  /** Psychological adjustment, and how well advice is followed. */
  xinliStatusList: createOptions('1 良好', '2 一般', '3 差'),
  /** How well the disease is under control. */
  sfTTypeList: createOptions('1 控制满意', '2 控制不满意', '3 不良反应', '4 并发症'),
  /** Risk level. */
  sfRankList: createOptions('1 低危', '2 中危', '3 高危'),
  /** Has the disease changed its type? */
  sfTrList: createOptions('y 是', 'n 否'),
  /** Health advice of traditional medicine, which also goes with a constitution. */
  healthGuide: createOptions('1 情志调摄', '2 饮食调养', '3 起居调摄', '4 运动保健', '5 穴位保健', '6 其他'),
}
