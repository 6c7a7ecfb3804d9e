/** What the 33 answers say: nine constitutions with a score and a verdict each, the resident's own one, and its signs. */
import { tcmConsultation } from '@/dictionary/tables/constitution-findings'
import { questionList } from '@/dictionary/tables/constitution-questions'
import { findBand, getScore, type Question, type ScoreBand } from '@/forms/questions/questionnaire'
import type { FormRecord } from '@/forms/types'

const BALANCED = '平和质'

/** The constitutions in the order of the stored results, with the numbers of the questions that count for each. */
export const constitutions = [
  { bodyType: '气虚质', questions: [2, 3, 4, 14] },
  { bodyType: '阳虚质', questions: [11, 12, 13, 29] },
  { bodyType: '阴虚质', questions: [10, 21, 26, 31] },
  { bodyType: '痰湿质', questions: [9, 16, 28, 32] },
  { bodyType: '湿热质', questions: [23, 25, 27, 30] },
  { bodyType: '血瘀质', questions: [19, 22, 24, 33] },
  { bodyType: '气郁质', questions: [5, 6, 7, 8] },
  { bodyType: '特禀质', questions: [15, 17, 18, 20] },
  { bodyType: BALANCED, questions: [1], reversed: [2, 4, 5, 13] },
] as const

type Verdict = '是' | '倾向是' | '基本是' | '否'

/** Whoever has a constitution, or tends to it, gets all advice but "其他" until the doctor chooses. */
const USUAL_ADVICE = ['1', '2', '3', '4', '5']

export type NumberedQuestion = Question & { number: number }

/** The answer is kept as its score, and in words. */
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

export const findUnanswered = (record: FormRecord): NumberedQuestion[] =>
  constitutionQuestions.filter((question) => !getScore(question, record))

const scoresOf = (numbers: readonly number[], record: FormRecord) =>
  numbers.map((number) => getScore(constitutionQuestions[number - 1]!, record))

const reversed = (score: number) => (score ? 6 - score : 0)

const sum = (scores: readonly number[]) => scores.reduce((total, score) => total + score, 0)

const VERDICTS: readonly (ScoreBand & { verdict: Verdict })[] = [
  { from: 0, verdict: '否' },
  { from: 9, verdict: '倾向是' },
  { from: 11, verdict: '是' },
]

const verdictOf = (score: number): Verdict => findBand(VERDICTS, score)!.verdict

/** Balanced is only who has none of the others. */
function balancedVerdict(score: number, others: readonly number[]): Verdict {
  const highest = Math.max(...others)
  if (score < 17 || highest > 10) return '否'
  return highest > 8 ? '基本是' : '是'
}

/** The highest score from 9 on decides; of several, the later one. */
function ownConstitution(scores: readonly number[]): string {
  const highest = Math.max(...scores)
  return highest < 9 ? BALANCED : constitutions[scores.lastIndexOf(highest)]!.bodyType
}

/** The signs that a doctor typically finds with a constitution, under the record's names for them. */
const signsOf = (bodyType: string): FormRecord =>
  Object.fromEntries(
    Object.entries(tcmConsultation).map(([key, { titleml }]) => [
      key,
      titleml.find(({ label }) => label === bodyType)?.diagnosis ?? '',
    ]),
  )

/** The keys under which a form has the result of a constitution, by its place. */
export const resultKey = <Part extends 'bodyTypeResult' | 'careInstruction' | 'deficiencyOfMass' | 'desc1'>(
  index: number,
  part: Part,
) => `results.${index}.${part}` as const

/** Everything that follows from the answers. What the doctor wrote beside the advice stays. */
export function evaluateAnswers(record: FormRecord): FormRecord {
  const scores = constitutions.map(({ questions, ...row }) =>
    sum([
      ...scoresOf(questions, record),
      ...('reversed' in row ? scoresOf(row.reversed, record).map(reversed) : []),
    ]),
  )
  const others = scores.slice(0, -1)
  const verdicts = [...others.map(verdictOf), balancedVerdict(scores.at(-1)!, others)]
  const bodyType = ownConstitution(others)
  return {
    bodyType,
    ...signsOf(bodyType),
    ...Object.fromEntries(
      verdicts.flatMap((verdict, index) => [
        [resultKey(index, 'deficiencyOfMass'), scores[index]],
        [resultKey(index, 'bodyTypeResult'), verdict],
        [resultKey(index, 'careInstruction'), verdict === '否' ? [] : USUAL_ADVICE],
      ]),
    ),
  }
}
