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
import { FINDINGS_KEY } from './sections/evaluation'
import {
  createSelfCareQuestionnaire,
  getAssessmentValues,
  getInitialAnswers,
  getLevelName,
} from './sections/self-care'
import { canSelectTooth, checkToothData, normalizeToothSelection, TEETH_KEY } from './sections/teeth'
import { toTimeUnitCode } from './sections/treatment'
import { applyTemplate, type CheckupTemplate, deleteTemplate, readTemplates, saveTemplate } from './templates'
import { checkupUpload } from './upload'

beforeEach(async () => {
  installTestPlatform()
  setActivePinia(createPinia())
  await prepareDatabase()
})

it.each([
  [1, { height: '170', weight: '65', systolicPress: '150' }, 'hyptensFollowUpCurdrugstatList', '150'],
  [2, { currentWeight: '65', bloodPressure: '140' }, 'diabatesFollowUpCurdrugstatList', '140'],
  [4, { bloodPressure: '140' }, 'copdFollowUpCurdrugstatList', ''],
])(
  'begins a check-up from an old visit of type %i, and says its day',
  async (type, visit, drugs, systolic) => {
    const data = JSON.stringify({
      followupDate: '2020-04-20',
      certNumId: 'A',
      residentName: '王',
      ...visit,
      [drugs]: [{ drugName: '氨氯地平', id: 1 }],
    })
    navigationState.navData = { type: 'suifang', data: { type, data } }
    const { record, origins, id } = await openCheckup({ type: 'nav' })
    expect(id).toBeUndefined()
    expect(record['comData.comBloodPressure.bloodPressureRight1']).toBe(systolic)
    expect(origins?.['comData.comBloodPressure.bloodPressureRight1']?.text).toBe(
      systolic ? '20年4月' : undefined,
    )
    // The visit doesn't say what follows from height and weight.
    expect(record['comData.comCheck.bodyMassIndex']).toBe(type === 1 ? '22.49' : '')
    expect(record.certNumId).toBe('A')
    const [drug] = record['treatmentData.treatmentMadications'] as FormRecord[]
    expect(drug!.drugName).toBe(systolic && '氨氯地平')
  },
)

it('goes on with the check-up of today, and fills its gaps from a visit of today', async () => {
  const systolic = 'comData.comBloodPressure.bloodPressureRight1'
  const [height, weight, index] = ['height', 'weight', 'bodyMassIndex'].map(
    (key) => `comData.comCheck.${key}`,
  )
  const known = { certNumId: 'A', [systolic]: '166', [weight!]: '65' }
  const stored = { ...createBlankCheckup(), ...known }
  const { id } = await saveCheckup({ read: stored, shown: stored, now: stored })
  const openedFrom = (followupDate: string) => {
    const visit = { certNumId: 'A', systolicPress: '124', diastolicPress: '82', height: '170', weight: '80' }
    const data = JSON.stringify({ ...visit, followupDate })
    navigationState.navData = { type: 'suifang', data: { type: 1, data } }
    return openCheckup({ type: 'nav' })
  }
  const filled = { ...known, [height!]: '170', [index!]: '22.49' }
  expect(await openedFrom(today())).toMatchObject({ id, record: filled })
  expect(await openedFrom('2026-01-02')).toMatchObject({ id, record: { ...known, [height!]: '' } })
})

it('leaves nothing of what the scale told of one resident beside the fields of the next', async () => {
  const page: StackedPage = { key: 1, route: '', query: {}, component: {}, hooks: [] }
  platform.navigation.pages = () => [page]
  const state = { '/gensit': true, '/detection': true }
  const form = useForm({ definition: checkupForm, record: createBlankCheckup(), settings: () => ({}), state })
  createApp({})
    .provide(stackedPageKey, page)
    .runWithContext(() => useCheckupReadings(form))
  const scale = { devType: 'SH', deviceId: 'a', name: 'SH', startedAt: 0, measuredAt: Date.now() } as const
  for (const high of [0, 168]) platform.events.emit('getBleValue', { data: { ...scale, high, weight: 58 } })
  expect(Object.keys(form.suggestions)).toHaveLength(2)
  form.state.residentSince = Date.now()
  await nextTick()
  expect(form.suggestions).toEqual({})
})

it('takes from a template what is usual, leaves what was answered, and the next one replaces it', () => {
  const smoke = 'lifeData.lifeSmoke'
  const first = {
    ...createBlankCheckup(),
    ...{ 'comData.comCheck.height': '170', 'peData.peOrgan.lelfEyeVision': '5.1' },
    ...{ [`${smoke}.smokingInfoStatus`]: '3', [`${smoke}.smokingInfoDaily`]: '20' },
    ...{ 'lifeData.lifeEatHabits.eatingHabits': ['3'], 'oldElderData.totalResult': '3' },
    'treatmentData.treatmentMadications': [{ drugName: '氨氯地平' }],
    'treatmentData.treatmentHistorys': [{ hospType: '1', medicRecrdNum: 'Z7' }],
  }
  saveTemplate(first, '吸烟')
  expect(platform.storage.get('pushDatasMouldList')).not.toMatch(/氨氯地平|Z7|5\.1/)
  // Templates that were made earlier hold all of it.
  const old = { ...unflatten(first), idml: 5, titleml: '旧' } as CheckupTemplate
  const [usual, own] = readTemplates()

  const form = useForm({ definition: checkupForm, record: createBlankCheckup(), settings: () => ({}) })
  const start = { ...form.record }
  form.fill({ 'lifeData.lifeEatHabits.eatingHabits': ['2'] })
  const brought = (template: CheckupTemplate) => {
    applyTemplate(form, template)
    return getChanges(start, form.record)
  }
  const smoker = { [`${smoke}.smokingInfoStatus`]: '3', [`${smoke}.smokingInfoDaily`]: '20' }
  const typed = { 'lifeData.lifeEatHabits.eatingHabits': ['2'] }
  expect(brought(old)).toEqual({ ...smoker, ...typed })
  expect(form.origins[`${smoke}.smokingInfoDaily`]?.text).toBe('模版')
  expect(brought(usual!)).toMatchObject({ ...typed, 'peData.peOrgan.lelfEyeVision': '4.9' })
  expect(brought(own!)).toEqual({ ...smoker, ...typed })

  deleteTemplate(own!)
  expect(readTemplates()).toEqual([usual])
})

it.each([
  [['jc_1', 'sx_3', 'cy_1', 'rc_1', 'hd_1'], 3, '1'],
  [['jc_1', 'sx_3', 'cy_1', 'rc_2', 'hd_1'], 4, '2'],
  [['jc_3', 'sx_1', 'cy_1', 'rc_3', 'hd_2'], 9, '3'],
  [['jc_4', 'sx_3', 'cy_1', 'rc_4', 'hd_2'], 19, '4'],
])('takes %j for a score of %i', (chosen, total, level) => {
  const questionnaire = createSelfCareQuestionnaire()
  const answers = questionnaire.questions.map((question, index) => getAnswerValues(question, chosen[index]!))
  const record = getAssessmentValues(questionnaire, {}, Object.assign({}, ...answers))
  expect(record).toMatchObject({ 'oldElderData.totolScore': total, 'oldElderData.totalResult': level })
  const known = getInitialAnswers(questionnaire, record)
  expect(questionnaire.questions.map(({ key }) => known[key])).toEqual(chosen)
})

it('keeps of the teeth only what belongs to a chosen finding, as long as that is chosen', () => {
  const [lack, caries] = ['peData.peOrgan.toothLackLeftTop', 'peData.peOrgan.toothCariesLeftTop'] as const
  const { field } = findField(checkupForm, TEETH_KEY)!
  const form = useForm({
    definition: checkupForm,
    record: { [TEETH_KEY]: ['2', '3'], [lack]: '1', [caries]: '2' },
    settings: () => ({}),
  })
  const choose = (...codes: string[]) => {
    form.set(field, TEETH_KEY, normalizeToothSelection(codes), 'change')
    return [form.record[lack], form.record[caries]]
  }
  expect([choose('2'), choose('1', '2'), choose('3'), choose('2', '3')]).toEqual([
    ['1', ''],
    ['', ''],
    ['', '2'],
    ['1', '2'],
  ])
  expect(['', '1223', '1009', '9'].map((numbers) => checkToothData(numbers).length)).toEqual([0, 1, 2, 1])
})

it.each([
  { chosen: [], open: ['1', '2', '3'] },
  { chosen: ['1'], open: ['1'] },
  { chosen: ['2'], open: ['2', '3'] },
  { chosen: ['1', '2'], open: ['1'] },
])('lets the doctor tap $open while the teeth are $chosen', ({ chosen, open }) => {
  const record = { 'peData.peOrgan.toothType': chosen }
  expect(['1', '2', '3'].filter((code) => canSelectTooth(code, record))).toEqual(open)
})

it('says that something was found with the first text, unless the doctor says otherwise', () => {
  const key = 'healthEvaluation.hlthAssmt'
  const form = useForm({
    definition: checkupForm,
    record: { [key]: '1', [FINDINGS_KEY]: [''] },
    settings: () => ({}),
  })
  const { field } = findField(checkupForm, FINDINGS_KEY)!
  const write = (text: string) => {
    form.set(field, FINDINGS_KEY, [text], 'input')
    return form.record[key]
  }
  expect(['血压', ''].map(write)).toEqual(['2', '1'])
  write('血压')
  form.fill({ [key]: '1' })
  expect(['血压高', '', '杂音'].map(write)).toEqual(['1', '1', '2'])
})

it('says nothing that nobody has found out', () => {
  expect(['', '2'].map(getLevelName)).toEqual(['未评估', '轻度依赖(4-8分)'])
  // The library has the unit in words.
  expect(['日', '3', undefined].map(toTimeUnitCode)).toEqual(['5', '3', ''])
  const drugs = [{ id: '1', ...blankDrug }, { drugName: '氨氯地平' }]
  const stays = createBlankCheckup()['treatmentData.treatmentHistorys'] as FormRecord[]
  const emptied = { ...stays[0], id: '7' }
  const earlier = stays.map((stay) => ({ ...stay, id: '1' }))
  const treatment = { treatmentMadications: drugs, treatmentHistorys: [...stays, emptied, ...earlier] }
  const { oldElderData } = unflatten(createBlankCheckup())
  const row = { id: 1, treatmentData: JSON.stringify(treatment), oldElderData: JSON.stringify(oldElderData) }
  const item = checkupUpload.toItem?.(row, row)
  expect(item).toMatchObject({
    treatmentData: { treatmentMadications: [{ drugName: '氨氯地平' }], treatmentHistorys: [emptied] },
  })
  expect(new Set(Object.values(item?.oldElderData as FormRecord))).toEqual(new Set(['']))
})

it('tells the server of a stay that was emptied, also when an earlier version had numbered both alike', () => {
  const stays = createBlankCheckup()['treatmentData.treatmentHistorys'] as FormRecord[]
  const [hospital, sickbed] = stays.map((stay) => ({ ...stay, id: '1' }))
  const rowWith = (...treatmentHistorys: unknown[]) => ({
    id: 1,
    treatmentData: JSON.stringify({ treatmentHistorys }),
  })
  const stored = rowWith({ ...hospital, reason: '骨折' }, sickbed) as unknown as TableRow<'pushDatas'>
  const [, other] = checkupRowToForm(stored)['treatmentData.treatmentHistorys'] as FormRecord[]
  const row = rowWith(hospital, other)
  expect(checkupUpload.toItem?.(row, row)).toMatchObject({ treatmentData: { treatmentHistorys: [hospital] } })
})
