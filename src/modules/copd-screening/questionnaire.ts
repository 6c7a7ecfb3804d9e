/** What is asked to find out who may have COPD, and what the answers add up to. The server can send other questions. */
import { isBlank, isRecord, recordsOf } from '@/common/values'
import { sentQuestionnaire } from '@/config/questionnaires'
import type { SetOptions } from '@/config/types'
import type { FormRecord } from '@/forms/types'

interface Question {
  id: number
  title: string
  options: readonly { text: string; score: number }[]
}

export interface Questionnaire {
  pageTitle?: string
  questions: readonly Question[]
  /** Stands before the total. */
  footerTitle?: string
  /** From this total on the resident needs an examination. */
  scoreThreshold?: number
}

const ask = (id: number, title: string, ...options: [text: string, score: number][]): Question => ({
  id,
  title,
  options: options.map(([text, score]) => ({ text, score })),
})

const AGE = 1
const BODY_MASS = 3

// biome-ignore format: a table reads best with a line for each question
const USUAL: Questionnaire = {
  pageTitle: '这是一份有关您最近呼吸状况和运动能力的问卷，请回答各问题时选择最贴近您实际情况的答案。',
  questions: [
    ask(AGE, '您的年龄？', ['40-49岁', 0], ['50-59岁', 4], ['60-69岁', 8], ['70岁以上', 11]),
    ask(2, '你吸烟总量（包·年）=每天吸烟（包）×吸烟（年）', ['从不吸烟', 0], ['1-14包·年', 2], ['15-30包·年', 4], ['>30包·年', 5]),
    ask(BODY_MASS, '您的体重指数（kg/m²）=体重（公斤）/身高²（米²）', ['<18.5', 7], ['18.5~23.9', 4], ['24~27.9', 1], ['>=28', 0]),
    ask(4, '受凉日时您是否有咳痰？', ['是', 5], ['否', 0]),
    ask(5, '慢平时是否有气促？', ['没有气促', 0], ['在平地连行或跑小坡时感到气促', 3], ['平路正常行走时感觉气促', 6]),
    ask(6, '是主要使用过生物燃料烧饭在的？生物燃料指利用生物体制取的？燃料，比如用玉米、主要秸等。', ['是', 1], ['否', 0]),
    ask(7, '您父母兄弟姐妹是否有人患慢支、肺气肿或慢阻肺？', ['是', 3], ['否', 0]),
  ],
  footerTitle: '如果您的总分>=16，您需要进一步检查，明确是否患慢阻肺。目前您问卷的总分为：',
  scoreThreshold: 16,
}

/** Some servers leave the bands of the body-mass index to the device. */
function toQuestion(sent: Question, position: number): Question {
  const options = recordsOf<Question['options'][number]>(sent.options)
  const isLeftOpen = position === BODY_MASS - 1 && options.length < 2
  return { ...sent, options: isLeftOpen ? USUAL.questions[position]!.options : options }
}

export function screeningQuestionnaire(settings: SetOptions): Questionnaire {
  const sent = sentQuestionnaire(settings, 'copdScreeningQuestionnaire')
  const questions = isRecord(sent) ? recordsOf<Question>(sent.questions) : []
  if (questions.length) return { ...(sent as object), questions: questions.map(toQuestion) }
  if (sent) console.warn('Failed to load screening config, using default')
  return USUAL
}

export const answerKey = ({ id }: Pick<Question, 'id'>): string => `question${id}`

/** The answers that count, whatever else the server asks. */
const COUNTED = [1, 2, 3, 4, 5, 6, 7].map((id) => answerKey({ id }))

export const totalScore = (record: FormRecord): number =>
  COUNTED.reduce((sum, key) => sum + (Number.parseInt(String(record[key]), 10) || 0), 0)

export const needsExamination = ({ scoreThreshold }: Questionnaire, total: number): boolean =>
  scoreThreshold !== undefined && total >= scoreThreshold

export const unanswered = ({ questions }: Questionnaire, record: FormRecord): Question[] =>
  questions.filter((question) => isBlank(record[answerKey(question)]))

type Bands = readonly (readonly [from: number, score: number])[]

const AGE_BANDS: Bands = [[40, 0], [50, 4], [60, 8], [70, 11]] // biome-ignore format: on one line
const BODY_MASS_BANDS: Bands = [
  [0, 7],
  [18.5, 4],
  [24, 1],
  [28, 0],
]

const scoreIn = (bands: Bands, value: number) => bands.findLast(([from]) => value >= from)?.[1]

/** There is none for people under 40, and the form must not keep that of another resident. */
export const ageAnswer = (age: number | ''): FormRecord =>
  age === '' ? {} : { [answerKey({ id: AGE })]: String(scoreIn(AGE_BANDS, age) ?? '') }

/** The index to one decimal, and what it answers. Nothing without both measurements. */
export function bodyMassAnswer({ height, weight }: FormRecord): FormRecord {
  const [metres, kilograms] = [Number.parseFloat(String(height)) / 100, Number.parseFloat(String(weight))]
  if (!(metres > 0 && kilograms > 0)) return {}
  const bmi = (kilograms / metres ** 2).toFixed(1)
  return { bmi, [answerKey({ id: BODY_MASS })]: String(scoreIn(BODY_MASS_BANDS, Number(bmi))) }
}
