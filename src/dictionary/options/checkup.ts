import { createOptions, placeholderOptions } from './option'

/** Options for the health check-up of elderly residents, except the physical examination. */
export const checkupOptions = {
  /** Symptoms. */
  zzList: createOptions(
    '1 无症状',
    '2 头疼',
    '3 头晕',
    '4 心悸',
    '5 胸闷',
    '6 胸痛',
    '7 慢性咳嗽',
    '8 咳痰',
    '9 呼吸困难',
    '10 多饮',
    '11 多尿',
    '12 体重下降',
    '13 乏力',
    '14 关节肿痛',
    '15 视力模糊',
    '16 手脚麻木',
    '17 尿急',
    '18 尿痛',
    '19 便秘',
    '20 腹泻',
    '21 恶心呕吐',
    '22 眼花',
    '23 耳鸣',
    '24 乳房胀痛',
    '25 其他',
  ),
  /** The resident's own assessment of their health. */
  healthZwPgList: createOptions('1 满意', '2 基本满意', '3 说不清楚', '4 不太满意', '5 不满意'),
  /** Result of the cognitive and emotional screening. */
  oldMenStatus: createOptions('1 粗筛阴性', '2 粗筛阳性'),
  /** Whether the resident is exposed to harmful factors at work. */
  isHarmStatus: createOptions('1 有', '2 无'),
  /** Whether there is protection against dust. */
  isHarmStatus1: createOptions('1 有', '2 无'),
  /** Whether there is protection against radiation. */
  isHarmStatus2: createOptions('1 有', '2 无'),
  /** Whether there is protection against physical factors. */
  isHarmStatus3: createOptions('1 有', '2 无'),
  /** Whether there is protection against chemicals. */
  isHarmStatus4: createOptions('1 有', '2 无'),
  /** Whether there is protection against other factors. */
  isHarmStatus5: createOptions('1 有', '2 无'),
  /** Cerebrovascular disease. */
  naoxueguanList: createOptions(
    '1 未发现',
    '2 缺血性卒中',
    '3 脑出血',
    '4 蛛网膜下腔出血',
    '5 短暂性脑缺血发作',
    '6 其他',
  ),
  /** Kidney disease. */
  shenzangList: createOptions(
    '1 未发现',
    '2 糖尿病肾病',
    '3 肾功能衰竭',
    '4 急性肾炎',
    '5 慢性肾炎',
    '6 其他',
  ),
  /** Heart disease. */
  xinzangList: createOptions(
    '1 未发现',
    '2 心肌梗塞',
    '3 心绞痛',
    '4 冠状动脉血运重建',
    '5 充血性心力衰竭',
    '6 心前区疼痛',
    '7 其他',
  ),
  /** Vascular disease. */
  xueguanList: createOptions('1 未发现', '2 夹层动脉瘤', '3 动脉闭塞性疾病', '4 其他'),
  /** Eye disease. */
  yanbuList1: createOptions('1 未发现', '2 视网膜出血或渗出', '3 视乳头水肿', '4 白内障', '5 其他'),
  chronicDiseaseList: createOptions(
    '7 未发现',
    '1 高血压',
    '2 糖尿病',
    '3 慢阻肺',
    '4 恶性肿瘤',
    '5 严重精神障碍',
    '6 其他',
  ),
  /** Other diseases of the nervous system. */
  shenjingList: createOptions('1 未发现', '2 其他'),
  otherDiseasesone: createOptions(),
  /** Health guidance. */
  zhidaoList: placeholderOptions,
  /** Risk factors to be controlled. */
  weixianList: placeholderOptions,
}
