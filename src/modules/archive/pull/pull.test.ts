/*
 * Checks what pulling records and generating visits leave behind in the database. Most tests store
 * rows with `addModel`, call `savePulledRecord` or `generate`, and compare the rows that are read
 * back. The tests of `fetchCheckups` replace the HTTP request instead and look at the returned
 * lists. `beforeEach` sets up the platform, store and database anew, and `feedback` connects the
 * tests with the dialogs: answers must be queued before the call that asks, and questions and
 * toasts are read after it.
 */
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
import { parsePulledRecords, savePulledRecord } from './pulled-records'

/**
 * Ends in a capital X, so that tests can store the lower-case form and check that both count as
 * the same resident.
 */
const certNumId = '33010619610914002X'
/**
 * A text, because 19 digits exceed `Number.MAX_SAFE_INTEGER`, and a number would lose the last
 * ones.
 */
const itemId = '1734567890123456789'
/**
 * Months count from 0, so this is 2026-05-01, the date of the default check-up. Subtracting 30
 * days gives 2026-04-01, and adding 14 gives 2026-05-15.
 */
const checkupTime = Date.UTC(2026, 4, 1)

let feedback: TestFeedback

// The order matters: the platform provides the SQLite access that the database needs, and
// `useAppStore` needs an active Pinia.
beforeEach(async () => {
  // Failed steps log their error, and several tests cause such failures on purpose.
  vi.spyOn(console, 'error').mockReturnValue()
  feedback = installTestPlatform().feedback
  setActivePinia(createPinia())
  await prepareDatabase()
  // Tests compare the complete list of toasts, so messages from the preparation must not remain in
  // it.
  feedback.toasts.length = 0
  // `createVisit` enters this doctor in a resident's first visit. Later visits keep the doctor of
  // the visit they are copied from.
  useAppStore().setUserInfo({ doctorInfo: { name: '周明慧', doctorNo: 'D1' } })
  // Vitest runs the returned function after each test, so a replaced console, SQLite or HTTP
  // function doesn't leak into the next one.
  return () => vi.restoreAllMocks()
})

/**
 * `IS NOT 1` also keeps rows whose `is_deleted` is NULL, which `<> 1` would drop. Ordering by `id`
 * puts newly inserted rows after the stored row 5, so `.at(-1)` is the latest one. Fails on a row
 * whose `data` isn't valid JSON.
 */
const readRows = async (table: 'profile' | 'followUp') =>
  (await sqlModel(`SELECT * FROM ${table} WHERE is_deleted IS NOT 1 ORDER BY id`)).map(
    ({ data, ...row }) => ({
      ...row,
      data: JSON.parse(String(data)),
    }),
  )

/** Simulates an error when the next row is inserted into the table. */
function failNextInsert(table: string) {
  // Taken before the spy replaces it, so that other statements still reach the database.
  const { run } = platform.sqlite
  const spy = vi.spyOn(platform.sqlite, 'run').mockImplementation((name, sql, values) => {
    if (!/^INSERT/.test(sql) || !sql.includes(table)) return run(name, sql, values)
    // Restores the real function before throwing, so that only one insert fails and a second
    // attempt succeeds.
    spy.mockImplementation(run)
    throw new Error('disk is full')
  })
}

/**
 * Its `id` is the `itemId` of the stored rows, so a stored visit can be recognised even if its
 * date differs.
 */
const serverVisit = { id: itemId, certNumId, followupDate: '2026-05-01', hyptensSymptoms: '1' }
/**
 * Wraps the form like a server response. The additional `null` checks that an empty response
 * doesn't prevent the record before it from being parsed.
 */
const parsePulledRecord = (type: number, name: string, form: object) =>
  parsePulledRecords([{ code: 200, msg: '查询成功', body: { type, [name]: form } }, null])[0]!
/**
 * A function rather than a constant, because the test below saves the record three times and each
 * attempt should start from a newly parsed one.
 */
const createPulledVisit = () => parsePulledRecord(2, 'hyptensFollowUpVO', serverVisit)
const createPulledArchive = () =>
  parsePulledRecord(1, 'basicInfoVO', { id: itemId, certNumId, residentName: '王秀英' })

// The stored rows match in different ways: by resident and day despite a lower-case ID number, by
// the server identifier despite a date in 1970, and by the ID number of the archive.
it.each([
  {
    what: 'a visit on the same day',
    createRecord: createPulledVisit,
    table: 'followUp',
    storedRow: { type: 1, certNumId: certNumId.toLowerCase(), followupDate: checkupTime },
    question: '已有 2026-05-01 的随访，是否覆盖',
  },
  {
    what: 'the same visit with another date',
    createRecord: createPulledVisit,
    table: 'followUp',
    storedRow: { type: 1, certNumId, followupDate: 1, itemId },
    question: '已有 2026-05-01 的随访，是否覆盖',
  },
  {
    what: 'the resident’s archive',
    createRecord: createPulledArchive,
    table: 'profile',
    storedRow: { certNumId: certNumId.toLowerCase() },
    question: '已有个档，是否覆盖',
  },
] as const)(
  'asks before it replaces $what, and keeps the stored row if saving fails',
  async ({ createRecord, table, storedRow, question }) => {
    await addModel(table, { ...storedRow, id: 5, uploadStatus: '已上传', data: '{"photo":"data:a"}' })
    // The first attempt is declined, so nothing may be written.
    feedback.answers.push(false)
    expect(await savePulledRecord(createRecord())).toBe(false)
    expect(feedback.questions.map(({ content }) => content)).toEqual([question])

    // The second attempt is confirmed but fails while inserting. Row 5 must still be there, so a
    // replacement may not lose the stored row when its insert fails.
    failNextInsert(table)
    feedback.answers.push(true)
    expect(await savePulledRecord(createRecord())).toBe(false)
    expect(await readRows(table)).toMatchObject([{ id: 5 }])

    feedback.answers.push(true)
    expect(await savePulledRecord(createRecord())).toBe(true)
    // The replaced row keeps its local `id`, and the photo survives because the server's record
    // has none.
    expect(await readRows(table)).toMatchObject([
      { id: 5, uploadStatus: '已上传', data: { id: itemId, photo: 'data:a' } },
    ])
  },
)

it('merges the server’s archive with unsent changes, and leaves other residents’ archives unchanged', async () => {
  // Only `phoneNum` conflicts: 139 is unsent and wins over the server's 138. `nation` is missing
  // here, so it is taken from the server.
  const editedArchive = { certNumId, residentName: '王秀英', phoneNum: '139' }
  await addModel('profile', [
    { id: 5, certNumId, uploadStatus: '未上传', data: JSON.stringify(editedArchive) },
    { id: 6, certNumId: '1', itemId: '', uploadStatus: '未上传', data: '{}' },
  ])
  feedback.answers.push(true)
  await savePulledRecord(
    parsePulledRecord(1, 'basicInfoVO', { id: '', certNumId, phoneNum: '138', nation: '01' }),
  )
  expect(feedback.toasts).toEqual(['档案插入成功，本机未上传的修改已保留'])
  expect(await readRows('profile')).toMatchObject([
    { id: 5, data: { ...editedArchive, nation: '01' } },
    { id: 6 },
  ])
})

it('recognises the kind of each pulled record, and whether the server has it', async () => {
  // A 404 still yields a record, with `isThere` false, so that its message can be shown. The last
  // response has no body and yields none; `toMatchObject` also compares the length of the array.
  const pulledRecords = parsePulledRecords([
    { code: 200, body: { type: 3, diabatesFollowUpVO: { ...serverVisit, followupDate: '2024-5-3' } } },
    { code: 404, msg: '没有个人档案', body: { type: 1 } },
    { code: 200 },
  ])
  expect(pulledRecords).toMatchObject([
    { name: '档案', isThere: false, msg: '没有个人档案' },
    { name: '糖尿病', isThere: true },
  ])
  expect(await savePulledRecord(pulledRecords[1]!)).toBe(true)
  expect(feedback.toasts).toEqual(['糖尿病插入成功'])
  // The server's type 3 is stored as type 2. The date `2024-5-3` is accepted without leading
  // zeros, and month 4 is May.
  expect(await readRows('followUp')).toMatchObject([
    { type: 2, followupDate: new Date(2024, 4, 3).getTime() },
  ])
})

/**
 * The default history makes the hypertension step run. `changes` replaces whole top-level values,
 * so a test that changes part of `basicInfoVO` has to spread the rest of it.
 */
const createCheckup = (changes: object = {}): PulledCheckup => ({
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

/**
 * Returns the reported steps in order. A failed step is missing from the result instead of
 * throwing. Without a selected day, visits get the dates of their check-ups.
 */
async function generate(checkups: PulledCheckup[], selectedDay = ''): Promise<string[]> {
  const steps: string[] = []
  await generateFromCheckups(checkups, selectedDay, ({ step }) => steps.push(step))
  return steps
}

/**
 * The stored pressure of 120 differs from the 150 of the check-up, so the tests can tell which one
 * was saved.
 */
const lastVisitValues = { hyptensSymptoms: '3', systolicPress: '120', photo: 'data:a', flupDoc: '李医生' }
/**
 * A visit on the same day keeps its agreed date. A copied visit doesn't: its next date is three
 * months after the new visit, 2026-08-01.
 */
const arrangements = { followupMeth: '3', nextFlupDate: '2026-05-15' }
/** Values that must not be copied into the next visit. */
const findings = {
  ...{ reasonRef: '头痛', otherSigns: '眼底出血', checkDate: '2026-03-20' },
  ...{ waistline: '92', inputter: '王医生' },
}
/**
 * The `id` has to disappear when the drug is copied into a new visit, but stay when the same visit
 * is updated.
 */
const drugs = [{ id: 'm1', drugName: '氨氯地平' }]

it.each([
  {
    what: 'creates the first visit in the name of the doctor',
    rows: [{ itemId: null, data: { flupDoc: '周明慧', systolicPress: '150', divisionId: 'g1' } }],
  },
  {
    what: 'copies the last visit without its findings',
    storedColumns: { followupDate: checkupTime - 30 * 86_400_000 },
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
    what: 'copies nothing from a later visit',
    storedColumns: { followupDate: checkupTime + 14 * 86_400_000 },
    rows: [{ id: 5, uploadStatus: '已上传' }, { data: { flupDoc: '周明慧', hyptensSymptoms: '' } }],
  },
  {
    what: 'updates only the measurements of a visit on the same day',
    storedColumns: { followupDate: checkupTime, syncOrphanRevertedToNotUploadedAt: 1 },
    rows: [
      {
        ...{ id: 5, itemId, uploadStatus: '未上传', syncOrphanRevertedToNotUploadedAt: -1 },
        data: {
          ...{ ...lastVisitValues, ...findings, ...arrangements, followupMeth: '1', systolicPress: '150' },
          hyptensFollowUpCurdrugstatList: drugs,
        },
      },
    ],
  },
])('$what', async ({ storedColumns, rows }) => {
  // The first case has no stored visit, so the visit has to start from the blank values.
  if (storedColumns) {
    const enteredValues = {
      ...lastVisitValues,
      ...findings,
      ...arrangements,
      certNumId,
      hyptensFollowUpCurdrugstatList: drugs,
    }
    const data = JSON.stringify(enteredValues)
    const row = { id: 5, itemId, type: 1, certNumId: certNumId.toLowerCase(), uploadStatus: '已上传', data }
    await addModel('followUp', { ...row, ...storedColumns })
  }
  // The second round finds the visit that the first one generated and has to update it, so the
  // expected rows are the same. Each round selects two check-ups of one resident, of which only
  // the last is used, and `2026-5-1` must count as the same day.
  for (const followupDate of ['2026-05-01', '2026-5-1']) {
    expect(await generate([createCheckup(), createCheckup({ followupDate })])).toEqual([
      '1.更新个档',
      '2.新建/更新高血压',
    ])
    expect(await readRows('followUp')).toMatchObject(rows)
    expect(await readRows('profile')).toMatchObject([{ residentName: '王秀英', uploadStatus: '未上传' }])
  }
})

// The earlier visit leads to a new row, and the one on the same day is updated. In both cases
// `.at(-1)` is the visit of 2026-05-01.
it.each([
  ['on an earlier day', checkupTime - 30 * 86_400_000],
  ['on the same day', checkupTime],
])(
  'omits the reason why the resident was missed %s, and recalculates the visit class',
  async (_, followupDate) => {
    useAppStore().toSetOptions({ followupClass: { value: true, systolicPress: 140, systolicPress1: 150 } })
    // The next date was agreed after a missed visit, so it is replaced by 2026-08-01, although
    // agreed dates are otherwise kept.
    const missedVisitValues = { visitEffect: '2', noVisitReason: '1', nextFlupDate: '2026-05-08' }
    const data = { certNumId, ...missedVisitValues, systolicPress: '', followupClass: '1' }
    await addModel('followUp', { id: 5, type: 1, certNumId, followupDate, data: JSON.stringify(data) })
    await generate([createCheckup()])
    const metValues = { visitEffect: '', noVisitReason: '', nextFlupDate: '2026-08-01' }
    const measuredValues = { systolicPress: '150', followupClass: '2' }
    expect((await readRows('followUp')).at(-1)).toMatchObject({ data: { ...metValues, ...measuredValues } })
  },
)

it.each([
  { what: 'for the same blood pressure', followupClass: '2', systolicPress: '150' },
  { what: 'for an adverse reaction', followupClass: '3', systolicPress: '130' },
])('keeps the visit class that the doctor selected: $what', async ({ what, ...selectedValues }) => {
  // The measured 150 is below both limits, so a recalculation would be noticeable. The first case
  // avoids it because 150 was already stored. In the second, the pressure changes from 130 to 150,
  // but class 3 isn't derived from measurements.
  useAppStore().toSetOptions({ followupClass: { value: true, systolicPress: 160, systolicPress1: 160 } })
  // The diastolic pressure equals that of the check-up, so only the systolic one can cause a
  // recalculation.
  const data = { certNumId, diastolicPress: '90', ...selectedValues }
  await addModel('followUp', {
    id: 5,
    type: 1,
    certNumId,
    followupDate: checkupTime,
    data: JSON.stringify(data),
  })
  await generate([createCheckup()])
  const { followupClass } = selectedValues
  expect(await readRows('followUp')).toMatchObject([{ data: { systolicPress: '150', followupClass } }])
})

it('uses a check-up of another day only to fill gaps in a visit', async () => {
  useAppStore().toSetOptions({ followupClass: { value: true, systolicPress: 140, systolicPress1: 140 } })
  // The missing diastolic pressure stays empty: the stored 158 differs from the 150 of the
  // check-up, and 158/90 would mix two days. As no pressure is new, the class also stays.
  const storedValues = { systolicPress: '158', diastolicPress: '', followupClass: '1', followupMeth: '3' }
  const data = { certNumId, ...storedValues, hyptensFollowUpCurdrugstatList: drugs }
  // Height 0 and an empty weight both count as missing, so their group can be filled with 160 and
  // 60.
  const storedData = JSON.stringify({ ...data, height: 0, weight: '' })
  await addModel('followUp', { id: 5, type: 1, certNumId, followupDate: checkupTime, data: storedData })
  // Differs from the stored drug, which must remain because a filled drug list isn't a gap.
  const checkListMainDrugUseList = [{ drugName: '缬沙坦' }]
  await generate([createCheckup({ followupDate: '2026-04-20', checkListMainDrugUseList })], '2026-05-01')
  expect(await readRows('followUp')).toMatchObject([
    { id: 5, data: { ...data, height: '160', weight: '60' } },
  ])
})

// The calls build on each other: the first creates the visit of 2026-05-01 from the one 30 days
// before the check-up time, and the later ones update it.
it('adds later glucose results to the generated visit and updates its class, but never combines results of two days', async () => {
  useAppStore().toSetOptions({ followupClass: { value: true, fasBdGluMg: 7 } })
  const diabetesHistory = { basicInfoHistoryList: [{ historyName: '0203', value: ['有'] }] }
  const { basicInfoVO } = createCheckup()
  // Replaces the hypertension history, so that only the diabetes step runs after the archive step.
  const results = { basicInfoVO: { ...basicInfoVO, ...diabetesHistory } }
  const lastVisit = { certNumId, followupClass: '1', glyHemo: '', checkDate: '2026-03-20' }
  const row = { type: 2, certNumId, followupDate: checkupTime - 30 * 86_400_000 }
  await addModel('followUp', { ...row, id: 5, data: JSON.stringify(lastVisit) })
  const generateLatestVisit = async (values: object) => {
    await generate([createCheckup({ ...results, followupDate: '2026-04-20', ...values })], '2026-05-01')
    return (await readRows('followUp')).at(-1)
  }
  // `glyHemo` is empty, so the copied `checkDate` has no result to belong to and moves to the day
  // of the new visit.
  expect(await generateLatestVisit({})).toMatchObject({
    data: { followupClass: '1', checkDate: '2026-05-01' },
  })
  // Some servers send 0 until the result is available.
  expect(await generateLatestVisit({ fastingBloodGlucose: '0' })).toMatchObject({ data: { fasBdGluMg: '' } })
  // 12.5 fills the empty value and is above the limit of 7, so the class changes from 1 to 2.
  const expectedFasting = { data: { fasBdGluMg: '12.5', followupClass: '2' } }
  expect(await generateLatestVisit({ fastingBloodGlucose: '12.5' })).toMatchObject(expectedFasting)
  const postprandialBloodGlucose = '15.2'
  // With 6.1, the check-up contradicts the stored 12.5, so its 15.2 isn't added either. With 12.5,
  // both results belong together and the gap is filled.
  for (const [fastingBloodGlucose, posBdGluMg] of [
    ['6.1', ''],
    ['12.5', '15.2'],
  ])
    expect(await generateLatestVisit({ fastingBloodGlucose, postprandialBloodGlucose })).toMatchObject({
      data: { ...expectedFasting.data, posBdGluMg },
    })
})

// `createVisit` takes the name from the check-up only for a first visit. Here the current values
// come from the archive, which is saved in the step before. The former visit keeps its old name
// and grid.
it('stores the next visit with the resident’s current name and grid', async () => {
  const lastVisit = { certNumId, residentName: '王秀', divisionId: 'g0' }
  const row = { ...lastVisit, type: 1, followupDate: checkupTime - 30 * 86_400_000, uploadStatus: '已上传' }
  await addModel('followUp', { ...row, id: 5, data: JSON.stringify(lastVisit) })
  await generate([createCheckup()])
  const currentValues = { residentName: '王秀英', divisionId: 'g1' }
  expect(await readRows('followUp')).toMatchObject([lastVisit, { ...currentValues, data: currentValues }])
})

it('keeps unsent changes in an archive that is updated from a check-up', async () => {
  // The unsent name differs from that in the check-up and must win. `divisionId` is missing, so
  // the check-up supplies it.
  const editedArchive = { certNumId, residentName: '王秀兰', phoneNum: '139' }
  const row = { id: 5, certNumId, residentName: '王秀兰', uploadStatus: '未上传' }
  await addModel('profile', { ...row, data: JSON.stringify(editedArchive) })
  await generate([createCheckup()])
  expect(await readRows('profile')).toMatchObject([{ ...row, data: { ...editedArchive, divisionId: 'g1' } }])
})

it('updates the archive and generates visits under an ID number that was corrected on this device', async () => {
  const correctedIdentity = { certNumId: '110101196003153139', residentName: '王秀英' }
  // `serverData` holds the former ID number and `data` the corrected one, so the correction counts
  // as a change made on this device.
  const [serverData, data] = [
    { ...correctedIdentity, certNumId, id: itemId },
    { ...correctedIdentity, id: itemId },
  ].map((one) => JSON.stringify(one))
  const columns = { id: 5, itemId, uploadStatus: '未上传' }
  await addModel('profile', { ...columns, ...correctedIdentity, data, serverData })
  const { basicInfoVO } = createCheckup()
  // The ID numbers differ, so the archive is only found because `basicInfoVO.id` equals its
  // `itemId`.
  expect(await generate([createCheckup({ basicInfoVO: { ...basicInfoVO, id: itemId } })])).toHaveLength(2)
  expect(await readRows('profile')).toMatchObject([{ id: 5, ...correctedIdentity }])
  // `saveArchives` returns the check-up with the archive's ID number, and the visit step has to
  // use that one. Otherwise the visit would be stored under the former number.
  expect(await readRows('followUp')).toMatchObject([correctedIdentity])
})

it('leaves a damaged archive unchanged, and doesn’t report it as updated', async () => {
  // The JSON text is cut off, so it can't be parsed.
  const damagedRow = { id: 5, certNumId, uploadStatus: '未上传', data: '{"residentName":"王秀' }
  await addModel('profile', damagedRow)
  // The archive step saves nothing and is therefore not reported, but the visit is still
  // generated.
  expect(await generate([createCheckup()])).toEqual(['2.新建/更新高血压'])
  // Reads the row directly, because `readRows` would fail while parsing its `data`.
  expect(await sqlModel('SELECT * FROM profile')).toMatchObject([damagedRow])
})

it.each([
  ['skips a check-up whose archive has no ID number', { certNumId: '' }, ['王秀英']],
  ['skips a check-up with another resident’s archive', { certNumId: '330106197011230030' }, ['王秀英']],
  ['returns a check-up with the resident’s archive', { certNumId: certNumId.toLowerCase() }, []],
])('%s', async (_, archive, skipped) => {
  // The ID number of the check-up stays the same, and only that of its archive varies. In the last
  // case it differs just in the case of the X.
  const result = { certNumId, basicInfoVO: { residentName: '王秀英', ...archive } }
  vi.spyOn(platform.http, 'request').mockResolvedValue({ status: 200, data: { code: 200, data: [result] } })
  setCachedConfig('sysWebUrl', 'http://server')
  const fetched = await fetchCheckups({ from: '2026-05-01', to: '2026-05-02', ip: '1' })
  expect(fetched).toMatchObject({ checkups: { length: skipped.length ? 0 : 1 }, skipped })
})

// The server sends `null` here instead of an empty array.
it('returns an empty list if the server has no check-ups', async () => {
  vi.spyOn(platform.http, 'request').mockResolvedValue({ status: 200, data: { code: 200, data: null } })
  setCachedConfig('sysWebUrl', 'http://server')
  const fetched = await fetchCheckups({ from: '2026-05-01', to: '2026-05-02', ip: '1' })
  expect(fetched).toEqual({ checkups: [], skipped: [] })
})

it('dates the generated visit to the day that the doctor selected', async () => {
  await generate([createCheckup()], '2024-11-30')
  // The selected day takes precedence over the check-up's date. Three months after November 30
  // would be February 30, so the last day of February is used.
  const dates = { followupDate: '2024-11-30', nextFlupDate: '2025-02-28' }
  expect(await readRows('followUp')).toMatchObject([{ followupDate: Date.UTC(2024, 10, 30), data: dates }])
})

it('doesn’t report visits as generated if they couldn’t be saved', async () => {
  // The archive is inserted into another table, so its step succeeds and is reported before the
  // visit fails.
  failNextInsert('followUp')
  expect(await generate([createCheckup()])).toEqual(['1.更新个档'])
  expect(feedback.toasts).toEqual(['批量新增随访失败了'])
})
