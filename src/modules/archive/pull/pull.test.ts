import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { addModel, sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { useAppStore } from '@/store/app'
import { fetchCheckups, type PulledCheckup } from './checkups'
import { generateFromCheckups } from './generate'
import { parseResidentParts, saveResidentPart } from './resident-parts'

const certNumId = '33010619610914002X'
const itemId = '1734567890123456789'
const day = Date.UTC(2026, 4, 1)

let feedback: TestFeedback

beforeEach(async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  feedback = installTestPlatform().feedback
  setActivePinia(createPinia())
  await prepareDatabase()
  feedback.toasts.length = 0
  useAppStore().setUserInfo({ doctorInfo: { name: '周明慧', doctorNo: 'D1' } })
  return () => vi.restoreAllMocks()
})

const rowsOf = async (table: 'profile' | 'followUp') =>
  (await sqlModel(`SELECT * FROM ${table} WHERE is_deleted IS NOT 1 ORDER BY id`)).map(
    ({ data, ...row }) => ({
      ...row,
      data: JSON.parse(String(data)),
    }),
  )

/** The next record can't be stored. */
function failOnce(table: string) {
  const { run } = platform.sqlite
  const spy = vi.spyOn(platform.sqlite, 'run').mockImplementation((name, sql, values) => {
    if (!/^INSERT/.test(sql) || !sql.includes(table)) return run(name, sql, values)
    spy.mockImplementation(run)
    throw new Error('disk is full')
  })
}

const visit = { id: itemId, certNumId, followupDate: '2026-05-01', hyptensSymptoms: '1' }
const partOf = (type: number, name: string, form: object) =>
  parseResidentParts([{ code: 200, msg: '查询成功', body: { type, [name]: form } }, null])[0]!
const hypertension = () => partOf(2, 'hyptensFollowUpVO', visit)
const archive = () => partOf(1, 'basicInfoVO', { id: itemId, certNumId, residentName: '王秀英' })

it.each([
  {
    what: 'a visit of that day',
    part: hypertension,
    table: 'followUp',
    known: { type: 1, certNumId: certNumId.toLowerCase(), followupDate: day },
    question: '已有 2026-05-01 的随访，是否覆盖',
  },
  {
    what: 'the same visit with another day',
    part: hypertension,
    table: 'followUp',
    known: { type: 1, certNumId, followupDate: 1, itemId },
    question: '已有 2026-05-01 的随访，是否覆盖',
  },
  {
    what: 'an archive of the resident',
    part: archive,
    table: 'profile',
    known: { certNumId: certNumId.toLowerCase() },
    question: '已有个档，是否覆盖',
  },
] as const)(
  'asks before $what is replaced, and keeps it when that fails',
  async ({ part, table, known, question }) => {
    await addModel(table, { ...known, id: 5, uploadStatus: '已上传', data: '{"photo":"data:a"}' })
    feedback.answers.push(false)
    expect(await saveResidentPart(part())).toBe(false)
    expect(feedback.questions.map(({ content }) => content)).toEqual([question])

    failOnce(table)
    feedback.answers.push(true)
    expect(await saveResidentPart(part())).toBe(false)
    expect(await rowsOf(table)).toMatchObject([{ id: 5 }])

    feedback.answers.push(true)
    expect(await saveResidentPart(part())).toBe(true)
    expect(await rowsOf(table)).toMatchObject([
      { id: 5, uploadStatus: '已上传', data: { id: itemId, photo: 'data:a' } },
    ])
  },
)

it('takes over what the server has beside what was changed here, and leaves archives of others alone', async () => {
  const edited = { certNumId, residentName: '王秀英', phoneNum: '139' }
  await addModel('profile', [
    { id: 5, certNumId, uploadStatus: '未上传', data: JSON.stringify(edited) },
    { id: 6, certNumId: '1', itemId: '', uploadStatus: '未上传', data: '{}' },
  ])
  feedback.answers.push(true)
  await saveResidentPart(partOf(1, 'basicInfoVO', { id: '', certNumId, phoneNum: '138', nation: '01' }))
  expect(feedback.toasts).toEqual(['档案插入成功，本机未上传的修改已保留'])
  expect(await rowsOf('profile')).toMatchObject([{ id: 5, data: { ...edited, nation: '01' } }, { id: 6 }])
})

it('files a visit under the list that it came in, and tells what can be stored', async () => {
  const parts = parseResidentParts([
    { code: 200, body: { type: 3, diabatesFollowUpVO: { ...visit, followupDate: '2024-5-3' } } },
    { code: 404, msg: '没有个人档案', body: { type: 1 } },
    { code: 200 },
  ])
  expect(parts).toMatchObject([
    { name: '档案', isThere: false, msg: '没有个人档案' },
    { name: '糖尿病', isThere: true },
  ])
  expect(await saveResidentPart(parts[1]!)).toBe(true)
  expect(feedback.toasts).toEqual(['糖尿病插入成功'])
  expect(await rowsOf('followUp')).toMatchObject([{ type: 2, followupDate: new Date(2024, 4, 3).getTime() }])
})

const checkup = (changes: object = {}): PulledCheckup => ({
  certNumId,
  followupDate: '2026-05-01',
  height: '160',
  weight: '60',
  systolicPress: '150',
  diastolicPress: '90',
  basicInfoVO: {
    certNumId,
    residentName: '王秀英',
    divisionId: 'g1',
    basicInfoHistoryList: [{ historyName: '0202', value: ['有'] }],
  },
  ...changes,
})

async function generate(checkups: PulledCheckup[], chosenDay = ''): Promise<string[]> {
  const told: string[] = []
  await generateFromCheckups(checkups, chosenDay, ({ step }) => told.push(step))
  return told
}

const stored = { hyptensSymptoms: '3', systolicPress: '120', photo: 'data:a', flupDoc: '李医生' }
const agreed = { followupMeth: '3', nextFlupDate: '2026-05-15' }
/** What was true of one day, and who sent it. */
const found = {
  ...{ reasonRef: '头痛', otherSigns: '眼底出血', checkDate: '2026-03-20' },
  ...{ waistline: '92', inputter: '王医生' },
}
const drugs = [{ id: 'm1', drugName: '氨氯地平' }]

it.each([
  {
    what: "a resident's first visit is the doctor's",
    rows: [{ itemId: null, data: { flupDoc: '周明慧', systolicPress: '150', divisionId: 'g1' } }],
  },
  {
    what: 'a later visit goes on from the last one',
    known: { followupDate: day - 30 * 86_400_000 },
    rows: [
      { id: 5, uploadStatus: '已上传' },
      {
        itemId: null,
        uploadStatus: '未上传',
        data: {
          ...{ flupDoc: '李医生', hyptensSymptoms: '3', photo: '', systolicPress: '150', id: '' },
          ...{ reasonRef: '', otherSigns: '', checkDate: '', waistline: '', inputter: '' },
          ...{ followupMeth: '1', nextFlupDate: '2026-08-01' },
          hyptensFollowUpCurdrugstatList: [{ drugName: '氨氯地平' }],
        },
      },
    ],
  },
  {
    what: 'an earlier visit knows nothing of a later one',
    known: { followupDate: day + 14 * 86_400_000 },
    rows: [{ id: 5, uploadStatus: '已上传' }, { data: { flupDoc: '周明慧', hyptensSymptoms: '' } }],
  },
  {
    what: 'a visit of that day takes the measurements and keeps the rest',
    known: { followupDate: day, syncOrphanRevertedToNotUploadedAt: 1 },
    rows: [
      {
        ...{ id: 5, itemId, uploadStatus: '未上传', syncOrphanRevertedToNotUploadedAt: -1 },
        data: {
          ...{ ...stored, ...found, ...agreed, followupMeth: '1', systolicPress: '150' },
          hyptensFollowUpCurdrugstatList: drugs,
        },
      },
    ],
  },
])('$what', async ({ known, rows }) => {
  if (known) {
    const entered = { ...stored, ...found, ...agreed, certNumId, hyptensFollowUpCurdrugstatList: drugs }
    const data = JSON.stringify(entered)
    const row = { id: 5, itemId, type: 1, certNumId: certNumId.toLowerCase(), uploadStatus: '已上传', data }
    await addModel('followUp', { ...row, ...known })
  }
  for (const followupDate of ['2026-05-01', '2026-5-1']) {
    expect(await generate([checkup(), checkup({ followupDate })])).toEqual([
      '1.更新个档',
      '2.新建/更新高血压',
    ])
    expect(await rowsOf('followUp')).toMatchObject(rows)
    expect(await rowsOf('profile')).toMatchObject([{ residentName: '王秀英', uploadStatus: '未上传' }])
  }
})

it.each([
  ['of another day', day - 30 * 86_400_000],
  ['of that day', day],
])(
  'says of nobody who was examined that they were missed, nor that a high pressure is satisfactory, after a visit %s',
  async (_, followupDate) => {
    useAppStore().toSetOptions({ followupClass: { value: true, systolicPress: 140, systolicPress1: 150 } })
    const missed = { visitEffect: '2', noVisitReason: '1', nextFlupDate: '2026-05-08' }
    const data = { certNumId, ...missed, systolicPress: '', followupClass: '1' }
    await addModel('followUp', { id: 5, type: 1, certNumId, followupDate, data: JSON.stringify(data) })
    await generate([checkup()])
    const met = { visitEffect: '', noVisitReason: '', nextFlupDate: '2026-08-01' }
    const measured = { systolicPress: '150', followupClass: '2' }
    expect((await rowsOf('followUp')).at(-1)).toMatchObject({ data: { ...met, ...measured } })
  },
)

it.each([
  { what: 'for the same pressure', followupClass: '2', systolicPress: '150' },
  { what: 'of a reaction, whatever the pressure', followupClass: '3', systolicPress: '130' },
])('keeps the class that the doctor has chosen that day $what', async ({ what, ...chosen }) => {
  useAppStore().toSetOptions({ followupClass: { value: true, systolicPress: 160, systolicPress1: 160 } })
  const data = { certNumId, diastolicPress: '90', ...chosen }
  await addModel('followUp', { id: 5, type: 1, certNumId, followupDate: day, data: JSON.stringify(data) })
  await generate([checkup()])
  const { followupClass } = chosen
  expect(await rowsOf('followUp')).toMatchObject([{ data: { systolicPress: '150', followupClass } }])
})

it('fills only gaps of a visit with what was found on another day', async () => {
  useAppStore().toSetOptions({ followupClass: { value: true, systolicPress: 140, systolicPress1: 140 } })
  const known = { systolicPress: '158', diastolicPress: '', followupClass: '1', followupMeth: '3' }
  const data = { certNumId, ...known, hyptensFollowUpCurdrugstatList: drugs }
  const before = JSON.stringify({ ...data, height: 0, weight: '' })
  await addModel('followUp', { id: 5, type: 1, certNumId, followupDate: day, data: before })
  const checkListMainDrugUseList = [{ drugName: '缬沙坦' }]
  await generate([checkup({ followupDate: '2026-04-20', checkListMainDrugUseList })], '2026-05-01')
  expect(await rowsOf('followUp')).toMatchObject([{ id: 5, data: { ...data, height: '160', weight: '60' } }])
})

it('takes each glucose that the laboratory adds later with its class, but beside none of another day', async () => {
  useAppStore().toSetOptions({ followupClass: { value: true, fasBdGluMg: 7 } })
  const diabetic = { basicInfoHistoryList: [{ historyName: '0203', value: ['有'] }] }
  const { basicInfoVO } = checkup()
  const results = { basicInfoVO: { ...basicInfoVO, ...diabetic } }
  const last = { certNumId, followupClass: '1', glyHemo: '', checkDate: '2026-03-20' }
  const row = { type: 2, certNumId, followupDate: day - 30 * 86_400_000 }
  await addModel('followUp', { ...row, id: 5, data: JSON.stringify(last) })
  const visitAfter = async (values: object) => {
    await generate([checkup({ ...results, followupDate: '2026-04-20', ...values })], '2026-05-01')
    return (await rowsOf('followUp')).at(-1)
  }
  expect(await visitAfter({})).toMatchObject({ data: { followupClass: '1', checkDate: '2026-05-01' } })
  // So some servers say that the result isn't there yet.
  expect(await visitAfter({ fastingBloodGlucose: '0' })).toMatchObject({ data: { fasBdGluMg: '' } })
  const fasting = { data: { fasBdGluMg: '12.5', followupClass: '2' } }
  expect(await visitAfter({ fastingBloodGlucose: '12.5' })).toMatchObject(fasting)
  const postprandialBloodGlucose = '15.2'
  for (const [fastingBloodGlucose, posBdGluMg] of [
    ['6.1', ''],
    ['12.5', '15.2'],
  ])
    expect(await visitAfter({ fastingBloodGlucose, postprandialBloodGlucose })).toMatchObject({
      data: { ...fasting.data, posBdGluMg },
    })
})

it('files the next visit where the resident lives by now, under the name of today', async () => {
  const last = { certNumId, residentName: '王秀', divisionId: 'g0' }
  const row = { ...last, type: 1, followupDate: day - 30 * 86_400_000, uploadStatus: '已上传' }
  await addModel('followUp', { ...row, id: 5, data: JSON.stringify(last) })
  await generate([checkup()])
  const now = { residentName: '王秀英', divisionId: 'g1' }
  expect(await rowsOf('followUp')).toMatchObject([last, { ...now, data: now }])
})

it('keeps what was changed in an archive and not sent yet', async () => {
  const edited = { certNumId, residentName: '王秀兰', phoneNum: '139' }
  const row = { id: 5, certNumId, residentName: '王秀兰', uploadStatus: '未上传' }
  await addModel('profile', { ...row, data: JSON.stringify(edited) })
  await generate([checkup()])
  expect(await rowsOf('profile')).toMatchObject([{ ...row, data: { ...edited, divisionId: 'g1' } }])
})

it('files everything under the ID number that was corrected here', async () => {
  const corrected = { certNumId: '110101196003153139', residentName: '王秀英' }
  const [before, data] = [
    { ...corrected, certNumId, id: itemId },
    { ...corrected, id: itemId },
  ].map((one) => JSON.stringify(one))
  const columns = { id: 5, itemId, uploadStatus: '未上传' }
  await addModel('profile', { ...columns, ...corrected, data, serverData: before })
  const { basicInfoVO } = checkup()
  expect(await generate([checkup({ basicInfoVO: { ...basicInfoVO, id: itemId } })])).toHaveLength(2)
  expect(await rowsOf('profile')).toMatchObject([{ id: 5, ...corrected }])
  expect(await rowsOf('followUp')).toMatchObject([corrected])
})

it('leaves an archive that cannot be read as it is, and calls it not updated', async () => {
  const damaged = { id: 5, certNumId, uploadStatus: '未上传', data: '{"residentName":"王秀' }
  await addModel('profile', damaged)
  expect(await generate([checkup()])).toEqual(['2.新建/更新高血压'])
  expect(await sqlModel('SELECT * FROM profile')).toMatchObject([damaged])
})

it.each([
  ['has no ID number', { certNumId: '' }, ['王秀英']],
  ['is of another person', { certNumId: '330106197011230030' }, ['王秀英']],
  ['is of the person', { certNumId: certNumId.toLowerCase() }, []],
])('gives nobody a check-up whose archive %s', async (_, archive, skipped) => {
  const result = { certNumId, basicInfoVO: { residentName: '王秀英', ...archive } }
  vi.spyOn(platform.http, 'request').mockResolvedValue({ status: 200, data: { code: 200, data: [result] } })
  setCachedConfig('sysWebUrl', 'http://server')
  const fetched = await fetchCheckups({ from: '2026-05-01', to: '2026-05-02', ip: '1' })
  expect(fetched).toMatchObject({ checkups: { length: skipped.length ? 0 : 1 }, skipped })
})

it('leaves no results of other days on the screen where the server has none', async () => {
  vi.spyOn(platform.http, 'request').mockResolvedValue({ status: 200, data: { code: 200, data: null } })
  setCachedConfig('sysWebUrl', 'http://server')
  const fetched = await fetchCheckups({ from: '2026-05-01', to: '2026-05-02', ip: '1' })
  expect(fetched).toEqual({ checkups: [], skipped: [] })
})

it('dates the visits as the doctor says', async () => {
  await generate([checkup()], '2024-11-30')
  const dates = { followupDate: '2024-11-30', nextFlupDate: '2025-02-28' }
  expect(await rowsOf('followUp')).toMatchObject([{ followupDate: Date.UTC(2024, 10, 30), data: dates }])
})

it('calls nothing generated that was not written', async () => {
  failOnce('followUp')
  expect(await generate([checkup()])).toEqual(['1.更新个档'])
  expect(feedback.toasts).toEqual(['批量新增随访失败了'])
})
