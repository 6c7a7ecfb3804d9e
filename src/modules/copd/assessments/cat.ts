/** The COPD assessment test (CAT), in the server's version or the default one. */
import { isRecord, toRecords } from '@/common/values'
import { getServerQuestionnaire } from '@/config/questionnaires'
import type { SetOptions } from '@/config/types'
import type { Question, Questionnaire } from '@/forms/questions/questionnaire'

/**
 * The check below also requires an id, but the answer's key comes from the question's position,
 * not from that id.
 */
interface ServerQuestion {
  leftDescription: string
  rightDescription: string
  scoreOptions: readonly { score: number; description: string }[]
}

interface ServerQuestionnaire {
  pageTitle: string
  footerTitle: string
  questions: readonly ServerQuestion[]
  /**
   * Left as unknown because the validation doesn't look at it. It is examined only when the bands
   * are built.
   */
  scoreRange?: unknown
}

interface ServerScoreRange {
  /** Such as "11-20". */
  range: string
  description: string
  severity: string
  color: string
}

/**
 * The expected sizes of a server's questionnaire. Other sizes lead to a warning, not to the
 * default questions.
 */
const CAT_QUESTION_COUNT = 8
const SCORES_PER_QUESTION = 6

/**
 * The number becomes part of the key under which the answer is stored, so the first question is
 * cat1. Changing the order of questions would attach stored answers to other questions.
 */
const createCatQuestion = (
  number: number,
  lowestText: string,
  highestText: string,
  answers: readonly { score: number; description: string }[],
): Question => ({
  key: `cat${number}`,
  title: `${lowestText} - ${highestText}`,
  ends: [lowestText, highestText],
  options: answers.map(({ score, description }) => ({ score, text: `${score} ${description}` })),
})

/**
 * Each row has the text for the lowest score, the one for the highest, and six labels separated by
 * spaces. A label's position is its score, from 0 to 5, so a label can't contain a space itself.
 */
const DEFAULT_CAT_TEXTS = [
  ['我从不咳嗽', '我总是咳嗽', '从不 很少 有时 经常 频繁 总是'],
  ['我胸部没有痰', '我胸部全是痰', '没有 很少 有些 较多 很多 全是'],
  ['我胸部一点不闷', '我胸部非常闷', '不闷 轻微 有些 较闷 很闷 非常闷'],
  [
    '爬坡或爬一层楼梯时我不气短',
    '爬坡或爬一层楼梯时我很气短',
    '不气短 轻微气短 有些气短 较气短 很气短 非常气短',
  ],
  ['在家做事不受限制', '在家做事完全受限制', '不受限 轻微受限 有些受限 较受限 很受限 完全受限'],
  [
    '尽管有肺部疾病，我仍有信心离开家',
    '由于肺部疾病，我没有信心离开家',
    '很有信心 有信心 有些担心 较担心 很担心 没有信心',
  ],
  ['我睡得很熟', '由于肺部疾病，我睡不着', '睡得很熟 睡得较好 有些影响 较难入睡 很难入睡 睡不着'],
  ['我精力充沛', '我一点精力都没有', '精力充沛 精力较好 有些疲劳 较疲劳 很疲劳 没有精力'],
] as const

/**
 * The bands cover each whole total from 0 to 40, which is 8 questions with at most 5 points each.
 */
const DEFAULT_CAT_QUESTIONNAIRE: Questionnaire = {
  title: 'CAT评估测试（慢阻肺评估测试）',
  footer: 'CAT评估问卷总分：',
  questions: DEFAULT_CAT_TEXTS.map(([lowestText, highestText, answers], index) =>
    createCatQuestion(
      index + 1,
      lowestText,
      highestText,
      answers.split(' ').map((description, score) => ({ score, description })),
    ),
  ),
  bands: [
    { from: 0, to: 10, text: '轻微影响', severity: '轻度', color: '#4CAF50' },
    { from: 11, to: 20, text: '中等影响', severity: '中度', color: '#FFEB3B' },
    { from: 21, to: 30, text: '严重影响', severity: '重度', color: '#FF9800' },
    { from: 31, to: 40, text: '极严重影响', severity: '极重度', color: '#F44336' },
  ],
}

/** Returns why the question can't be used, or undefined. An unexpected number of scores is only logged. */
function findQuestionError(question: unknown, number: number): string | undefined {
  // Anything that isn't an object is treated as an empty one, and so is reported as lacking
  // required fields.
  const { id, leftDescription, rightDescription, scoreOptions } = isRecord(question) ? question : {}
  if (!id || !leftDescription || !rightDescription) return `问题${number}缺少必要字段`
  if (!Array.isArray(scoreOptions)) return `问题${number}缺少评分选项`
  if (scoreOptions.length !== SCORES_PER_QUESTION) {
    console.warn(
      `问题${number}评分选项数量不正确，期望${SCORES_PER_QUESTION}个，实际${scoreOptions.length}个`,
    )
  }
  // A score has to be a real number: the text '0' is rejected, while the number 0 passes. An empty
  // description is rejected as well.
  const invalidIndex = scoreOptions.findIndex(
    (option) => !isRecord(option) || typeof option.score !== 'number' || !option.description,
  )
  return invalidIndex < 0 ? undefined : `问题${number}评分选项${invalidIndex + 1}格式不正确`
}

/**
 * Vouches for the questions only. The titles aren't checked, although the type declares them as
 * texts.
 */
function isValidQuestionnaire(questionnaire: unknown): questionnaire is ServerQuestionnaire {
  if (!isRecord(questionnaire) || !Array.isArray(questionnaire.questions)) return false
  const { questions } = questionnaire
  if (questions.length !== CAT_QUESTION_COUNT) {
    console.warn(`CAT问卷问题数量不正确，期望${CAT_QUESTION_COUNT}个，实际${questions.length}个`)
  }
  // Stops at the first question that can't be used, so only its error is logged.
  for (const [index, question] of questions.entries()) {
    const errorMessage = findQuestionError(question, index + 1)
    if (errorMessage) {
      console.warn(errorMessage)
      return false
    }
  }
  return true
}

/**
 * "11-20" becomes from 11 and to 20. A range without a hyphen, such as "40", has NaN as its upper
 * end, and a part that isn't numeric becomes NaN too.
 */
function toScoreBand({ range, description: text, severity, color }: ServerScoreRange) {
  const [from = Number.NaN, to = Number.NaN] = String(range).split('-').map(Number)
  return { from, to, text, severity, color }
}

/**
 * The server's version is taken as a whole or not at all: one invalid question also discards its
 * titles and bands. Missing settings give the default silently, invalid ones with a warning.
 */
export function createCatQuestionnaire(settings: SetOptions): Questionnaire {
  const serverQuestionnaire = getServerQuestionnaire(settings, 'catAssessmentQuestionnaire')
  if (!serverQuestionnaire) return DEFAULT_CAT_QUESTIONNAIRE
  if (!isValidQuestionnaire(serverQuestionnaire)) {
    console.warn('缓存的CAT评估问卷配置格式不正确，使用默认配置')
    return DEFAULT_CAT_QUESTIONNAIRE
  }
  // The default bands aren't used to fill a gap here. A valid questionnaire without
  // scoreRange.levels gets no bands, so its totals have no description.
  const { pageTitle: title, footerTitle: footer, questions, scoreRange } = serverQuestionnaire
  return {
    title,
    footer,
    questions: questions.map(({ leftDescription, rightDescription, scoreOptions }, index) =>
      createCatQuestion(index + 1, leftDescription, rightDescription, scoreOptions),
    ),
    bands: toRecords<ServerScoreRange>(isRecord(scoreRange) && scoreRange.levels).map(toScoreBand),
  }
}
