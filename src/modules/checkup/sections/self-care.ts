/** The self-care assessment: how independent an elderly resident is in five activities, and in total. */
import { partten } from '@/dictionary'
import {
  findScoreBand,
  getAnswerValues,
  type Questionnaire,
  sumScores,
} from '@/forms/questions/questionnaire'
import type { FormRecord } from '@/forms/types'

/**
 * Ordered by the lowest total of each level, so a level ends where the next begins: a total of 8
 * is still '2', and 9 is '3'. The limits are repeated in the texts, so change both together. The
 * first level has to start at 0, because getAssessmentValues relies on finding a level for every
 * total.
 */
const SELF_CARE_LEVELS = [
  { code: '1', from: 0, text: '可自理(0-3分)' },
  { code: '2', from: 4, text: '轻度依赖(4-8分)' },
  { code: '3', from: 9, text: '中度依赖(9-18分)' },
  { code: '4', from: 19, text: '不自理(19分及以上)' },
] as const

/**
 * Matched by position with the rows of `partten.oldMenZwGolf`. Another order would store the
 * answers under the wrong activity.
 */
const ACTIVITY_KEYS = ['eating', 'wash', 'dress', 'toilet', 'activity'] as const
const COLUMN_HEADINGS = ['可自理', '轻度依赖', '中度依赖', '不能自理']
const sectionKey = 'oldElderData'

/**
 * In each row of the table the first entry describes the activity and the rest are its levels.
 * Choosing a level stores two values: for the first row, the option's value goes to
 * `oldElderData.eatingResult` and its rate to `oldElderData.eatingScore`.
 */
export const createSelfCareQuestionnaire = (): Questionnaire => ({
  title: `该表为自评表，根据下表中5个方面进行评估，将各方面判断评分汇总后，${SELF_CARE_LEVELS.map(({ text }) => text).join('、')}。`,
  questions: partten.oldMenZwGolf.map(([activity, ...levels], index) => ({
    key: `${sectionKey}.${ACTIVITY_KEYS[index]}Result`,
    title: activity.title,
    options: levels.map(({ value, title, rate }, column) => ({
      value,
      heading: COLUMN_HEADINGS[column],
      text: `${title} (${rate})`,
      score: rate,
      also: { [`${sectionKey}.${ACTIVITY_KEYS[index]}Score`]: rate },
    })),
  })),
  footer: '总得分：',
  bands: SELF_CARE_LEVELS,
})

/**
 * Converting to text lets a numeric 2 match '2'. Null and unknown codes give '未评估'.
 */
export const getSelfCareLevelName = (code: unknown): string =>
  SELF_CARE_LEVELS.find((level) => level.code === String(code))?.text ?? '未评估'

/** Returns the answers of the last assessment. Without one, each activity starts with its first level. */
export const getInitialAnswers = ({ questions }: Questionnaire, record: FormRecord): FormRecord =>
  Object.assign(
    {},
    ...questions.map((question) => {
      // Stored answers count only once the assessment has an id, which getAssessmentValues sets.
      // The comparison is strict, so an answer that equals no option's value falls back to the
      // first level too.
      const storedAnswer = record[`${sectionKey}.id`] && record[question.key]
      const [firstOption] = question.options
      return getAnswerValues(
        question,
        question.options.find(({ value }) => value === storedAnswer)?.value ?? firstOption!.value!,
      )
    }),
  )

/** Returns the record's values for these answers, including the total. */
export function getAssessmentValues(
  { questions }: Questionnaire,
  record: FormRecord,
  answers: FormRecord,
): FormRecord {
  // The stored total and level both come from this sum, so they can't disagree: 10 gives level
  // '3'. An existing id is kept, and a new assessment gets the current time in milliseconds as
  // text.
  const totalScore = sumScores(questions, answers)
  return {
    ...answers,
    [`${sectionKey}.totolScore`]: totalScore,
    [`${sectionKey}.totalResult`]: findScoreBand(SELF_CARE_LEVELS, totalScore)!.code,
    [`${sectionKey}.id`]: record[`${sectionKey}.id`] || String(Date.now()),
  }
}
