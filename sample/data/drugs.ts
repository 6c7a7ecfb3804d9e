import { createServerId, type SeededRandom } from './random'
import type { Disease } from './residents'

interface Drug {
  drugName: string
  /** Code in the dictionary "app_medicine_type". */
  medicationType: string
  /** Amount for each intake. */
  dosage: string
  unit: string
  /** Number of intakes a day. */
  time: string
}

const parseDrug = (line: string): Drug => {
  const [medicationType = '', drugName = '', dosage = '', unit = '', time = ''] = line.split(' ')
  return { drugName, medicationType, dosage, unit, time }
}

const DRUGS_BY_DISEASE: Record<Disease | 'other', Drug[]> = {
  hypertension: [
    '11 苯磺酸氨氯地平片 1 片 1',
    '11 硝苯地平控释片 1 片 1',
    '11 非洛地平缓释片 1 片 1',
    '12 马来酸依那普利片 1 片 2',
    '12 卡托普利片 1 片 3',
    '13 缬沙坦胶囊 1 粒 1',
    '13 厄贝沙坦片 1 片 1',
    '14 氢氯噻嗪片 1 片 1',
    '14 吲达帕胺片 1 片 1',
    '15 美托洛尔缓释片 1 片 1',
    '16 复方利血平氨苯蝶啶片 1 片 1',
  ].map(parseDrug),
  diabetes: [
    '22 盐酸二甲双胍片 1 片 3',
    '22 二甲双胍缓释片 2 片 1',
    '21 格列美脲片 1 片 1',
    '21 格列齐特缓释片 1 片 1',
    '23 阿卡波糖片 1 片 3',
    '24 吡格列酮片 1 片 1',
    '25 瑞格列奈片 1 片 3',
    '26 甘精胰岛素注射液 12 单位 1',
  ].map(parseDrug),
  copd: ['61 噻托溴铵粉吸入剂 1 粒 1', '61 布地奈德福莫特罗粉吸入剂 1 支 2', '62 氨茶碱片 1 片 3'].map(
    parseDrug,
  ),
  other: [
    '51 阿托伐他汀钙片 1 片 1',
    '51 阿司匹林肠溶片 1 片 1',
    '51 碳酸钙D3片 1 片 1',
    '51 甲钴胺片 1 片 3',
    '51 布洛芬缓释胶囊 1 粒 2',
    '51 阿莫西林胶囊 2 粒 3',
  ].map(parseDrug),
}

/** Drugs that the application suggests while the doctor types. */
export const drugLibrary = Object.values(DRUGS_BY_DISEASE)
  .flat()
  .map((drug) => ({
    ...drug,
    id: createServerId(`drug ${drug.drugName}`),
    useage: '口服',
    medicTimeUnit: '日',
  }))

/** Codes in the dictionary "comsmpt_unit". */
const UNIT_CODES: Record<string, string> = { 片: '1', 粒: '3', 单位: '8', 支: '9' }

export interface Prescription {
  drugName: string
  medicationType: string
  drugFreq: string
  singleDose: string
  unit: string
}

/** Creates prescriptions of one or two different drugs for the disease. */
export function createPrescriptions(disease: Disease, { int, happens }: SeededRandom): Prescription[] {
  const drugs = DRUGS_BY_DISEASE[disease]
  const firstIndex = int(0, drugs.length - 1)
  const secondIndex = (firstIndex + int(2, drugs.length - 2)) % drugs.length
  return (happens(0.3) ? [firstIndex, secondIndex] : [firstIndex]).map((drugIndex) => {
    const { drugName, medicationType, dosage, unit, time } = drugs[drugIndex]!
    return { drugName, medicationType, drugFreq: time, singleDose: dosage, unit: UNIT_CODES[unit] ?? '1' }
  })
}
