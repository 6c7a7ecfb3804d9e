/*
 * Exercises the general-population visit kind through the form and visit code it plugs into:
 * completeness, display of failures, correction of symptoms, opening a new visit and dictionary
 * options. A test platform is installed before each test, and the toasts and questions it records
 * are what the failure cases compare. The form tests go through `openForm`; only the test that
 * opens a visit stores data, so it prepares the database itself.
 */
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
import { deselectNoSymptoms, generalForm } from './form'
import { generalVisit } from './kind'

let feedback: ReturnType<typeof installTestPlatform>['feedback']
beforeEach(() => {
  feedback = installTestPlatform().feedback
})

/**
 * Copies the state, because `generalVisit.state` is the shared `BACKEND_SUPPORT` object and a
 * write through one form would otherwise reach the others.
 */
const openForm = (record: FormRecord) =>
  useForm({ definition: generalForm, record, settings: () => ({}), state: { ...generalVisit.state } })

const completeVisit = Object.fromEntries(generalVisit.completeness.map((key) => [key, '1']))

it('counts a visit as complete without the fields that the server doesn’t support', () => {
  expect(getCompeleteData(completeVisit, generalVisit.completeness)).toBe('100')
  // 15 keys count, so one empty field leaves 14/15 = 93.3%. With the five unsupported keys
  // included it would be 19/20 = 95%.
  expect(getCompeleteData({ ...completeVisit, heartRate: '' }, generalVisit.completeness)).toBe('93')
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
])('shows which values are missing or invalid: %j', async (changedValues, toasts, questions) => {
  const pressure = { systolicPressure: '120', diastolicPressure: '80' }
  const dates = { followupDate: '2026-05-01', nextFlupDate: '2026-08-01' }
  // The order matters: `completeVisit` sets every counted field to '1', which is no valid pressure
  // or date, so valid values replace these before the case's own changes apply.
  const form = openForm({ ...completeVisit, ...pressure, ...dates, ...changedValues })
  const failures = validateForm(form, generalVisit.rules(form))
  // `showFailures` is optional in the type. Without it the case would still fail below, because
  // each one expects a toast or a question.
  await generalVisit.showFailures?.(form, failures)
  expect(feedback.toasts).toEqual(toasts)
  expect(feedback.questions).toMatchObject(questions)
})

// Code 1 gives way to any other code. The free text survives only beside code 25, but a lone "1"
// is no contradiction, so that record stays untouched, text included.
it.each([
  ['1,2', '2', ''],
  ['1,25', '25', '牙痛'],
  ['1', '1', '牙痛'],
])('corrects contradictory symptoms: "%s" becomes "%s"', (storedCodes, expectedCodes, expectedOther) => {
  const form = openForm({ discomfortSymptoms: storedCodes, symptomOther: '牙痛' })
  deselectNoSymptoms(form)
  expect(form.record).toEqual({ discomfortSymptoms: expectedCodes, symptomOther: expectedOther })
})

it.each([
  ['after a colleague’s visit', '11010519491231002X', '92'],
  ['for a resident without earlier visits', '110119194803150123', ''],
])(
  'starts a visit %s with the current doctor, and without earlier values of hidden fields',
  async (_, certNumId, expectedWaistline) => {
    await prepareDatabase()
    // None of these may reach the new visit, whereas `waistline`, added below, must be copied.
    const hiddenValues = {
      doctorName: '李国栋',
      doctorCode: 'D1',
      followupMeth: '2',
      followupDatePlan: '2026-03-01',
    }
    const data = JSON.stringify({ ...hiddenValues, waistline: '92' })
    await addModel('commonFollowUp', { id: 1, certNumId: '11010519491231002X', followupDate: 0, data })
    const userInfo = { doctorInfo: { name: '陈秀兰', doctorNo: 'D2' } }
    const context = { settings: {}, signBookData: {}, userInfo }
    const { record } = await openVisit(generalVisit, { type: 'create', certNumId }, context)
    expect(record).toMatchObject({
      flupDoc: '陈秀兰',
      flupDocId: 'D2',
      followupMeth: '',
      waistline: expectedWaistline,
    })
    // Unlike `followupMeth`, this key isn't in the blank visit, so it must be absent rather than
    // empty.
    expect(record.followupDatePlan).toBeUndefined()
  },
)

it('offers the options of the server’s dictionary for the health guidance', () => {
  const createEntry = (dictKey: string, dictValue: string) => ({ dictKey, dictValue, value: '', text: '' })
  const children = [createEntry('4', '合理膳食'), createEntry('7', '其他')]
  setCachedConfig('dictionaryMap', [{ code: 'health_guide', children }])
  const form = openForm({ healthGuidance: '4,7' })
  const { field } = findField(form.definition, 'healthGuidance')!
  expect(form.options((field as MultipleChoiceField).options)).toMatchObject([
    { value: '4', text: '合理膳食' },
    { value: '7', text: '其他' },
  ])
  expect(form.shownKeys()).toContain('healthGuidanceOther')
})
