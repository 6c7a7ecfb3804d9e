/** Questionnaires whose answers have scores. They are shown as fields of a form, or by `QuestionsView.vue`. */
import { isBlank } from '@/common/values'
import type { FormRecord, SingleChoiceField } from '../types'

interface AnswerOption {
  text: string
  score: number
  /** The value to store, if it isn't the score. */
  value?: string
  /** Further values to store with this answer. */
  also?: FormRecord
  /** Shown above the text. */
  heading?: string
}

export interface Question {
  /** The key of the answer in the record. */
  key: string
  /** Shown before the title. */
  number?: number
  title: string
  /** Texts for the lowest and the highest score, shown instead of the title. */
  ends?: readonly [string, string]
  options: readonly AnswerOption[]
}

/** A range of scores. It ends at `to`, or where the next one begins. */
export interface ScoreBand {
  from: number
  to?: number
}

/** The text that is shown for total scores in this range. */
export interface ScoreMeaning extends ScoreBand {
  text: string
  severity?: string
  color?: string
}

export interface Questionnaire {
  title: string
  questions: readonly Question[]
  /** Shown before the total score. */
  footer: string
  /** Shown after the total score. */
  unit?: string
  /** In ascending order. */
  bands: readonly ScoreMeaning[]
}

export const getQuestionLabel = ({ number, title }: Question): string =>
  number === undefined ? title : `${number}. ${title}`

const getAnswerCode = ({ value, score }: AnswerOption): string => value ?? String(score)

export const getAnswerOptions = ({ options }: Question) =>
  options.map((answer) => ({ value: getAnswerCode(answer), text: answer.text, heading: answer.heading }))

export const createQuestionFields = (questions: readonly Question[]): SingleChoiceField[] =>
  questions.map((question) => ({
    kind: 'choice',
    label: getQuestionLabel(question),
    key: question.key,
    options: () => getAnswerOptions(question),
    wide: true,
  }))

const findAnswer = ({ options }: Question, code: unknown): AnswerOption | undefined =>
  options.find((answer) => getAnswerCode(answer) === String(code))

/** Returns the values to store for the selected answer. Empty if the question has no such answer. */
export function getAnswerValues(question: Question, code: unknown): FormRecord {
  const answer = findAnswer(question, code)
  return answer ? { [question.key]: answer.value ?? answer.score, ...answer.also } : {}
}

export const findUnansweredQuestions = (questions: readonly Question[], record: FormRecord): Question[] =>
  questions.filter(({ key }) => isBlank(record[key]))

/**
 * Returns the score of the stored answer. If the question has no such answer, as in records with an older version of the
 * question, the stored number is the score. A missing answer scores 0.
 */
export const getQuestionScore = (question: Question, record: FormRecord): number => {
  const storedAnswer = record[question.key]
  return findAnswer(question, storedAnswer)?.score ?? (Number(storedAnswer) || 0)
}

export const sumScores = (questions: readonly Question[], record: FormRecord): number =>
  questions.reduce((sum, question) => sum + getQuestionScore(question, record), 0)

/** Returns undefined until all questions are answered, because a partial sum would make an illness look milder. */
export const sumScoresIfComplete = (
  questions: readonly Question[],
  record: FormRecord,
): number | undefined =>
  findUnansweredQuestions(questions, record).length ? undefined : sumScores(questions, record)

/** Returns undefined if no band contains the value. */
export const findScoreBand = <Band extends ScoreBand>(
  bands: readonly Band[],
  value: number,
): Band | undefined =>
  bands.findLast(({ from, to = Number.POSITIVE_INFINITY }) => from <= value && value <= to)
