/** The CAT, by which residents tell how COPD affects them. The server can send a wording of its own. */
import { isBlank, isRecord, recordsOf } from '@/common/values'
import { sentQuestionnaire } from '@/config/questionnaires'
import type { SetOptions } from '@/config/types'

interface Question {
  id: string | number
  /** What the lowest score says, and the highest one. */
  leftDescription: string
  rightDescription: string
  scoreOptions: readonly { score: number; description: string }[]
}

interface ImpactLevel {
  /** "11-20" */
  range: string
  description: string
  severity: string
  color: string
}

export interface CatQuestionnaire {
  pageTitle: string
  /** Stands before the total. */
  footerTitle: string
  questions: readonly Question[]
  scoreRange?: { levels?: readonly ImpactLevel[] }
}

const QUESTIONS = 8
const SCORES = 6

const question = (
  id: number,
  leftDescription: string,
  rightDescription: string,
  descriptions: string,
): Question => ({
  id,
  leftDescription,
  rightDescription,
  scoreOptions: descriptions.split(' ').map((description, score) => ({ score, description })),
})

// biome-ignore format: a table reads best with a line for each question
const USUAL: CatQuestionnaire = {
  pageTitle: 'CAT评估测试（慢阻肺评估测试）',
  footerTitle: 'CAT评估问卷总分：',
  questions: [
    question(1, '我从不咳嗽', '我总是咳嗽', '从不 很少 有时 经常 频繁 总是'),
    question(2, '我胸部没有痰', '我胸部全是痰', '没有 很少 有些 较多 很多 全是'),
    question(3, '我胸部一点不闷', '我胸部非常闷', '不闷 轻微 有些 较闷 很闷 非常闷'),
    question(4, '爬坡或爬一层楼梯时我不气短', '爬坡或爬一层楼梯时我很气短', '不气短 轻微气短 有些气短 较气短 很气短 非常气短'),
    question(5, '在家做事不受限制', '在家做事完全受限制', '不受限 轻微受限 有些受限 较受限 很受限 完全受限'),
    question(6, '尽管有肺部疾病，我仍有信心离开家', '由于肺部疾病，我没有信心离开家', '很有信心 有信心 有些担心 较担心 很担心 没有信心'),
    question(7, '我睡得很熟', '由于肺部疾病，我睡不着', '睡得很熟 睡得较好 有些影响 较难入睡 很难入睡 睡不着'),
    question(8, '我精力充沛', '我一点精力都没有', '精力充沛 精力较好 有些疲劳 较疲劳 很疲劳 没有精力'),
  ],
  scoreRange: {
    levels: [
      { range: '0-10', description: '轻微影响', severity: '轻度', color: '#4CAF50' },
      { range: '11-20', description: '中等影响', severity: '中度', color: '#FFEB3B' },
      { range: '21-30', description: '严重影响', severity: '重度', color: '#FF9800' },
      { range: '31-40', description: '极严重影响', severity: '极重度', color: '#F44336' },
    ],
  },
}

/** Why a question can't be asked, if it can't. Other numbers of questions and scores are only noted. */
function faultOf(asked: unknown, number: number): string | undefined {
  const { id, leftDescription, rightDescription, scoreOptions } = isRecord(asked) ? asked : {}
  if (!id || !leftDescription || !rightDescription) return `问题${number}缺少必要字段`
  if (!Array.isArray(scoreOptions)) return `问题${number}缺少评分选项`
  if (scoreOptions.length !== SCORES) {
    console.warn(`问题${number}评分选项数量不正确，期望${SCORES}个，实际${scoreOptions.length}个`)
  }
  const wrong = scoreOptions.findIndex(
    (option) => !isRecord(option) || typeof option.score !== 'number' || !option.description,
  )
  return wrong < 0 ? undefined : `问题${number}评分选项${wrong + 1}格式不正确`
}

function isUsable(sent: unknown): sent is CatQuestionnaire {
  if (!isRecord(sent) || !Array.isArray(sent.questions)) return false
  const { questions } = sent
  if (questions.length !== QUESTIONS) {
    console.warn(`CAT问卷问题数量不正确，期望${QUESTIONS}个，实际${questions.length}个`)
  }
  for (const [index, asked] of questions.entries()) {
    const fault = faultOf(asked, index + 1)
    if (fault) {
      console.warn(fault)
      return false
    }
  }
  return true
}

export function catQuestionnaire(settings: SetOptions): CatQuestionnaire {
  const sent = sentQuestionnaire(settings, 'catAssessmentQuestionnaire')
  if (!sent) return USUAL
  if (isUsable(sent)) return sent
  console.warn('缓存的CAT评估问卷配置格式不正确，使用默认配置')
  return USUAL
}

export type CatAnswer = number | ''

/** Records hold numbers or texts. */
export const toAnswer = (value: unknown): CatAnswer =>
  isBlank(value) || Number.isNaN(Number(value)) ? '' : Number(value)

export const catTotal = (answers: readonly CatAnswer[]): number =>
  answers.reduce<number>((sum, answer) => sum + Number(answer), 0)

/** None for a total that no level covers. */
export const impactLevel = ({ scoreRange }: CatQuestionnaire, total: number): ImpactLevel | undefined =>
  recordsOf<ImpactLevel>(scoreRange?.levels).find(({ range }) => {
    const [low = Number.NaN, high = Number.NaN] = String(range).split('-').map(Number)
    return low <= total && total <= high
  })
