/**
 * Questions whose answers score, and what the scores mean together. A form shows them as fields, or `QuestionsView.vue`
 * does with their total.
 */
import { isBlank } from '@/common/values'
import type { FormRecord, SingleChoiceField } from '../types'

interface Answer {
  text: string
  score: number
  /** What the record keeps of it; the score when left out. */
  value?: string
  /** What the record holds besides. */
  also?: FormRecord
  /** Stands above the text. */
  heading?: string
}

export interface Question {
  /** The record's field for the answer. */
  key: string
  /** Before the title, and where the question is spoken of. */
  number?: number
  title: string
  /** What the lowest score says, and the highest one, in place of the title. */
  ends?: readonly [string, string]
  options: readonly Answer[]
}

/** What holds for a value from here on, up to the next band or to the last value that it covers. */
export interface ScoreBand {
  from: number
  to?: number
}

/** What a total means. */
export interface Meaning extends ScoreBand {
  text: string
  severity?: string
  color?: string
}

export interface Questionnaire {
  title: string
  questions: readonly Question[]
  /** Stands before the total. */
  footer: string
  /** Follows the total. */
  unit?: string
  /** From the lowest to the highest. */
  bands: readonly Meaning[]
}

export const getQuestionLabel = ({ number, title }: Question): string =>
  number === undefined ? title : `${number}. ${title}`

const codeOf = ({ value, score }: Answer): string => value ?? String(score)

/** The answers as choices. */
export const getAnswerOptions = ({ options }: Question) =>
  options.map((answer) => ({ value: codeOf(answer), text: answer.text, heading: answer.heading }))

export const questionFields = (questions: readonly Question[]): SingleChoiceField[] =>
  questions.map((question) => ({
    kind: 'choice',
    label: getQuestionLabel(question),
    key: question.key,
    options: () => getAnswerOptions(question),
    wide: true,
  }))

const answerOf = ({ options }: Question, chosen: unknown): Answer | undefined =>
  options.find((answer) => codeOf(answer) === String(chosen))

/** What the record holds once this answer is chosen; nothing for one that the question doesn't have. */
export function getAnswerValues(question: Question, chosen: unknown): FormRecord {
  const answer = answerOf(question, chosen)
  return answer ? { [question.key]: answer.value ?? answer.score, ...answer.also } : {}
}

export const findUnansweredQuestions = (questions: readonly Question[], record: FormRecord): Question[] =>
  questions.filter(({ key }) => isBlank(record[key]))

/** A score of another wording counts as well; what nobody has answered adds nothing. */
export const getScore = (question: Question, record: FormRecord): number => {
  const chosen = record[question.key]
  return answerOf(question, chosen)?.score ?? (Number(chosen) || 0)
}

export const sumScores = (questions: readonly Question[], record: FormRecord): number =>
  questions.reduce((sum, question) => sum + getScore(question, record), 0)

/** None until every question has an answer: the sum of some makes an illness look milder than it is. */
export const sumScoresIfComplete = (
  questions: readonly Question[],
  record: FormRecord,
): number | undefined =>
  findUnansweredQuestions(questions, record).length ? undefined : sumScores(questions, record)

/** None for a value that no band covers. */
export const findBand = <Found extends ScoreBand>(
  bands: readonly Found[],
  value: number,
): Found | undefined =>
  bands.findLast(({ from, to = Number.POSITIVE_INFINITY }) => from <= value && value <= to)
