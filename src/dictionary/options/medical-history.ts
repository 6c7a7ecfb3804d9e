import { createOptions, type OptionItem } from './option'

const RELATIVES_DISEASES = [
  '01 无',
  '02 高血压',
  '03 糖尿病',
  '04 冠心病',
  '05 慢性阻塞性肺疾病',
  '06 恶性肿瘤',
  '07 脑卒中',
  '08 严重精神障碍',
  '09 结核病',
  '10 肝炎',
  '11 先天畸形',
  '99 其他',
] as const

function relativesHistory(relative: string): OptionItem[] {
  return createOptions(...RELATIVES_DISEASES.map((disease) => `${relative}${disease}` as const))
}

/** The first two digits of a code tell the kind of history, so all of them can share one table of records. */
export const medicalHistoryOptions = {
  /** Past illness. */
  sfJwsList: createOptions('0201 无', '02 有'),
  /** Past surgery. */
  presurgery: createOptions('0301 无', '0302 有'),
  /** Past transfusion. */
  pretransfusion: createOptions('0401 无', '0402 有'),
  /** Genetic disease. */
  geneticdisease: createOptions('0501 无', '0502 有'),
  /** Past injury. */
  pretrauma: createOptions('0601 无', '0602 有'),
  /** Diseases of the father. */
  sffatherList: relativesHistory('07'),
  /** Diseases of the mother. */
  sfmotherList: relativesHistory('08'),
  /** Diseases of brothers and sisters. */
  sfbrothersList: relativesHistory('09'),
  /** Diseases of the children. */
  sfchildrenList: relativesHistory('10'),
  /** Disability. */
  sfLackList: createOptions(
    '1101 无残疾',
    '1102 视力残疾',
    '1103 听力残疾',
    '1104 言语残疾',
    '1105 肢体残疾',
    '1106 智力残疾',
    '1107 精神残疾',
    '1199 其他残疾',
  ),
  /** Exposure to harmful substances. */
  sfExposeList: createOptions('1201 无', '1202 化学品', '1203 毒物', '1204 射线'),
  /** Drug allergies. */
  sfAllergyList: createOptions('1 无', '2 青霉素', '3 磺胺', '4 链霉素', '5 其他'),
}
