/** What is asked to find out who may have COPD, and what the answers add up to. The server can send other questions. */
import { isBlank, isRecord, toRecords, toText } from '@/common/values'
import { getServerQuestionnaire } from '@/config/questionnaires'
import type { SetOptions } from '@/config/types'
import { findBand, type Question, type Questionnaire, sumScores } from '@/forms/questions/questionnaire'
import type { FormRecord } from '@/forms/types'
import { createEmptyTexts } from '@/records/blank'

const answerKey = (id: number): string => `question${id}`

interface SentQuestion {
  id: number
  title: string
  options: readonly { text: string; score: number }[]
}

const toQuestion = ({ id, title, options }: SentQuestion): Question => ({
  key: answerKey(id),
  number: id,
  title,
  options: options.map(({ text, score }) => ({ text: `${text} (${score}分)`, score })),
})

const ask = (id: number, title: string, ...options: [text: string, score: number][]): Question =>
  toQuestion({ id, title, options: options.map(([text, score]) => ({ text, score })) })

const AGE = 1
const BODY_MASS = 3

const EXAMINE = '建议进一步检查'

// biome-ignore format: a table reads best with a line for each question
const USUAL: Questionnaire = {
  title: '这是一份有关您最近呼吸状况和运动能力的问卷，请回答各问题时选择最贴近您实际情况的答案。',
  questions: [
    ask(AGE, '您的年龄？', ['40-49岁', 0], ['50-59岁', 4], ['60-69岁', 8], ['70岁以上', 11]),
    ask(2, '你吸烟总量（包·年）=每天吸烟（包）×吸烟（年）', ['从不吸烟', 0], ['1-14包·年', 2], ['15-30包·年', 4], ['>30包·年', 5]),
    ask(BODY_MASS, '您的体重指数（kg/m²）=体重（公斤）/身高²（米²）', ['<18.5', 7], ['18.5~23.9', 4], ['24~27.9', 1], ['>=28', 0]),
    ask(4, '没有感冒时，您是否经常咳嗽？', ['是', 5], ['否', 0]),
    ask(5, '您平时是否有气促？', ['没有气促', 0], ['在平地急行或爬小坡时感到气促', 3], ['平路正常行走时感觉气促', 6]),
    ask(6, '您是否主要使用过生物燃料烧饭？生物燃料指利用生物体制取的燃料，比如玉米秸秆等。', ['是', 1], ['否', 0]),
    ask(7, '您父母兄弟姐妹是否有人患慢支、肺气肿或慢阻肺？', ['是', 3], ['否', 0]),
  ],
  footer: '如果您的总分>=16，您需要进一步检查，明确是否患慢阻肺。目前您问卷的总分为：',
  bands: [{ from: 16, text: EXAMINE }],
}

/** Some servers leave the bands of the body-mass index to the device. */
function readQuestion(sent: SentQuestion, position: number): Question {
  const question = toQuestion({ ...sent, options: toRecords<SentQuestion['options'][number]>(sent.options) })
  const isLeftOpen = position === BODY_MASS - 1 && question.options.length < 2
  return isLeftOpen ? { ...question, options: USUAL.questions[position]!.options } : question
}

export function createScreeningQuestionnaire(settings: SetOptions): Questionnaire {
  const sent = getServerQuestionnaire(settings, 'copdScreeningQuestionnaire')
  const { questions, pageTitle, footerTitle, scoreThreshold } = isRecord(sent) ? sent : {}
  const asked = toRecords<SentQuestion>(questions)
  if (asked.length) {
    return {
      title: toText(pageTitle) || '筛查问卷',
      questions: asked.map(readQuestion),
      footer: toText(footerTitle),
      bands: isBlank(scoreThreshold) ? [] : [{ from: Number(scoreThreshold), text: EXAMINE }],
    }
  }
  if (sent) console.warn('Failed to load screening config, using default')
  return USUAL
}

/** The answers that count, whatever else the server asks. */
const COUNTED = USUAL.questions

export const totalScore = (record: FormRecord): number => sumScores(COUNTED, record)

/** From this total on the resident needs an examination. */
export const needsExamination = ({ bands }: Questionnaire, total: number): boolean =>
  findBand(bands, total) !== undefined

const AGES = [
  { from: 40, score: 0 },
  { from: 50, score: 4 },
  { from: 60, score: 8 },
  { from: 70, score: 11 },
]
const BODY_MASSES = [
  { from: 0, score: 7 },
  { from: 18.5, score: 4 },
  { from: 24, score: 1 },
  { from: 28, score: 0 },
]

/** There is none for people under 40, and the form must not keep that of another resident. */
export const getAgeAnswer = (age: number | ''): FormRecord =>
  age === '' ? {} : { [answerKey(AGE)]: toText(findBand(AGES, age)?.score) }

/** The index to one decimal, and what it answers. Nothing without both measurements. */
export function getBodyMassAnswer({ height, weight }: FormRecord): FormRecord {
  const [metres, kilograms] = [Number.parseFloat(String(height)) / 100, Number.parseFloat(String(weight))]
  if (!(metres > 0 && kilograms > 0)) return {}
  const bmi = (kilograms / metres ** 2).toFixed(1)
  return { bmi, [answerKey(BODY_MASS)]: toText(findBand(BODY_MASSES, Number(bmi))?.score) }
}

/** What the record has from these measurements, emptied. What was typed or chosen in its place stays. */
export const clearBodyMass = (record: FormRecord, measured: FormRecord): FormRecord => {
  const answers = Object.entries(getBodyMassAnswer(measured))
  return createEmptyTexts(
    ...answers.filter(([key, value]) => String(record[key]) === value).map(([key]) => key),
  )
}
