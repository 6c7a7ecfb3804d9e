import { createOptions } from './option'

export const diabetesOptions = {
  /** Symptoms of diabetes. */
  tnBzList: createOptions(
    '1 无症状',
    '2 多饮',
    '3 多食',
    '4 多尿',
    '5 视力模糊',
    '6 感染',
    '7 手脚麻木',
    '8 下肢浮肿',
    '9 体重明显下降',
    '99 其他',
  ),
  /** Pulse of the dorsal artery of the foot. */
  sfZbList: createOptions(
    '1 触及正常',
    '2 双侧减弱',
    '3 左侧减弱',
    '4 右侧减弱',
    '5 双侧消失',
    '6 左侧消失',
    '7 右侧消失',
  ),
  /** Type of diabetes at a visit. */
  sfCaseList: createOptions('1 1型糖尿病', '2 2型糖尿病', '3 营养不良型', '5 IGT', '6 IFG', '9 其他'),
  /** Type of diabetes in the special archive. */
  sfTypeCaseList: createOptions('1 1型糖尿病', '2 2型糖尿病', '3 营养不良型', '4 IGT', '5 IFG', '6 其他'),
  /** Family history of diabetes. */
  sfFamilyTList: createOptions('2 无', '1 有', '3 不详'),
  /** Risk factors for diabetes. */
  sfHazardList: createOptions(
    '01 年龄≥40岁',
    '02 年龄≥40岁, 有糖调节受损史',
    '03 超重、肥胖（BMI≥24kg/m2），男性腰围≥90cm，女性腰围≥85cm',
    '04 静坐生活方式',
    '05 一级亲属中有2型糖尿病史',
    '06 有巨大儿（出生体重≥4kg）生产史或妊娠糖尿病史的妇女',
    '07 高血压（收缩压≥140mmHg或舒张压≥90mmHg），或正在接受降压治疗',
    '08 血脂异常{高密度脂蛋白胆固醇（HDL-C）≤0.91mmol/L，甘油三酯≥2.22mmol/L}，或正在接受调脂治疗',
    '09 动脉粥样硬化性心脑血管疾病患者',
    '10 有一过性类固醇糖尿病病史者',
    '11 多囊卵巢综合征（PCOS）患者',
    '12 长期接受抗精神病药物和（或）抗抑郁症药物治疗的患者',
  ),
}
