import { expect, it } from 'vitest'
import { getAnswerValues } from '@/forms/questions/questionnaire'
import type { FormRecord } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { getChanges } from '@/records/versions'
import { constitutionForm } from './form'
import { constitutionRowToForm } from './record'
import { constitutionQuestions, evaluateAnswers, resultKey } from './scoring'
import {
  addTemplate,
  applyTemplate,
  backUpTemplates,
  getTemplateAnswers,
  readTemplates,
  recoverTemplates,
  replaceTemplate,
} from './templates'

/** The questions that are named get these scores, the others 1. */
const answering = (scores: Record<number, number>, others = 1): FormRecord =>
  Object.assign(
    {},
    ...constitutionQuestions.map((question) => getAnswerValues(question, scores[question.number] ?? others)),
  )

const resultsOf = (record: FormRecord) => {
  const { bodyType, ...scored } = evaluateAnswers(record)
  const verdicts = Array.from({ length: 9 }, (_, i) => [
    scored[resultKey(i, 'deficiencyOfMass')],
    scored[resultKey(i, 'bodyTypeResult')],
  ])
  return { bodyType, verdicts }
}

/** In the order 气虚 阳虚 阴虚 痰湿 湿热 血瘀 气郁 特禀 平和. */
it.each<[what: string, record: FormRecord, bodyType: string, scores: number[], verdicts: string]>([
  [
    'nothing but energy',
    answering({ 1: 5 }),
    '平和质',
    [4, 4, 4, 4, 4, 4, 4, 4, 25],
    '否 否 否 否 否 否 否 否 是',
  ],
  [
    'a single answer',
    answering({ 1: 3 }, 0),
    '平和质',
    [0, 0, 0, 0, 0, 0, 0, 0, 3],
    '否 否 否 否 否 否 否 否 否',
  ],
  [
    'a tie, which the later one wins',
    answering({ 2: 3, 3: 3, 4: 3, 14: 3, 5: 3, 6: 3, 7: 3, 8: 3 }),
    '气郁质',
    [12, 4, 4, 4, 4, 4, 12, 4, 15],
    '是 否 否 否 否 否 是 否 否',
  ],
  [
    'a tendency beside a constitution',
    answering({ 11: 5, 12: 4, 9: 5, 16: 3 }),
    '阳虚质',
    [4, 11, 4, 10, 4, 4, 4, 4, 21],
    '否 是 否 倾向是 否 否 否 否 否',
  ],
  [
    'balanced in the main',
    answering({ 1: 1, 2: 5, 9: 4, 16: 3 }),
    '痰湿质',
    [8, 4, 4, 9, 4, 4, 4, 4, 17],
    '否 否 否 倾向是 否 否 否 否 基本是',
  ],
])('%s', (_, record, bodyType, scores, verdicts) => {
  const found = verdicts.split(' ').map((verdict, i) => [scores[i], verdict])
  expect(resultsOf(record)).toEqual({ bodyType, verdicts: found })
})

it('finds in each template the constitution that it is called after', () => {
  installTestPlatform()
  const found = readTemplates().map((template) => [
    template.titleml,
    evaluateAnswers(getTemplateAnswers(template)).bodyType,
  ])
  expect(found).toHaveLength(9)
  for (const [title, bodyType] of found) expect(bodyType).toBe(title)
})

it('loses no template, neither the server’s to a device nor the device’s to the server', async () => {
  const sent: unknown[] = []
  let kept: unknown = '[]'
  const device = installTestPlatform(async ({ method, body }) => {
    if (method === 'POST') sent.push(body)
    return { status: 200, data: { code: 200, msg: '操作成功', data: kept } }
  })
  const titles = () => readTemplates().map(({ titleml }) => titleml)
  platform.storage.set('pcWebUrl', 'https://client.example')
  await backUpTemplates()
  expect(sent).toEqual([])

  expect(replaceTemplate(answering({}), '张村')).toBe(false)
  addTemplate({ ...answering({}), ...evaluateAnswers(answering({})) }, '张村')
  for (kept of ['[]', null, '<html>']) expect(await recoverTemplates()).toBe('服务器上没有可恢复的模板')
  expect(titles()).toContain('张村')

  // A colleague's, and this doctor's own before it was changed here.
  kept = JSON.stringify(['李村', '张村'].map((titleml) => ({ ...answering({}), titleml, idml: 1000 })))
  await recoverTemplates()
  expect(device.feedback.questions.at(-1)?.content).toContain('“张村”')
  await backUpTemplates()
  expect(device.feedback.questions.at(-1)?.content).toContain('“李村”')
  expect(titles()).not.toContain('李村')
  expect(sent).toEqual([])

  // Other applications keep their presets there, too.
  kept = JSON.stringify(['李村', '平和质'].map((titleml) => ({ ...answering({}), titleml, idml: 1000 })))
  device.feedback.answers.push(true)
  replaceTemplate({ ...answering({ 1: 4 }), ...evaluateAnswers(answering({})) }, '平和质')
  await recoverTemplates()
  await recoverTemplates()
  const own = readTemplates().filter(({ titleml }) => titleml === '平和质')
  expect(own).toEqual([expect.objectContaining({ energyScore: 4 })])
  expect(titles()).toContain('李村')
  const asked = device.feedback.questions.length
  await backUpTemplates()
  expect(device.feedback.questions).toHaveLength(asked)
})

it('makes out lost results from the answers, and leaves what the doctor has found', () => {
  const answers = answering({ 11: 5, 12: 4 })
  const row = { ...answers, appId: 1, tongue: '舌红', healthineseMedicineResultList: '[{' }
  expect(constitutionRowToForm(row as unknown as Parameters<typeof constitutionRowToForm>[0])).toMatchObject({
    bodyType: '阳虚质',
    tongue: '舌红',
    [resultKey(1, 'bodyTypeResult')]: '是',
  })
})

it('takes nothing that a template brings for an answer of the resident', () => {
  installTestPlatform()
  const form = useForm({ definition: constitutionForm, record: {}, settings: () => ({}) })
  applyTemplate(form, readTemplates()[0]!)
  const brought = Object.keys(getChanges({}, form.record))
  expect(brought).toContain('bodyType')
  expect(brought.filter((key) => form.origins[key]?.day === undefined)).toEqual([])
})
