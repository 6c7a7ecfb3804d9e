import { createOptions, type OptionItem } from './option'

const FAMILY_HISTORY_DISEASES = [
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

function createFamilyHistoryOptions(relativeCode: string): OptionItem[] {
  return createOptions(...FAMILY_HISTORY_DISEASES.map((disease) => `${relativeCode}${disease}` as const))
}

/**
 * The first two digits of a code are the type of history, such as "03" for operations. Only the built-in drug allergies
 * have codes without this prefix.
 */
export const medicalHistoryOptions = {
  /** Past illnesses. */
  sfJwsList: createOptions('0201 无', '02 有'),
  presurgery: createOptions('0301 无', '0302 有'),
  pretransfusion: createOptions('0401 无', '0402 有'),
  geneticdisease: createOptions('0501 无', '0502 有'),
  /** Past injuries. */
  pretrauma: createOptions('0601 无', '0602 有'),
  /** Diseases of the father. */
  sffatherList: createFamilyHistoryOptions('07'),
  /** Diseases of the mother. */
  sfmotherList: createFamilyHistoryOptions('08'),
  /** Diseases of brothers and sisters. */
  sfbrothersList: createFamilyHistoryOptions('09'),
  /** Diseases of the children. */
  sfchildrenList: createFamilyHistoryOptions('10'),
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
