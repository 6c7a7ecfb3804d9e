/*
 * Tests the evaluation of answers, the templates and the recovery of lost results. Most tests
 * build their answers with one helper, which gives every question a score, so a case names only
 * the scores that matter to it. The template tests install a test platform first, because
 * templates are read from and written to its storage. Its feedback object records the questions
 * asked and supplies prepared answers.
 */
import { expect, it } from 'vitest'
import { getAnswerValues } from '@/forms/questions/questionnaire'
import type { FormRecord } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { getChanges } from '@/records/versions'
import { constitutionForm } from './form'
import { constitutionRowToForm } from './record'
import { constitutionQuestions, evaluateAnswers, getResultKey } from './scoring'
import {
  addTemplate,
  applyTemplate,
  backUpTemplates,
  deleteTemplate,
  getTemplateAnswers,
  readTemplates,
  recoverTemplates,
  replaceTemplate,
} from './templates'

/** `scores` are by question number. All other questions get `defaultScore`. */
const createAnswers = (scores: Record<number, number>, defaultScore = 1): FormRecord =>
  Object.assign(
    {},
    ...constitutionQuestions.map((question) =>
      getAnswerValues(question, scores[question.number] ?? defaultScore),
    ),
  )

/**
 * Reduces an evaluation to the main constitution and a score and verdict for each position, so
 * that signs and preselected advice don't affect the comparison.
 */
const getResults = (record: FormRecord) => {
  const { bodyType, ...results } = evaluateAnswers(record)
  const verdicts = Array.from({ length: 9 }, (_, i) => [
    results[getResultKey(i, 'deficiencyOfMass')],
    results[getResultKey(i, 'bodyTypeResult')],
  ])
  return { bodyType, verdicts }
}

/** Scores and verdicts are in the order 气虚 阳虚 阴虚 痰湿 湿热 血瘀 气郁 特禀 平和. */
it.each<[answers: string, record: FormRecord, bodyType: string, scores: number[], verdicts: string]>([
  [
    'full energy without complaints',
    createAnswers({ 1: 5 }),
    '平和质',
    [4, 4, 4, 4, 4, 4, 4, 4, 25],
    '否 否 否 否 否 否 否 否 是',
  ],
  [
    'a single answer',
    createAnswers({ 1: 3 }, 0),
    '平和质',
    [0, 0, 0, 0, 0, 0, 0, 0, 3],
    '否 否 否 否 否 否 否 否 否',
  ],
  [
    'a tie, which the later constitution wins',
    createAnswers({ 2: 3, 3: 3, 4: 3, 14: 3, 5: 3, 6: 3, 7: 3, 8: 3 }),
    '气郁质',
    [12, 4, 4, 4, 4, 4, 12, 4, 15],
    '是 否 否 否 否 否 是 否 否',
  ],
  [
    'one constitution with a tendency to another',
    createAnswers({ 11: 5, 12: 4, 9: 5, 16: 3 }),
    '阳虚质',
    [4, 11, 4, 10, 4, 4, 4, 4, 21],
    '否 是 否 倾向是 否 否 否 否 否',
  ],
  [
    'a mostly balanced constitution with a tendency to another',
    createAnswers({ 1: 1, 2: 5, 9: 4, 16: 3 }),
    '痰湿质',
    [8, 4, 4, 9, 4, 4, 4, 4, 17],
    '否 否 否 倾向是 否 否 否 否 基本是',
  ],
])('evaluates %s', (_, record, bodyType, scores, verdicts) => {
  // Pairs each score with the verdict at the same position. In the first case, every constitution
  // with four questions scores 4 × 1 = 4, and the balanced one scores 5 + 4 × (6 - 1) = 25.
  const expectedVerdicts = verdicts.split(' ').map((verdict, i) => [scores[i], verdict])
  expect(getResults(record)).toEqual({ bodyType, verdicts: expectedVerdicts })
})

it('has preset templates whose answers lead to the constitution in their titles', () => {
  installTestPlatform()
  const evaluatedPresets = readTemplates().map((template) => [
    template.titleml,
    evaluateAnswers(getTemplateAnswers(template)).bodyType,
  ])
  // Without this check, the loop below would also pass for an empty list.
  expect(evaluatedPresets).toHaveLength(9)
  for (const [title, bodyType] of evaluatedPresets) expect(bodyType).toBe(title)
})

it('asks before a backup or a recovery would lose a template', async () => {
  const sentBodies: unknown[] = []
  // The reply handler reads this variable at each request, so assigning a new value changes what
  // the server returns next.
  let serverData: unknown = '[]'
  const testPlatform = installTestPlatform(async ({ method, body }) => {
    if (method === 'POST') sentBodies.push(body)
    return { status: 200, data: { code: 200, msg: '操作成功', data: serverData } }
  })
  const readTitles = () => readTemplates().map(({ titleml }) => titleml)
  platform.storage.set('pcWebUrl', 'https://client.example')
  // Only presets exist at this point, and they aren't backed up, so nothing may be sent.
  await backUpTemplates()
  expect(sentBodies).toEqual([])

  expect(replaceTemplate(createAnswers({}), '张村')).toBe(false)
  addTemplate({ ...createAnswers({}), ...evaluateAnswers(createAnswers({})) }, '张村')
  // The loop assigns each value to `serverData` itself. An empty list, no data and text that isn't
  // a list must all leave the doctor's template in place.
  for (serverData of ['[]', null, '<html>']) expect(await recoverTemplates()).toBe('服务器上没有可恢复的模板')
  expect(readTitles()).toContain('张村')

  // The server has a colleague's template, and an earlier version of the doctor's own.
  serverData = JSON.stringify(
    ['李村', '张村'].map((titleml) => ({ ...createAnswers({}), titleml, idml: 1000 })),
  )
  // The device's 张村 has a different time from the server's and was never synced, so recovering
  // would lose it. No answer is prepared, and the checks below expect that nothing is replaced or
  // sent.
  await recoverTemplates()
  expect(testPlatform.feedback.questions.at(-1)?.content).toContain('“张村”')
  await backUpTemplates()
  expect(testPlatform.feedback.questions.at(-1)?.content).toContain('“李村”')
  expect(readTitles()).not.toContain('李村')
  expect(sentBodies).toEqual([])

  // Other applications store their presets on the server, too.
  serverData = JSON.stringify(
    ['李村', '平和质'].map((titleml) => ({ ...createAnswers({}), titleml, idml: 1000 })),
  )
  // Confirms the one question that the next recovery asks, about 张村, which this server list no
  // longer contains.
  testPlatform.feedback.answers.push(true)
  replaceTemplate({ ...createAnswers({ 1: 4 }), ...evaluateAnswers(createAnswers({})) }, '平和质')
  await recoverTemplates()
  // The second recovery shows that repeating it neither duplicates the doctor's own 平和质 nor
  // replaces it with the server's.
  await recoverTemplates()
  const ownVersions = readTemplates().filter(({ titleml }) => titleml === '平和质')
  expect(ownVersions).toEqual([expect.objectContaining({ energyScore: 4 })])
  expect(readTitles()).toContain('李村')
  // The backup needs no question now: 李村 is the same version on both sides, and the server's 平和质
  // was recorded as synced by the recovery.
  const questionCount = testPlatform.feedback.questions.length
  await backUpTemplates()
  expect(testPlatform.feedback.questions).toHaveLength(questionCount)
})

it('deletes only one of two templates that were updated together because they have the same title', () => {
  installTestPlatform()
  const record = { ...createAnswers({}), ...evaluateAnswers(createAnswers({})) }
  addTemplate(record, '张村')
  addTemplate(record, '张村')
  // Both copies get the current time rounded down to a second, so normally neither title nor time
  // can tell them apart.
  replaceTemplate(record, '张村')
  deleteTemplate(readTemplates().at(-1)!)
  expect(readTemplates().filter(({ titleml }) => titleml === '张村')).toHaveLength(1)
})

it('recalculates lost results from the answers, and keeps the signs that the doctor entered', () => {
  const answers = createAnswers({ 11: 5, 12: 4 })
  // The result list is cut off and can't be parsed, so the results have to come from the answers.
  // Questions 11 and 12 give 阳虚质 a score of 5 + 4 + 1 + 1 = 11, the lowest that leads to 是.
  const row = { ...answers, appId: 1, tongue: '舌红', healthineseMedicineResultList: '[{' }
  expect(constitutionRowToForm(row as unknown as Parameters<typeof constitutionRowToForm>[0])).toMatchObject({
    bodyType: '阳虚质',
    tongue: '舌红',
    [getResultKey(1, 'bodyTypeResult')]: '是',
  })
})

it('marks all values from a template as copied', () => {
  installTestPlatform()
  const form = useForm({ definition: constitutionForm, record: {}, settings: () => ({}) })
  applyTemplate(form, readTemplates()[0]!)
  const filledKeys = Object.keys(getChanges({}, form.record))
  // Shows that the evaluated values were filled in too, and not only the answers.
  expect(filledKeys).toContain('bodyType')
  // A copied value has an origin whose day is an empty text, so only undefined means that the mark
  // is missing.
  expect(filledKeys.filter((key) => form.origins[key]?.day === undefined)).toEqual([])
})
