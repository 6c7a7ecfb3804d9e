import { partten } from '@/dictionary'
import { DICTIONARY_OPTION_LISTS } from '@/dictionary/mapping'
import { createOptions, type OptionItem } from '@/dictionary/options/option'
import { createServerId } from './random'
import { servicePackages } from './service-packages'

const NO_YES_OPTIONS = createOptions('1 无', '2 有')

/** Options that differ from the application's own, or that it lacks. */
const SERVER_OPTIONS: Record<string, OptionItem[]> = {
  sex: createOptions('0 未知的性别', '1 男', '2 女', '9 未说明的性别'),
  hyptens_symptoms: createOptions(
    '9 无症状',
    '1 头痛头晕',
    '2 恶心呕吐',
    '3 眼花耳鸣',
    '4 呼吸困难',
    '5 心悸胸闷',
    '6 鼻衄出血不止',
    '7 四肢发麻',
    '8 下肢水肿',
    '10 其他',
  ),
  drugallergy_his: createOptions('0101 无', '0102 青霉素', '0103 磺胺', '0104 链霉素', '0109 其他'),
  drk_info_is_abs_year: createOptions('1 是', '2 否'),
  lung_chst: createOptions('1 否', '2 是'),
  heart_murmur: NO_YES_OPTIONS,
  abdominal_tenderness: NO_YES_OPTIONS,
  abdominal_mass: NO_YES_OPTIONS,
  abdominal_hepatomegaly: NO_YES_OPTIONS,
  abdominal_splen: NO_YES_OPTIONS,
  abdominal_mb_voice: NO_YES_OPTIONS,
  symptoms: partten.zzList.map(({ value, text }) => ({ value: value.padStart(2, '0'), text })),
  factors_exposure_history_any_harm: NO_YES_OPTIONS,
  OtherSystemicDiseases: createOptions('1 未发现', '2 其他'),
  health_guide: createOptions(
    '1 纳入慢性病患者健康管理',
    '2 建议复查',
    '3 建议转诊',
    '4 合理膳食',
    '5 适量运动',
    '6 其他',
  ),
  risk_control: createOptions(
    '1 戒烟',
    '2 健康饮酒',
    '3 饮食',
    '4 锻炼',
    '5 减体重',
    '6 建议接种疫苗',
    '7 其他',
  ),
  ip: createOptions('10.20.0.11 卫生院体检一体机', '10.20.0.12 巡回体检车'),
  pre_illness: createOptions(
    '0202 高血压',
    '0203 糖尿病',
    '0204 慢性阻塞性肺疾病',
    '0206 恶性肿瘤',
    '0207 脑卒中',
    '0208 严重精神障碍',
    '0209 结核病',
    '0210 肝炎',
    '0213 冠心病',
    '0299 其他',
  ),
  pre_surgery: createOptions('0301 无', '0302 有'),
  pre_trauma: createOptions('0601 无', '0602 有'),
  pre_transfusion: createOptions('0401 无', '0402 有'),
  poverty_type: createOptions('1 贫困户', '2 监测户', '3 普通户'),
  signing_status: createOptions('1 未续约', '2 已续约', '3 已解约'),
  spec_pop_class: [
    ...servicePackages.map(({ popClass, popClassName }) => ({ value: popClass, text: popClassName })),
    { value: '09', text: '残疾人' },
  ],
}

/** Characters that lists show beside a resident's name, by population class. */
const POPULATION_CLASS_BADGES: Record<string, string> = {
  '02': '老',
  '05': '高',
  '06': '糖',
  '09': '残',
  '15': '阻',
}

/**
 * The application's own options, by the code of the dictionary that replaces them. If a dictionary replaces two lists,
 * it gets the options of the first.
 */
const applicationOptions = Object.fromEntries(
  DICTIONARY_OPTION_LISTS.toReversed().map(([code, list, order]) => [
    code,
    order ? partten[list].toReversed() : partten[list],
  ]),
)

/** Drug types by disease. If a disease has none, its own entry serves as the type. */
const DRUG_TYPES: Record<string, string[]> = {
  '1 高血压': [
    '11 钙拮抗剂',
    '12 ACEI',
    '13 ARB',
    '14 利尿剂',
    '15 β阻滞剂',
    '16 复方制剂',
    '17 中枢交感抑制剂',
    '18 α阻滞剂',
    '19 α+β阻滞剂',
    '10 其他',
  ],
  '2 糖尿病': [
    '21 磺脲类',
    '22 双胍类',
    '23 α–葡萄糖苷酶抑制剂',
    '24 胰岛素增敏剂',
    '25 非磺酰脲类促胰岛素分泌剂',
    '26 胰岛素类',
    '27 中药',
    '28 其他',
  ],
  '31 结核病': [],
  '41 精神障碍': [],
  '6 慢阻肺': ['61 吸入', '62 口服', '63 雾化', '64 输液'],
  '51 其他': [],
}

const createDrugTypeEntry = (name: string, sort: number, parentId: string) => {
  const [dictKey = '', dictValue = ''] = name.split(' ')
  return {
    id: createServerId(`drug type ${name}`),
    parentId,
    code: DRUG_TYPES_CODE,
    dictKey,
    dictValue,
    remark: '',
    sort,
  }
}

const DRUG_TYPES_CODE = 'app_medicine_type'

const drugTypeDictionary = {
  code: DRUG_TYPES_CODE,
  children: Object.entries(DRUG_TYPES).map(([name, types], i) => {
    const diseaseEntry = createDrugTypeEntry(name, i + 1, '0')
    return {
      ...diseaseEntry,
      children: types.map((type, j) => createDrugTypeEntry(type, j + 1, diseaseEntry.id)),
    }
  }),
}

const optionDictionaries = Object.entries({ ...applicationOptions, ...SERVER_OPTIONS }).map(
  ([code, options]) => ({
    code,
    children: options.map(({ value, text }, i) => ({
      code,
      dictKey: value,
      dictValue: text,
      remark: (code === 'spec_pop_class' && POPULATION_CLASS_BADGES[value]) || '',
      sort: i + 1,
    })),
  }),
)

export const dictionaries = [...optionDictionaries, drugTypeDictionary]
