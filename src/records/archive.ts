import { isEmptyFor } from '@/common/emptiness'

/** What makes a resident's archive complete, and how the doctor is told that it is missing. */
const profileLabels = {
  residentName: '居民姓名',
  sex: '性别',
  householderRel: '户主',
  certNumId: '身份证号',
  nation: '民族',
  birthDate: '出生日期',
  residentType: '常住类型',
  phoneNum: '本人电话',
  company: '工作单位',
  contactName: '联系人姓名',
  contactTel: '联系人电话',
  permanentAdd: '户籍地址',
  currentAdd: '现住址',
  eduLevel: '文化程度',
  occupation: '职业',
  marryStat: '婚姻状况',
  bldType: '血型',
  rhBlood: 'RH',
  drugallergyHis: '药物过敏史',
  exposHis: '暴露史',
  paymethCode: '支付方式',
  respDoc: '责任医生',
  createName: '建档人员',
  createInfoTime: '建档日期',
  preIllness: '既往史-疾病',
  preSurgery: '既往史-手术',
  preTrauma: '既往史-外伤',
  disability: '残疾情况',
  preTransfusion: '既往史-输血',
  divisionName: '网格地址',
  geneticDisease: '遗传病史',
}

export const profile = Object.keys(profileLabels)

/** Without a record everything is missing. */
export function getMissingProfileFields(record?: Record<string, unknown> | null): string[] {
  return Object.entries(profileLabels).flatMap(([key, label]) =>
    !record || isEmptyFor.completeness(record[key]) ? [label] : [],
  )
}
