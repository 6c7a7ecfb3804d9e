/*
 * Follows a check-up from opening and filling in to saving and upload. Some tests go through the
 * database with `saveCheckup` and `openCheckup`; others run `useForm` without a page and change
 * values with `form.set` or `form.fill`; the rest call single functions. A form record is flat,
 * with keys such as `comData.comCheck.height`, whereas a stored row has one JSON text for each
 * section, so some tests convert between the two. Values passed between pages travel in
 * `navigationState`.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { createApp, nextTick } from 'vue'
import { today } from '@/common/dates'
import { unflatten } from '@/common/flatten'
import { prepareDatabase } from '@/database/ready'
import type { TableRow } from '@/database/schema'
import { getAnswerValues } from '@/forms/questions/questionnaire'
import { type FormRecord, findField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { stackedPageKey } from '@/navigation/page'
import { navigationState } from '@/navigation/shared-state'
import { platform } from '@/platform'
import type { StackedPage } from '@/platform/browser/navigation'
import { installTestPlatform } from '@/platform/testing'
import { getChanges } from '@/records/versions'
import { checkupForm } from './form'
import { checkupRowToForm, createBlankCheckup, openCheckup } from './open'
import { useCheckupReadings } from './readings'
import { blankDrug } from './record'
import { saveCheckup } from './save'
import { ASSESSMENT_FINDINGS_KEY } from './sections/evaluation'
import {
  createSelfCareQuestionnaire,
  getAssessmentValues,
  getInitialAnswers,
  getSelfCareLevelName,
} from './sections/self-care'
import {
  canSelectToothFinding,
  checkToothData,
  normalizeToothSelection,
  TOOTH_FINDINGS_KEY,
} from './sections/teeth'
import { toTimeUnitCode } from './sections/treatment'
import { applyTemplate, type CheckupTemplate, deleteTemplate, readTemplates, saveTemplate } from './templates'
import { checkupUpload } from './upload'

beforeEach(async () => {
  installTestPlatform()
  // Stores used outside an app need an active Pinia, and a new one keeps state from passing
  // between tests.
  setActivePinia(createPinia())
  await prepareDatabase()
})

// The visit types name their values differently: type 1 has `systolicPress`, type 2 has
// `bloodPressure`. From type 4, neither pressure nor drugs are taken over, although the visit has
// both, so empty text is expected.
it.each([
  [1, { height: '170', weight: '65', systolicPress: '150' }, 'hyptensFollowUpCurdrugstatList', '150'],
  [2, { currentWeight: '65', bloodPressure: '140' }, 'diabatesFollowUpCurdrugstatList', '140'],
  [4, { bloodPressure: '140' }, 'copdFollowUpCurdrugstatList', ''],
])(
  'creates a check-up from an earlier visit of type %i, and shows where its values come from',
  async (type, visit, drugsKey, systolic) => {
    const data = JSON.stringify({
      followupDate: '2020-04-20',
      certNumId: 'A',
      residentName: '王',
      ...visit,
      [drugsKey]: [{ drugName: '氨氯地平', id: 1 }],
    })
    // The visit is handed over through shared state, and the `nav` type tells `openCheckup` to
    // read it there.
    navigationState.navData = { type: 'suifang', data: { type, data } }
    const { record, origins, id } = await openCheckup({ type: 'nav' })
    // The resident has no check-up yet, so the record is new and has no row.
    expect(id).toBeUndefined()
    expect(record['comData.comBloodPressure.bloodPressureRight1']).toBe(systolic)
    // The origin is the month of the visit, so 2020-04-20 gives 20年4月. A value that wasn't taken
    // over has no origin.
    expect(origins?.['comData.comBloodPressure.bloodPressureRight1']?.text).toBe(
      systolic ? '20年4月' : undefined,
    )
    // The visit has no body mass index, so it is calculated.
    expect(record['comData.comCheck.bodyMassIndex']).toBe(type === 1 ? '22.49' : '')
    expect(record.certNumId).toBe('A')
    const [drug] = record['treatmentData.treatmentMadications'] as FormRecord[]
    // For type 4, the expression gives empty text, so the first drug row must exist but be blank.
    expect(drug!.drugName).toBe(systolic && '氨氯地平')
  },
)

it('opens today’s check-up if the resident already has one, and fills its gaps from a visit of the same day', async () => {
  const systolicKey = 'comData.comBloodPressure.bloodPressureRight1'
  const [heightKey, weightKey, bodyMassIndexKey] = ['height', 'weight', 'bodyMassIndex'].map(
    (key) => `comData.comCheck.${key}`,
  )
  // Pressure and weight are already stored and must win over the visit's 124 and 80. The height is
  // the gap to fill.
  const storedValues = { certNumId: 'A', [systolicKey]: '166', [weightKey!]: '65' }
  const storedRecord = { ...createBlankCheckup(), ...storedValues }
  const { id } = await saveCheckup({ read: storedRecord, shown: storedRecord, now: storedRecord })
  const openFromVisit = (followupDate: string) => {
    const visit = { certNumId: 'A', systolicPress: '124', diastolicPress: '82', height: '170', weight: '80' }
    const data = JSON.stringify({ ...visit, followupDate })
    navigationState.navData = { type: 'suifang', data: { type: 1, data } }
    return openCheckup({ type: 'nav' })
  }
  // The index combines the stored weight with the visit's height: 65 / 1.7² = 22.49. With the
  // visit's own weight of 80, it would be 27.68.
  const filledValues = { ...storedValues, [heightKey!]: '170', [bodyMassIndexKey!]: '22.49' }
  expect(await openFromVisit(today())).toMatchObject({ id, record: filledValues })
  // A visit of another day still leads to today's check-up, but its height must not be used as
  // today's.
  expect(await openFromVisit('2026-01-02')).toMatchObject({
    id,
    record: { ...storedValues, [heightKey!]: '' },
  })
})

it('removes suggested scale readings when the doctor enters another resident', async () => {
  const page: StackedPage = { key: 1, route: '', query: {}, component: {}, hooks: [] }
  platform.navigation.pages = () => [page]
  const state = { '/gensit': true, '/detection': true }
  const form = useForm({ definition: checkupForm, record: createBlankCheckup(), settings: () => ({}), state })
  // `useCheckupReadings` injects the page, which needs an app context. `runWithContext` provides
  // one without mounting a component.
  createApp({})
    .provide(stackedPageKey, page)
    .runWithContext(() => useCheckupReadings(form))
  const scaleReading = {
    devType: 'SH',
    deviceId: 'a',
    name: 'SH',
    startedAt: 0,
    measuredAt: Date.now(),
  } as const
  // The first message has a height of 0 and the second a real one. Together they must leave two
  // suggestions.
  for (const high of [0, 168])
    platform.events.emit('getBleValue', { data: { ...scaleReading, high, weight: 58 } })
  expect(Object.keys(form.suggestions)).toHaveLength(2)
  // The new resident's time isn't earlier than the measurement, so the readings belong to whoever
  // was there before.
  form.state.residentSince = Date.now()
  // Changes are watched asynchronously, so the suggestions disappear only after the next tick.
  await nextTick()
  expect(form.suggestions).toEqual({})
})

it('applies only the common answers of a template, replacing those of the last template but not what the doctor entered', () => {
  const smokingKey = 'lifeData.lifeSmoke'
  // Mixes answers that suit many residents, such as smoking, with measurements, drugs and a
  // hospital record that belong to one person.
  const answers = {
    ...createBlankCheckup(),
    ...{ 'comData.comCheck.height': '170', 'peData.peOrgan.lelfEyeVision': '5.1' },
    ...{ [`${smokingKey}.smokingInfoStatus`]: '3', [`${smokingKey}.smokingInfoDaily`]: '20' },
    ...{ 'lifeData.lifeEatHabits.eatingHabits': ['3'], 'oldElderData.totalResult': '3' },
    'treatmentData.treatmentMadications': [{ drugName: '氨氯地平' }],
    'treatmentData.treatmentHistorys': [{ hospType: '1', medicRecrdNum: 'Z7' }],
  }
  saveTemplate(answers, '吸烟')
  // Personal values must be left out when the template is saved, not just when it is applied.
  expect(platform.storage.get('pushDatasMouldList')).not.toMatch(/氨氯地平|Z7|5\.1/)
  // Older templates contain all values of the check-up.
  const oldTemplate = { ...unflatten(answers), idml: 5, titleml: '旧' } as CheckupTemplate
  const [presetTemplate, ownTemplate] = readTemplates()

  const form = useForm({ definition: checkupForm, record: createBlankCheckup(), settings: () => ({}) })
  // A copy is needed, because `form.record` changes with the templates applied below.
  const initialRecord = { ...form.record }
  // Stands for the doctor's own answer. The old template has 3 here, and must not replace the 2.
  form.fill({ 'lifeData.lifeEatHabits.eatingHabits': ['2'] })
  const applyAndGetChanges = (template: CheckupTemplate) => {
    applyTemplate(form, template)
    return getChanges(initialRecord, form.record)
  }
  const smokingAnswers = {
    [`${smokingKey}.smokingInfoStatus`]: '3',
    [`${smokingKey}.smokingInfoDaily`]: '20',
  }
  const typedAnswers = { 'lifeData.lifeEatHabits.eatingHabits': ['2'] }
  // The old template also contains height, eyesight and drugs, but only its smoking answers may
  // arrive.
  expect(applyAndGetChanges(oldTemplate)).toEqual({ ...smokingAnswers, ...typedAnswers })
  expect(form.origins[`${smokingKey}.smokingInfoDaily`]?.text).toBe('模版')
  // The preset template fills in more than is listed here, so only some of its values are
  // compared.
  expect(applyAndGetChanges(presetTemplate!)).toMatchObject({
    ...typedAnswers,
    'peData.peOrgan.lelfEyeVision': '4.9',
  })
  // The exact comparison shows that the preset's eyesight of 4.9 is gone again, and that the
  // doctor's answer has survived three templates.
  expect(applyAndGetChanges(ownTemplate!)).toEqual({ ...smokingAnswers, ...typedAnswers })

  deleteTemplate(ownTemplate!)
  expect(readTemplates()).toEqual([presetTemplate])
})

// The totals lie at the edges of the levels: 3 points are still level 1, 4 points are level 2,
// which ends at 8, and 9 points are level 3. A shifted limit would fail here.
it.each([
  [['jc_1', 'sx_3', 'cy_1', 'rc_1', 'hd_1'], 3, '1'],
  [['jc_1', 'sx_3', 'cy_1', 'rc_2', 'hd_1'], 4, '2'],
  [['jc_3', 'sx_1', 'cy_1', 'rc_3', 'hd_2'], 9, '3'],
  [['jc_4', 'sx_3', 'cy_1', 'rc_4', 'hd_2'], 19, '4'],
])('scores the self-care answers %j with %i points', (selectedValues, total, level) => {
  const questionnaire = createSelfCareQuestionnaire()
  const answers = questionnaire.questions.map((question, index) =>
    getAnswerValues(question, selectedValues[index]!),
  )
  const record = getAssessmentValues(questionnaire, {}, Object.assign({}, ...answers))
  expect(record).toMatchObject({ 'oldElderData.totolScore': total, 'oldElderData.totalResult': level })
  // The way back: the stored values must lead to the same selected options, so that an assessment
  // can be opened again.
  const initialAnswers = getInitialAnswers(questionnaire, record)
  expect(questionnaire.questions.map(({ key }) => initialAnswers[key])).toEqual(selectedValues)
})

it('clears the tooth numbers of a deselected finding, and restores them when it is selected again', () => {
  const [missingKey, decayedKey] = [
    'peData.peOrgan.toothLackLeftTop',
    'peData.peOrgan.toothCariesLeftTop',
  ] as const
  const { field } = findField(checkupForm, TOOTH_FINDINGS_KEY)!
  const form = useForm({
    definition: checkupForm,
    record: { [TOOTH_FINDINGS_KEY]: ['2', '3'], [missingKey]: '1', [decayedKey]: '2' },
    settings: () => ({}),
  })
  const selectFindings = (...codes: string[]) => {
    // The codes are normalised before they are set, as 1 can't be combined with the others.
    form.set(field, TOOTH_FINDINGS_KEY, normalizeToothSelection(codes), 'change')
    return [form.record[missingKey], form.record[decayedKey]]
  }
  // The calls run in this order on the same form, and each depends on those before. Selecting 1
  // with 2 clears both numbers, and they return later from what the form remembers.
  expect([
    selectFindings('2'),
    selectFindings('1', '2'),
    selectFindings('3'),
    selectFindings('2', '3'),
  ]).toEqual([
    ['1', ''],
    ['', ''],
    ['', '2'],
    ['1', '2'],
  ])
  // A repeated digit, as in 1223, gives one message, as does 9 alone. 1009 gives two.
  expect(['', '1223', '1009', '9'].map((numbers) => checkToothData(numbers).length)).toEqual([0, 1, 2, 1])
})

// Finding 1 excludes 2 and 3, and the other way round. A selected finding stays selectable so that
// it can be deselected. If 1 and 2 are both selected, only 1 remains available.
it.each([
  { selected: [], selectable: ['1', '2', '3'] },
  { selected: ['1'], selectable: ['1'] },
  { selected: ['2'], selectable: ['2', '3'] },
  { selected: ['1', '2'], selectable: ['1'] },
])('allows the tooth findings $selectable while $selected are selected', ({ selected, selectable }) => {
  const record = { 'peData.peOrgan.toothType': selected }
  expect(['1', '2', '3'].filter((code) => canSelectToothFinding(code, record))).toEqual(selectable)
})

it('sets the assessment to abnormal with the first finding, but keeps what the doctor selects afterwards', () => {
  const assessmentKey = 'healthEvaluation.hlthAssmt'
  const form = useForm({
    definition: checkupForm,
    record: { [assessmentKey]: '1', [ASSESSMENT_FINDINGS_KEY]: [''] },
    settings: () => ({}),
  })
  const { field } = findField(checkupForm, ASSESSMENT_FINDINGS_KEY)!
  const enterFinding = (text: string) => {
    form.set(field, ASSESSMENT_FINDINGS_KEY, [text], 'input')
    return form.record[assessmentKey]
  }
  // The first finding changes the assessment from 1 to 2, and removing it changes it back.
  expect(['血压', ''].map(enterFinding)).toEqual(['2', '1'])
  // These texts say that nothing was found. 无力 starts like some of them but is a finding, so
  // comparing only the beginning would be wrong.
  const textsWithoutFinding = ['无', '正常', '无异常', '未见异常', '体内无异常']
  expect([...textsWithoutFinding, '无力'].map(enterFinding)).toEqual([
    ...textsWithoutFinding.map(() => '1'),
    '2',
  ])
  enterFinding('血压')
  // The doctor sets the assessment back to 1 although a finding is entered. Editing or removing
  // that finding must not change this, but a first finding after an empty field sets 2 again.
  form.fill({ [assessmentKey]: '1' })
  expect(['血压高', '', '杂音'].map(enterFinding)).toEqual(['1', '1', '2'])
})

it('shows missing assessments as “未评估”, converts the time units of drugs, and uploads no blank rows', () => {
  expect(['', '2'].map(getSelfCareLevelName)).toEqual(['未评估', '轻度依赖(4-8分)'])
  // Some drugs in the library have the time unit as a text instead of a code.
  expect(['日', '3', undefined].map(toTimeUnitCode)).toEqual(['5', '3', ''])
  const drugs = [{ id: '1', ...blankDrug }, { drugName: '氨氯地平' }]
  const stays = createBlankCheckup()['treatmentData.treatmentHistorys'] as FormRecord[]
  // Blank but with its own identifier, so it must be uploaded; otherwise the server wouldn't learn
  // that the stay was cleared.
  const clearedStay = { ...stays[0], id: '7' }
  // Blank stays that share an identifier are left out, like those without one.
  const staysWithSameId = stays.map((stay) => ({ ...stay, id: '1' }))
  const treatment = {
    treatmentMadications: drugs,
    treatmentHistorys: [...stays, clearedStay, ...staysWithSameId],
  }
  const { oldElderData } = unflatten(createBlankCheckup())
  const row = { id: 1, treatmentData: JSON.stringify(treatment), oldElderData: JSON.stringify(oldElderData) }
  const item = checkupUpload.toItem?.(row, row)
  expect(item).toMatchObject({
    treatmentData: { treatmentMadications: [{ drugName: '氨氯地平' }], treatmentHistorys: [clearedStay] },
  })
  // The unanswered self-care section must contain nothing but empty text.
  expect(new Set(Object.values(item?.oldElderData as FormRecord))).toEqual(new Set(['']))
})

it('uploads a cleared hospital stay, even if an earlier version gave both stays the same identifier', () => {
  const stays = createBlankCheckup()['treatmentData.treatmentHistorys'] as FormRecord[]
  const [hospitalStay, homeCare] = stays.map((stay) => ({ ...stay, id: '1' }))
  const createRow = (...treatmentHistorys: unknown[]) => ({
    id: 1,
    treatmentData: JSON.stringify({ treatmentHistorys }),
  })
  const storedRow = createRow(
    { ...hospitalStay, reason: '骨折' },
    homeCare,
  ) as unknown as TableRow<'pushDatas'>
  // Opening the row removes the repeated identifier from the second stay, so that it belongs to
  // the hospital stay alone.
  const [, homeCareWithoutId] = checkupRowToForm(storedRow)['treatmentData.treatmentHistorys'] as FormRecord[]
  // The hospital stay no longer has its reason, as if the doctor had cleared it. Its identifier is
  // now unique, so it is uploaded, while the blank second stay is dropped.
  const clearedRow = createRow(hospitalStay, homeCareWithoutId)
  expect(checkupUpload.toItem?.(clearedRow, clearedRow)).toMatchObject({
    treatmentData: { treatmentHistorys: [hospitalStay] },
  })
})
