/** The mMRC scale of breathlessness, in the server's version or the default one. */
import { isRecord, toRecords, toText } from '@/common/values'
import type { SetOptions } from '@/config/types'
import type { Questionnaire } from '@/forms/questions/questionnaire'

interface MmrcGrade {
  score: number
  description: string
}

/**
 * Here the description says what the score means, whereas a grade's description is the text of the
 * answer.
 */
interface ScoreInterpretation extends MmrcGrade {
  severity: string
}

/**
 * The score is the index, so 0 is green and 4 is red. Scores outside 0 to 4 are shown in grey.
 */
const SCORE_COLORS = ['#4CAF50', '#8BC34A', '#FFEB3B', '#FF9800', '#F44336']

/**
 * Builds a scale with a single question, whose answer is at the same time the total. Each
 * interpretation therefore becomes a band for exactly one score: score 2 gives a band from 2 to 2.
 */
const createScaleFromGrades = (
  title: string,
  footer: string,
  grades: readonly MmrcGrade[],
  interpretations: readonly ScoreInterpretation[],
): Questionnaire => ({
  title,
  footer,
  unit: '级',
  questions: [
    {
      key: 'mmrc',
      title,
      options: grades.map(({ score, description }) => ({ score, text: `${score}级 ${description}` })),
    },
  ],
  bands: interpretations.map(({ score, description, severity }) => ({
    from: Number(score),
    to: Number(score),
    text: description,
    severity,
    color: SCORE_COLORS[score] ?? '#999',
  })),
})

/** Each grade's description, its severity, and when the breathlessness occurs. */
// biome-ignore format: a table reads best with a line for each grade
const DEFAULT_MMRC_GRADES = [
  ['除剧烈运动外，不会出现呼吸困难', '无呼吸困难', '仅在剧烈运动时出现'],
  ['在平地快走或爬小坡时出现呼吸困难', '轻度呼吸困难', '快走或爬坡时出现'],
  ['由于呼吸困难，在平地行走时比同龄人慢，或需要停下来呼吸', '中度呼吸困难', '平地行走受限'],
  ['在平地行走100米或几分钟后需要停下来呼吸', '中重度呼吸困难', '短距离行走受限'],
  ['由于严重呼吸困难，无法离开房间，或在穿衣脱衣时出现呼吸困难', '重度呼吸困难', '日常活动严重受限'],
] as const

/**
 * A row's position is its grade, from 0 to 4. The first text becomes the answer option, the other
 * two the band, so grade 2 is explained with 平地行走受限.
 */
const DEFAULT_MMRC_SCALE = createScaleFromGrades(
  '改良版英国医学研究委员会呼吸困难量表（mMRC）',
  'mMRC呼吸困难等级：',
  DEFAULT_MMRC_GRADES.map(([description], score) => ({ score, description })),
  DEFAULT_MMRC_GRADES.map(([, severity, description], score) => ({ score, severity, description })),
)

/**
 * Settings without a scale give the default one silently. A scale without usable grades does so
 * with a warning, and its titles and interpretations are then ignored too.
 */
export function createMmrcScale({ mMRCDyspneaScale: serverScale }: SetOptions): Questionnaire {
  if (!isRecord(serverScale)) return DEFAULT_MMRC_SCALE
  const { question, pageTitle, footerTitle, scoreInterpretation } = serverScale
  // Entries that aren't objects, such as null, are left out, so the remaining grades can still be
  // used.
  const grades = toRecords<MmrcGrade>(isRecord(question) && question.options)
  if (!grades.length) {
    console.warn('mMRC config missing question, using default')
    return DEFAULT_MMRC_SCALE
  }
  // Missing interpretations don't discard the server's grades. The scale then has options but no
  // bands.
  const interpretations = toRecords<ScoreInterpretation>(
    isRecord(scoreInterpretation) && scoreInterpretation.levels,
  )
  return createScaleFromGrades(toText(pageTitle), toText(footerTitle), grades, interpretations)
}
