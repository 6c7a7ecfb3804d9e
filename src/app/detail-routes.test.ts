/*
 * Runs the look-ups behind the menu entries against a prepared test database and compares the
 * page, parameters, notice or error that they return. The first table of cases covers each kind of
 * record, and the tests after it cover ID numbers, stored lists and deleted households. The last
 * group leaves the menu entries aside and checks the time limit with look-ups of its own.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { addModel, findModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { DETAIL_ROUTES } from './detail-routes'
import { resolveWithTimeout } from './header/resolve-with-timeout'

/**
 * Ends in a letter, which the test of upper and lower case needs.
 */
const certNumId = '11010519491231002X'
const residentName = '王桂兰'
const formFolder = '/pages/demo/fang'

/**
 * Records the questions put to the doctor in `questions`. A test queues the replies in `answers`
 * before the look-up that asks.
 */
let feedback: TestFeedback

beforeEach(async () => {
  feedback = installTestPlatform().feedback
  await prepareDatabase()
})

/**
 * Goes through `resolveWithTimeout` instead of calling the look-up directly, because that supplies
 * the `ask` function for questions.
 */
const findDetailPage = (routeKey: string, certNum = certNumId) =>
  resolveWithTimeout(DETAIL_ROUTES.get(routeKey)!, certNum)

/**
 * Each item is a table's name followed by the rows to insert into it, so one case can fill several
 * tables.
 */
type TableRows = [table: string, ...rows: Record<string, unknown>[]][]

/**
 * Each argument becomes an entry of the disease history. Without arguments, the resident has an
 * archive but no disease.
 */
const createArchiveRows = (...basicInfoHistoryList: object[]): TableRows[number] => [
  'profile',
  { id: 5, certNumId, residentName, data: { residentName, certNumId, basicInfoHistoryList } },
]
/**
 * Has no `value` key at all and still counts as having the disease, unlike the entry with an empty
 * `value` in a case below.
 */
const hypertensionHistoryEntry = { historyName: '0202', id: 7 }
/**
 * Only row 2 may be found: row 1 is older, row 3 is deleted, row 4 has another type and row 5
 * belongs to another resident. The last three have later dates, so a missing condition would show
 * up as a wrong ID.
 */
const visitRows: TableRows[number] = [
  'followUp',
  { id: 1, certNumId, type: 1, followupDate: 100 },
  { id: 2, certNumId, type: 1, followupDate: 300 },
  { id: 3, certNumId, type: 1, followupDate: 400, is_deleted: 1 },
  { id: 4, certNumId, type: 2, followupDate: 500 },
  { id: 5, certNumId: 'another', type: 1, followupDate: 600 },
]
/**
 * A new visit has no ID yet, so the form gets the resident's name and number instead.
 */
const newVisitParams = { mode: 'info', type: 'switch', data: { residentName, certNumId } }

// Each case gives its title, route key, rows and expected result. In the contract case, rows 1 and
// 2 share `lastTime` 9 and row 3 has none. The expected ID 2 means that the higher ID wins a tie
// and that a contract without a time doesn't count as the latest, although its ID is the highest.
it.each<[string, string, TableRows, object]>([
  [
    'the latest visit of a kind',
    'hypertension-followup',
    [visitRows],
    { url: `${formFolder}/heightVisit`, params: { mode: 'info', type: 'edit', id: 2 } },
  ],
  [
    'a new visit for a resident with the disease',
    'hypertension-followup',
    [createArchiveRows(hypertensionHistoryEntry)],
    { url: `${formFolder}/heightVisit`, params: newVisitParams, notice: '暂无高血压随访，跳转到新增页面' },
  ],
  [
    'no visit if the archive lists the disease without a value',
    'hypertension-followup',
    [createArchiveRows({ historyName: '0202', value: '' })],
    { error: '该居民没有高血压' },
  ],
  [
    'a new COPD visit for a resident with COPD',
    'copd-followup',
    [createArchiveRows({ historyName: '0204', value: '1' })],
    { url: `${formFolder}/copdVisit`, params: newVisitParams, notice: '暂无慢阻肺随访，跳转到新增页面' },
  ],
  [
    'no visit if the archive is damaged',
    'diabetes-followup',
    [['profile', { certNumId, data: '{"basicInfo' }]],
    { error: '查询个人档案失败' },
  ],
  ['no visit without an archive', 'diabetes-followup', [], { error: '暂无个人档案,无法转换随访' }],
  [
    'a new general visit for a resident without a disease',
    'common-followup',
    [createArchiveRows()],
    { url: `${formFolder}/commonVisit`, params: newVisitParams, notice: '暂无一般人群随访，跳转到新增页面' },
  ],
  ['no general visit without an archive', 'common-followup', [], { error: '暂无个人档案,无法随访' }],
  [
    'a new contract with the values of the latest one',
    'person-sign',
    [
      createArchiveRows(),
      [
        'personSign',
        { id: 1, certNumId, lastTime: 9 },
        { id: 2, certNumId, lastTime: 9 },
        { id: 3, certNumId },
      ],
    ],
    { url: `${formFolder}/personSign`, params: { type: 'create', id: 2 } },
  ],
  [
    'an empty contract if there is none',
    'person-sign',
    [createArchiveRows()],
    {
      url: `${formFolder}/personSign`,
      params: { type: 'create1', certNumId, residentName, specPopClass: null },
    },
  ],
  ['no contract without an archive', 'person-sign', [], { error: '无个人档案，请先建个人档案' }],
  [
    'the archive',
    'profile',
    [createArchiveRows()],
    { url: '/pages/demo/info/index', params: { mode: 'info', type: 'edit', id: 5 } },
  ],
  [
    'the household, on its tab for contracts',
    'family-sign',
    [['familyFile', { id: 3, headCertNum: certNumId }]],
    { url: `${formFolder}/familyInfo`, params: { mode: 'info', type: 'edit', id: 3, index: 2 } },
  ],
  [
    'an error that names the head, for another member of the household',
    'family-sign',
    [
      [
        'familyFile',
        { id: 3, headResidentName: '李强', headCertNum: '1', data: { familyMemberList: [{ certNumId }] } },
      ],
    ],
    { error: '该居民是李强家的成员，请从户主打开家庭档案和签约' },
  ],
  [
    'a new dietary visit, even without an archive',
    'tcm-dietary',
    [],
    { url: '/pages/demo/dietary/tcm-dietary-form', params: { mode: 'info', type: 'create', certNumId } },
  ],
])('finds the page for a menu entry: %s', async (_case, routeKey, rows, expectedResult) => {
  // Inserts the rows one after another, in the order in which the case lists them.
  for (const [table, ...records] of rows) for (const record of records) await addModel(table, record)
  // Compares only the listed properties, so a case can leave out a notice or parameter that it
  // isn't about.
  expect(await findDetailPage(routeKey)).toMatchObject(expectedResult)
})

it('ignores the case of the last letter of ID numbers', async () => {
  // The records get the lower-case "x", while the search below uses the upper-case "X".
  const lowerCaseNumber = certNumId.toLowerCase()
  for (const table of ['profile', 'commonFollowUp', 'personSign'])
    await addModel(table, { id: 8, certNumId: lowerCaseNumber, data: {} })
  await addModel('familyFile', { id: 8, headCertNum: lowerCaseNumber })
  for (const routeKey of ['profile', 'common-followup', 'person-sign', 'family-file'])
    expect(await findDetailPage(routeKey)).toMatchObject({ params: { id: 8 } })
  // The list of special archives is in the storage, not in a table, so it needs its own entry. Its
  // page gets the ID number instead of a record's ID, hence the check for a `url` only.
  platform.storage.set('gxyMindList', JSON.stringify([{ certNumId: lowerCaseNumber }]))
  expect(await findDetailPage('hypertension-archive')).toHaveProperty('url')
})

it('finds no records for a resident without an ID number', async () => {
  // Rows with an empty number exist on purpose: a search that compared "" with "" would find them
  // and open a stranger's record.
  await addModel('profile', { id: 1, certNumId: '', data: {} })
  // This one is deleted, so a match would lead to a question about restoring it. The last check
  // makes sure that none was asked.
  await addModel('familyFile', { id: 1, headCertNum: '', is_deleted: 1 })
  expect(await findDetailPage('profile', '')).toEqual({ error: '暂无数据' })
  expect(await findDetailPage('family-file', '')).toEqual({ error: '暂无数据' })
  expect(feedback.questions).toEqual([])
})

it('finds a special archive if it is in the stored list, and none if the list is damaged', async () => {
  const target = { url: `${formFolder}/heightDiagnose`, params: { mode: 'info', type: 'edit', certNumId } }
  // The order matters, because all three lists are stored under the same key. A set of numbers
  // remembered from the second list would wrongly find the resident in the damaged third one.
  for (const [storedList, expectedResult] of [
    ['[{"certNumId":"1"}]', { error: '暂无数据' }],
    [JSON.stringify([{ certNumId }]), target],
    ['[{"certNumId":', { error: '暂无数据' }],
  ] as const) {
    platform.storage.set('gxyMindList', storedList)
    expect(await findDetailPage('hypertension-archive')).toEqual(expectedResult)
  }
})

describe('deleted households', () => {
  const deletedHousehold = { headCertNum: certNumId, is_deleted: 1 }

  // The expected summaries show both sources of the member count: the text column with two names
  // separated by "，" gives 2, and the form's list with three entries gives 3.
  it.each<[string, object, string]>([
    [
      'values in its columns',
      { familyMembers: '王桂兰@本人，李强@子', detailAddr: '1号' },
      '家庭成员2人，地址已填',
    ],
    [
      'values in its form',
      { data: { familyMemberList: [{}, {}, {}], signingStatus: '1' } },
      '家庭成员3人，已填签约状态',
    ],
    ['no values', {}, '基本未填写'],
  ])(
    'restores a deleted household only if the doctor confirms it, and says what it contains: %s',
    async (_case, contents, summary) => {
      // The row has no `delete_time`, which is why the question below says that the time is
      // unknown.
      await addModel('familyFile', { id: 4, ...deletedHousehold, ...contents })
      // No answer is queued, which counts as a refusal. The household must then still be deleted.
      expect(await findDetailPage('family-file')).toEqual({ error: '已取消恢复' })
      expect(await findModel('familyFile', 'is_deleted = 1')).toHaveLength(1)
      expect(feedback.questions[0]?.content).toContain(`· 删除时间：时间未知\n· 已填数据：${summary}\n`)

      // Applies to the second search, which finds the same household because the refusal changed
      // nothing.
      feedback.answers.push(true)
      expect(await findDetailPage('family-file')).toMatchObject({
        params: { id: 4 },
        notice: '已恢复已删除的家庭档案',
      })
      expect(await findModel('familyFile', 'is_deleted = 0')).toHaveLength(1)
    },
  )

  it('offers at most six deleted households to choose from', async () => {
    // The spy only records the calls. The test platform still handles them and takes the queued
    // answer.
    const choose = vi.spyOn(platform.feedback, 'choose')
    // Months count from 0, so 4 is May. The date is built in local time, so the label reads
    // "05-01" in each time zone.
    const delete_time = new Date(2026, 4, 1).getTime()
    // Seven households are one more than the list may show. They share one deletion time, so only
    // their other values tell them apart.
    for (let id = 1; id <= 7; id++) {
      await addModel('familyFile', {
        id,
        ...deletedHousehold,
        houseNum: `F${id}`,
        familyPhone: '1',
        delete_time,
      })
    }
    // The answer is an index that starts at 0, so 1 picks the second entry, F2, whose ID is 2.
    feedback.answers.push(1)
    expect(await findDetailPage('family-file')).toMatchObject({ params: { id: 2 } })
    expect(choose.mock.calls[0]![0]).toHaveLength(6)
    expect(choose.mock.calls[0]![0][1]).toBe('F2（05-01删除 · 电话已填）')
  })
})

describe('the time limit of a search', () => {
  // Runs after the outer `beforeEach`, so the database is prepared with real timers. The returned
  // function restores them after each test.
  beforeEach(() => {
    vi.useFakeTimers()
    return () => vi.useRealTimers()
  })

  // `setTimeout` hands its third argument to `resolve`, so the promise yields `value`.
  const resolveAfter = <T>(ms: number, value: T) =>
    new Promise<T>((resolve) => {
      setTimeout(resolve, ms, value)
    })
  const target = { url: '/pages/found' }

  // The two durations lie one millisecond on either side of the limit of 3,000 ms.
  it.each([
    [2_999, target],
    [3_001, undefined],
  ])('stops waiting after three seconds: a search of %i ms returns %o', async (ms, expectedResult) => {
    const detail = resolveWithTimeout(() => resolveAfter(ms, target), certNumId)
    // The asynchronous variant also lets promise callbacks run between the timers, which the
    // look-up needs to get on.
    await vi.advanceTimersByTimeAsync(ms)
    expect(await detail).toEqual(expectedResult)
  })

  it('pauses the time limit while the doctor reads a question, and asks no question after the time limit', async () => {
    // The question stays open for 60 seconds, twenty times the limit, and its answer must still
    // count.
    const resultAfterQuestion = resolveWithTimeout(
      async ({ ask }) => ask(() => resolveAfter(60_000, target)),
      certNumId,
    )
    await vi.advanceTimersByTimeAsync(60_000)
    expect(await resultAfterQuestion).toEqual(target)

    const askQuestion = vi.fn(async () => target)
    // The search itself takes 5 seconds, so the limit has passed before it calls `ask`. The
    // question must not appear then, as nothing waits for its answer any more.
    const lateResult = resolveWithTimeout(async ({ ask }) => {
      await resolveAfter(5_000, undefined)
      return ask(askQuestion)
    }, certNumId)
    await vi.advanceTimersByTimeAsync(5_000)
    expect(await lateResult).toBeUndefined()
    expect(askQuestion).not.toHaveBeenCalled()
  })
})
