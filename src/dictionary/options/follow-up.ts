import { createOptions } from './option'

/** Options that several kinds of visits share. */
export const followUpOptions = {
  /** Whether the visit took place at the clinic, at home or by phone. */
  sfTypeList: createOptions('1 门诊', '2 家庭', '3 电话'),
  /** Whether visits continue after this one. */
  sfValueList: createOptions('1 继续随访', '2 暂时失访', '3 终止管理'),
  /** Reason why the resident wasn't met or visits have ended. */
  sfCauseList: createOptions('1 死亡', '2 迁出', '3 失访', '4 拒绝', '99 其他'),
  /** Psychological adjustment, also used for compliance with advice. */
  xinliStatusList: createOptions('1 良好', '2 一般', '3 差'),
  /** Visit class: how well the disease is controlled. */
  sfTTypeList: createOptions('1 控制满意', '2 控制不满意', '3 不良反应', '4 并发症'),
  /** Risk level. */
  sfRankList: createOptions('1 低危', '2 中危', '3 高危'),
  /** Whether the type of the disease has changed. */
  sfTrList: createOptions('y 是', 'n 否'),
  /** Advice of traditional Chinese medicine. */
  healthGuide: createOptions('1 情志调摄', '2 饮食调养', '3 起居调摄', '4 运动保健', '5 穴位保健', '6 其他'),
}
