/** The questionnaire that finds residents who may have COPD, and its scores. Servers can send their own questions. */
import { isBlank, isRecord, toRecords, toText } from '@/common/values'
import { getServerQuestionnaire } from '@/config/questionnaires'
import type { SetOptions } from '@/config/types'
import { findScoreBand, type Question, type Questionnaire, sumScores } from '@/forms/questions/questionnaire'
import type { FormRecord } from '@/forms/types'
import { createEmptyTexts } from '@/records/blank'

const getAnswerKey = (id: number): string => `question${id}`

interface ServerQuestion {
  id: number
  title: string
  options: readonly { text: string; score: number }[]
}

const toQuestion = ({ id, title, options }: ServerQuestion): Question => ({
  key: getAnswerKey(id),
  number: id,
  title,
  options: options.map(({ text, score }) => ({ text: `${text} (${score}分)`, score })),
})

const createQuestion = (id: number, title: string, ...options: [text: string, score: number][]): Question =>
  toQuestion({ id, title, options: options.map(([text, score]) => ({ text, score })) })

const AGE_QUESTION_ID = 1
const BODY_MASS_QUESTION_ID = 3

const EXAMINATION_ADVICE = '建议进一步检查'

// biome-ignore format: a table reads best with a line for each question
const DEFAULT_QUESTIONNAIRE: Questionnaire = {
  title: '这是一份有关您最近呼吸状况和运动能力的问卷，请回答各问题时选择最贴近您实际情况的答案。',
  questions: [
    createQuestion(AGE_QUESTION_ID, '您的年龄？', ['40-49岁', 0], ['50-59岁', 4], ['60-69岁', 8], ['70岁以上', 11]),
    createQuestion(2, '你吸烟总量（包·年）=每天吸烟（包）×吸烟（年）', ['从不吸烟', 0], ['1-14包·年', 2], ['15-30包·年', 4], ['>30包·年', 5]),
    createQuestion(BODY_MASS_QUESTION_ID, '您的体重指数（kg/m²）=体重（公斤）/身高²（米²）', ['<18.5', 7], ['18.5~23.9', 4], ['24~27.9', 1], ['>=28', 0]),
    createQuestion(4, '没有感冒时，您是否经常咳嗽？', ['是', 5], ['否', 0]),
    createQuestion(5, '您平时是否有气促？', ['没有气促', 0], ['在平地急行或爬小坡时感到气促', 3], ['平路正常行走时感觉气促', 6]),
    createQuestion(6, '您是否主要使用过生物燃料烧饭？生物燃料指利用生物体制取的燃料，比如玉米秸秆等。', ['是', 1], ['否', 0]),
    createQuestion(7, '您父母兄弟姐妹是否有人患慢支、肺气肿或慢阻肺？', ['是', 3], ['否', 0]),
  ],
  footer: '如果您的总分>=16，您需要进一步检查，明确是否患慢阻肺。目前您问卷的总分为：',
  bands: [{ from: 16, text: EXAMINATION_ADVICE }],
}

/** Adds the default options to the question on the body mass index, which some servers send without any. */
function parseServerQuestion(serverQuestion: ServerQuestion, position: number): Question {
  const question = toQuestion({
    ...serverQuestion,
    options: toRecords<ServerQuestion['options'][number]>(serverQuestion.options),
  })
  const lacksBodyMassOptions = position === BODY_MASS_QUESTION_ID - 1 && question.options.length < 2
  return lacksBodyMassOptions
    ? { ...question, options: DEFAULT_QUESTIONNAIRE.questions[position]!.options }
    : question
}

export function createScreeningQuestionnaire(settings: SetOptions): Questionnaire {
  const serverQuestionnaire = getServerQuestionnaire(settings, 'copdScreeningQuestionnaire')
  const { questions, pageTitle, footerTitle, scoreThreshold } = isRecord(serverQuestionnaire)
    ? serverQuestionnaire
    : {}
  const serverQuestions = toRecords<ServerQuestion>(questions)
  if (serverQuestions.length) {
    return {
      title: toText(pageTitle) || '筛查问卷',
      questions: serverQuestions.map(parseServerQuestion),
      footer: toText(footerTitle),
      bands: isBlank(scoreThreshold) ? [] : [{ from: Number(scoreThreshold), text: EXAMINATION_ADVICE }],
    }
  }
  if (serverQuestionnaire) console.warn('Failed to load screening config, using default')
  return DEFAULT_QUESTIONNAIRE
}

/** Only these questions count towards the total, even if the server sends others. */
const SCORED_QUESTIONS = DEFAULT_QUESTIONNAIRE.questions

export const getTotalScore = (record: FormRecord): number => sumScores(SCORED_QUESTIONS, record)

export const needsExamination = ({ bands }: Questionnaire, total: number): boolean =>
  findScoreBand(bands, total) !== undefined

const AGE_SCORE_BANDS = [
  { from: 40, score: 0 },
  { from: 50, score: 4 },
  { from: 60, score: 8 },
  { from: 70, score: 11 },
]
const BODY_MASS_SCORE_BANDS = [
  { from: 0, score: 7 },
  { from: 18.5, score: 4 },
  { from: 24, score: 1 },
  { from: 28, score: 0 },
]

/** Returns an empty answer for residents under 40, to clear that of another resident. */
export const getAgeAnswer = (age: number | ''): FormRecord =>
  age === '' ? {} : { [getAnswerKey(AGE_QUESTION_ID)]: toText(findScoreBand(AGE_SCORE_BANDS, age)?.score) }

/** Returns the index with one decimal and the answer that follows from it, or nothing if a measurement is missing. */
export function getBodyMassAnswer({ height, weight }: FormRecord): FormRecord {
  const [metres, kilograms] = [Number.parseFloat(String(height)) / 100, Number.parseFloat(String(weight))]
  if (!(metres > 0 && kilograms > 0)) return {}
  const bmi = (kilograms / metres ** 2).toFixed(1)
  return {
    bmi,
    [getAnswerKey(BODY_MASS_QUESTION_ID)]: toText(findScoreBand(BODY_MASS_SCORE_BANDS, Number(bmi))?.score),
  }
}

/**
 * Returns empty texts for the index and the answer that were calculated from the former measurements. Values that the
 * doctor has changed since are left out.
 */
export const createEmptyBodyMassValues = (record: FormRecord, formerMeasurements: FormRecord): FormRecord => {
  const calculatedEntries = Object.entries(getBodyMassAnswer(formerMeasurements))
  return createEmptyTexts(
    ...calculatedEntries.filter(([key, value]) => String(record[key]) === value).map(([key]) => key),
  )
}
