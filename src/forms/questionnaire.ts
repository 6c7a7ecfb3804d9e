/**
 * Questions whose answers score, and what the scores mean together. A form shows them as fields, or `QuestionsView.vue`
 * does with their total.
 */
import { isBlank } from '@/common/values'
import type { ChoiceField, FormRecord } from './types'

interface Answer {
  text: string
  score: number
  /** What the record keeps of it; the score when left out. */
  value?: string
  /** Stands above the text. */
  heading?: string
}

export interface Question {
  /** The record's field for the answer. */
  key: string
  /** The record's field for the score, where the answer is something else. */
  scoreKey?: string
  /** Before the title, and where the question is spoken of. */
  number?: number
  title: string
  /** What the lowest score says, and the highest one, in place of the title. */
  ends?: readonly [string, string]
  options: readonly Answer[]
}

/** What holds for a value from here on, up to the next band or to the last value that it covers. */
export interface Band {
  from: number
  to?: number
}

/** What a total means. */
export interface Meaning extends Band {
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

export const labelOf = ({ number, title }: Question): string =>
  number === undefined ? title : `${number}. ${title}`

/** The answers as choices. */
export const choicesOf = ({ options }: Question) =>
  options.map(({ text, score, value = String(score), heading }) => ({ value, text, heading }))

export const questionFields = (questions: readonly Question[]): ChoiceField[] =>
  questions.map((question) => ({
    kind: 'choice',
    label: labelOf(question),
    key: question.key,
    options: () => choicesOf(question),
    wide: true,
  }))

/** What the record holds once this answer is chosen. */
export function answered({ key, scoreKey, options }: Question, chosen: string): FormRecord {
  const answer = options.find(({ value, score }) => (value ?? String(score)) === chosen)
  const score = answer?.score ?? ''
  return scoreKey ? { [key]: chosen, [scoreKey]: score } : { [key]: score }
}

export const unanswered = (questions: readonly Question[], record: FormRecord): Question[] =>
  questions.filter(({ key }) => isBlank(record[key]))

/** What nobody has answered adds nothing. */
export const totalOf = (questions: readonly Question[], record: FormRecord): number =>
  questions.reduce((sum, { key, scoreKey = key }) => sum + (Number(record[scoreKey]) || 0), 0)

/** None for a value that no band covers. */
export const bandOf = <Found extends Band>(bands: readonly Found[], value: number): Found | undefined =>
  bands.findLast(({ from, to = Number.POSITIVE_INFINITY }) => from <= value && value <= to)
