import { drugLibrary } from './drugs'
import { regionList, villages } from './places'
import { createServerId } from './random'
import { doctors } from './staff'

interface DietPlan {
  diseaseType: string
  diseaseName: string
  symptom: string
  content: string
  dose: string
  times: string
  memo: string
}

const DIET_PLANS: DietPlan[] = [
  {
    diseaseType: '05',
    diseaseName: '高血压',
    symptom: '头晕头胀',
    content: '山楂决明子茶',
    dose: '15克',
    times: '每日1次',
    memo: '沸水冲泡，代茶饮。',
  },
  {
    diseaseType: '05',
    diseaseName: '高血压',
    symptom: '烦躁易怒',
    content: '菊花枸杞茶',
    dose: '10克',
    times: '每日1次',
    memo: '饭后饮用，脾胃虚寒者少饮。',
  },
  {
    diseaseType: '06',
    diseaseName: '糖尿病',
    symptom: '口渴多饮',
    content: '山药薏米粥',
    dose: '60克',
    times: '每日1次',
    memo: '代替一部分主食，不加糖。',
  },
  {
    diseaseType: '15',
    diseaseName: '慢阻肺',
    symptom: '咳嗽痰多',
    content: '百合杏仁羹',
    dose: '30克',
    times: '每日1次',
    memo: '小火炖煮，温服。',
  },
]

/** Creates the list of fields that count for a form's completeness. An item looks like "blood_sugar 血糖". */
const createCompletenessFields = (entryFrom: string, ...fieldDefinitions: string[]) =>
  fieldDefinitions.map((fieldDefinition) => {
    const [attributeCode = '', attributeName = ''] = fieldDefinition.split(' ')
    return {
      id: createServerId(`entry ${entryFrom} ${fieldDefinition}`),
      entryFrom,
      attributeCode,
      attributeName,
    }
  })

export const systemData = {
  medicalLibraryList: drugLibrary,
  doctorList: doctors,
  townsVillagesList: villages.map(({ code, name, ...village }) => village),
  regionList,
  hyptensEntrySetList: createCompletenessFields(
    '1',
    'systolic_press 收缩压',
    'diastolic_press 舒张压',
    'rate 心率',
    'weight 体重',
  ),
  diabatesEntrySetList: createCompletenessFields(
    '1',
    'fas_bd_glu_mg 空腹血糖',
    'blood_pressure 血压',
    'current_weight 体重',
  ),
  checklstEntrySetList: [
    ...createCompletenessFields(
      '1',
      'height 身高',
      'weight 体重',
      'systolic_press 收缩压',
      'blood_sugar_value 血糖',
    ),
    ...createCompletenessFields('2', 'remark 备注'),
  ],
  tcmSetList: DIET_PLANS.map((plan) => ({
    id: createServerId(`diet plan ${plan.content}`),
    diseaseType: plan.diseaseType,
    diseaseName: plan.diseaseName,
    remark: plan.memo,
    data: JSON.stringify(plan),
  })),
}
