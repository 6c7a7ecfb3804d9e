/** How well somebody manages alone: a level for each of five activities, and one for their scores together. */
import { partten } from '@/dictionary'
import { findBand, getAnswerValues, type Questionnaire, sumScores } from '@/forms/questions/questionnaire'
import type { FormRecord } from '@/forms/types'

const LEVELS = [
  { code: '1', from: 0, text: '可自理(0-3分)' },
  { code: '2', from: 4, text: '轻度依赖(4-8分)' },
  { code: '3', from: 9, text: '中度依赖(9-18分)' },
  { code: '4', from: 19, text: '不自理(19分及以上)' },
] as const

const ACTIVITIES = ['eating', 'wash', 'dress', 'toilet', 'activity'] as const
const COLUMNS = ['可自理', '轻度依赖', '中度依赖', '不能自理']
const section = 'oldElderData'

export const createSelfCareQuestionnaire = (): Questionnaire => ({
  title: `该表为自评表，根据下表中5个方面进行评估，将各方面判断评分汇总后，${LEVELS.map(({ text }) => text).join('、')}。`,
  questions: partten.oldMenZwGolf.map(([activity, ...levels], index) => ({
    key: `${section}.${ACTIVITIES[index]}Result`,
    title: activity.title,
    options: levels.map(({ value, title, rate }, column) => ({
      value,
      heading: COLUMNS[column],
      text: `${title} (${rate})`,
      score: rate,
      also: { [`${section}.${ACTIVITIES[index]}Score`]: rate },
    })),
  })),
  footer: '总得分：',
  bands: LEVELS,
})

export const getLevelName = (code: unknown): string =>
  LEVELS.find((level) => level.code === String(code))?.text ?? '未评估'

/** What an assessment begins with: the answers of the last one, before that the first level of each activity. */
export const getInitialAnswers = ({ questions }: Questionnaire, record: FormRecord): FormRecord =>
  Object.assign(
    {},
    ...questions.map((question) => {
      const known = record[`${section}.id`] && record[question.key]
      const [first] = question.options
      return getAnswerValues(
        question,
        question.options.find(({ value }) => value === known)?.value ?? first!.value!,
      )
    }),
  )

/** What the record holds of an assessment with these answers. */
export function getAssessmentValues(
  { questions }: Questionnaire,
  record: FormRecord,
  answers: FormRecord,
): FormRecord {
  const total = sumScores(questions, answers)
  return {
    ...answers,
    [`${section}.totolScore`]: total,
    [`${section}.totalResult`]: findBand(LEVELS, total)!.code,
    [`${section}.id`]: record[`${section}.id`] || String(Date.now()),
  }
}
