/**
 * Evaluates the 33 answers: a score and a verdict for each of the nine constitutions, the resident's main one, and its
 * typical signs.
 */
import { tcmConsultation } from '@/dictionary/tables/constitution-findings'
import { questionList } from '@/dictionary/tables/constitution-questions'
import {
  findScoreBand,
  getQuestionScore,
  type Question,
  type ScoreBand,
} from '@/forms/questions/questionnaire'
import type { FormRecord } from '@/forms/types'

const BALANCED_TYPE = '平和质'

/**
 * The constitutions in the order of the stored results, with the numbers of the questions that count for each. For
 * `reversed` questions, a low score counts more.
 */
export const constitutions = [
  { bodyType: '气虚质', questions: [2, 3, 4, 14] },
  { bodyType: '阳虚质', questions: [11, 12, 13, 29] },
  { bodyType: '阴虚质', questions: [10, 21, 26, 31] },
  { bodyType: '痰湿质', questions: [9, 16, 28, 32] },
  { bodyType: '湿热质', questions: [23, 25, 27, 30] },
  { bodyType: '血瘀质', questions: [19, 22, 24, 33] },
  { bodyType: '气郁质', questions: [5, 6, 7, 8] },
  { bodyType: '特禀质', questions: [15, 17, 18, 20] },
  { bodyType: BALANCED_TYPE, questions: [1], reversed: [2, 4, 5, 13] },
] as const

type Verdict = '是' | '倾向是' | '基本是' | '否'

/** Preselected advice for a constitution that the resident has or tends to: all options except "其他". */
const DEFAULT_ADVICE_CODES = ['1', '2', '3', '4', '5']

export type NumberedQuestion = Question & { number: number }

/** The record stores each answer as a score and as a text. */
export const constitutionQuestions: readonly NumberedQuestion[] = questionList.map(
  ([question, ...answers], index) => ({
    key: answers[0]!.flag!,
    number: index + 1,
    title: question!.title.replace(/^\(\d+\)/, ''),
    options: answers.map(({ id, title, subtitle }) => ({
      score: id - 1,
      text: title,
      also: { [question!.type]: subtitle },
    })),
  }),
)

export const findUnansweredQuestions = (record: FormRecord): NumberedQuestion[] =>
  constitutionQuestions.filter((question) => !getQuestionScore(question, record))

const getScores = (questionNumbers: readonly number[], record: FormRecord) =>
  questionNumbers.map((number) => getQuestionScore(constitutionQuestions[number - 1]!, record))

const reverseScore = (score: number) => (score ? 6 - score : 0)

const sum = (scores: readonly number[]) => scores.reduce((total, score) => total + score, 0)

const VERDICT_BANDS: readonly (ScoreBand & { verdict: Verdict })[] = [
  { from: 0, verdict: '否' },
  { from: 9, verdict: '倾向是' },
  { from: 11, verdict: '是' },
]

const getVerdict = (score: number): Verdict => findScoreBand(VERDICT_BANDS, score)!.verdict

/** Only residents without another constitution are balanced. "基本是" means that they tend to another one. */
function getBalancedVerdict(score: number, otherScores: readonly number[]): Verdict {
  const highestScore = Math.max(...otherScores)
  if (score < 17 || highestScore > 10) return '否'
  return highestScore > 8 ? '基本是' : '是'
}

/** Returns the constitution with the highest score, or the balanced one if all are below 9. The last one wins a tie. */
function getMainConstitution(scores: readonly number[]): string {
  const highestScore = Math.max(...scores)
  return highestScore < 9 ? BALANCED_TYPE : constitutions[scores.lastIndexOf(highestScore)]!.bodyType
}

/** Returns the signs that are typical of a constitution, by their keys in the record. */
const getTypicalSigns = (bodyType: string): FormRecord =>
  Object.fromEntries(
    Object.entries(tcmConsultation).map(([key, { titleml }]) => [
      key,
      titleml.find(({ label }) => label === bodyType)?.diagnosis ?? '',
    ]),
  )

/** Returns the form's key for a part of a result. `index` is the position in `constitutions`. */
export const getResultKey = <
  Part extends 'bodyTypeResult' | 'careInstruction' | 'deficiencyOfMass' | 'desc1',
>(
  index: number,
  part: Part,
) => `results.${index}.${part}` as const

/** Returns everything that is derived from the answers. The doctor's own advice, `desc1`, isn't part of it. */
export function evaluateAnswers(record: FormRecord): FormRecord {
  const scores = constitutions.map(({ questions, ...rest }) =>
    sum([
      ...getScores(questions, record),
      ...('reversed' in rest ? getScores(rest.reversed, record).map(reverseScore) : []),
    ]),
  )
  const otherScores = scores.slice(0, -1)
  const verdicts = [...otherScores.map(getVerdict), getBalancedVerdict(scores.at(-1)!, otherScores)]
  const bodyType = getMainConstitution(otherScores)
  return {
    bodyType,
    ...getTypicalSigns(bodyType),
    ...Object.fromEntries(
      verdicts.flatMap((verdict, index) => [
        [getResultKey(index, 'deficiencyOfMass'), scores[index]],
        [getResultKey(index, 'bodyTypeResult'), verdict],
        [getResultKey(index, 'careInstruction'), verdict === '否' ? [] : DEFAULT_ADVICE_CODES],
      ]),
    ),
  }
}
