/** The mMRC scale of breathlessness. The server can send a wording of its own. */
import { isRecord, recordsOf } from '@/common/values'
import type { SetOptions } from '@/config/types'

interface Grade {
  score: number
  description: string
}

interface Interpretation extends Grade {
  severity: string
}

export interface MmrcScale {
  pageTitle: string
  /** Stands before the chosen grade. */
  footerTitle: string
  question: { options: readonly Grade[] }
  scoreInterpretation?: { levels?: readonly Interpretation[] }
}

// biome-ignore format: a table reads best with a line for each grade
const GRADES = [
  ['除剧烈运动外，不会出现呼吸困难', '无呼吸困难', '仅在剧烈运动时出现'],
  ['在平地快走或爬小坡时出现呼吸困难', '轻度呼吸困难', '快走或爬坡时出现'],
  ['由于呼吸困难，在平地行走时比同龄人慢，或需要停下来呼吸', '中度呼吸困难', '平地行走受限'],
  ['在平地行走100米或几分钟后需要停下来呼吸', '中重度呼吸困难', '短距离行走受限'],
  ['由于严重呼吸困难，无法离开房间，或在穿衣脱衣时出现呼吸困难', '重度呼吸困难', '日常活动严重受限'],
] as const

const USUAL: MmrcScale = {
  pageTitle: '改良版英国医学研究委员会呼吸困难量表（mMRC）',
  footerTitle: 'mMRC呼吸困难等级：',
  question: { options: GRADES.map(([description], score) => ({ score, description })) },
  scoreInterpretation: {
    levels: GRADES.map(([, severity, description], score) => ({ score, severity, description })),
  },
}

const COLORS = ['#4CAF50', '#8BC34A', '#FFEB3B', '#FF9800', '#F44336']

export const gradeColor = (grade: unknown): string => COLORS[Number(grade)] ?? '#999'

export function mmrcScale({ mMRCDyspneaScale: sent }: SetOptions): MmrcScale {
  if (!sent) return USUAL
  const options = isRecord(sent) && isRecord(sent.question) ? recordsOf<Grade>(sent.question.options) : []
  if (options.length) return { ...(sent as object as MmrcScale), question: { options } }
  console.warn('mMRC config missing question, using default')
  return USUAL
}

export const interpretationOf = (
  { scoreInterpretation }: MmrcScale,
  grade: string,
): Interpretation | undefined =>
  recordsOf<Interpretation>(scoreInterpretation?.levels).find(({ score }) => String(score) === grade)
