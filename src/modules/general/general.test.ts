import { beforeEach, expect, it } from 'vitest'
import { getCompeleteData } from '@/common/completeness'
import { setCachedConfig } from '@/config/cache'
import { addModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { validateForm } from '@/forms/checks'
import { type FormRecord, findField, type MultipleChoiceField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { installTestPlatform } from '@/platform/testing'
import { openVisit } from '@/visits/page/open-visit'
import { generalForm, removeNoneBesideSymptoms } from './form'
import { generalVisit } from './kind'

let feedback: ReturnType<typeof installTestPlatform>['feedback']
beforeEach(() => {
  feedback = installTestPlatform().feedback
})

const open = (record: FormRecord) =>
  useForm({ definition: generalForm, record, settings: () => ({}), state: { ...generalVisit.state } })

/** Of everything that the server takes. */
const complete = Object.fromEntries(generalVisit.completeness.map((key) => [key, '1']))

it('is complete without what the server does not take', () => {
  expect(getCompeleteData(complete, generalVisit.completeness)).toBe('100')
  expect(getCompeleteData({ ...complete, heartRate: '' }, generalVisit.completeness)).toBe('93')
})

it.each([
  [{ heartRate: '' }, ['请完善必填项：心率'], []],
  [
    { heartRate: '', height: '', weight: '', dietStatus: '' },
    [],
    [{ title: '以下必填项不能为空', content: '心率\n身高\n体重\n饮食情况' }],
  ],
  [{ systolicPressure: '300' }, ['收缩压要在50-220'], []],
  [
    { systolicPressure: '300', diastolicPressure: '20' },
    [],
    [{ title: '表单校验不通过', content: '收缩压要在50-220\n舒张压要在40-160' }],
  ],
])('says what is wrong with %j', async (faults, toasts, questions) => {
  const pressure = { systolicPressure: '120', diastolicPressure: '80' }
  const dates = { followupDate: '2026-05-01', nextFlupDate: '2026-08-01' }
  const form = open({ ...complete, ...pressure, ...dates, ...faults })
  const failures = validateForm(form, generalVisit.rules(form))
  await generalVisit.tellFailures?.(form, failures)
  expect(feedback.toasts).toEqual(toasts)
  expect(feedback.questions).toMatchObject(questions)
})

it.each([
  ['1,2', '2', ''],
  ['1,25', '25', '牙痛'],
  ['1', '1', '牙痛'],
])('reads the symptoms "%s" as "%s"', (stored, symptoms, other) => {
  const form = open({ discomfortSymptoms: stored, symptomOther: '牙痛' })
  removeNoneBesideSymptoms(form)
  expect(form.record).toEqual({ discomfortSymptoms: symptoms, symptomOther: other })
})

it.each([
  ['after a colleague’s', '11010519491231002X', '92'],
  ['of somebody without others', '110119194803150123', ''],
])(
  'begins a visit %s in the name of whoever makes it, which the form never shows',
  async (_, certNumId, waistline) => {
    await prepareDatabase()
    const unseen = {
      doctorName: '李国栋',
      doctorCode: 'D1',
      followupMeth: '2',
      followupDatePlan: '2026-03-01',
    }
    const data = JSON.stringify({ ...unseen, waistline: '92' })
    await addModel('commonFollowUp', { id: 1, certNumId: '11010519491231002X', followupDate: 0, data })
    const userInfo = { doctorInfo: { name: '陈秀兰', doctorNo: 'D2' } }
    const around = { settings: {}, signBookData: {}, userInfo }
    const { record } = await openVisit(generalVisit, { type: 'create', certNumId }, around)
    expect(record).toMatchObject({ flupDoc: '陈秀兰', flupDocId: 'D2', followupMeth: '', waistline })
    expect(record.followupDatePlan).toBeUndefined()
  },
)

it('guides with the words of the server, under whose numbers it keeps them', () => {
  const entry = (dictKey: string, dictValue: string) => ({ dictKey, dictValue, value: '', text: '' })
  const children = [entry('4', '合理膳食'), entry('7', '其他')]
  setCachedConfig('dictionaryMap', [{ code: 'health_guide', children }])
  const form = open({ healthGuidance: '4,7' })
  const { field } = findField(form.definition, 'healthGuidance')!
  expect(form.options((field as MultipleChoiceField).options)).toMatchObject([
    { value: '4', text: '合理膳食' },
    { value: '7', text: '其他' },
  ])
  expect(form.shownKeys()).toContain('healthGuidanceOther')
})
