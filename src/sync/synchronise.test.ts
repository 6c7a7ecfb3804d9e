/*
 * Runs whole synchronisations against a sample server and checks the stored rows, step texts,
 * toasts and requested pages. Before each test, the platform, store and database are set up again.
 * Requests go out through a real `fetch`, while `sample.disturb` replaces or drops replies. The
 * clock is faked, so the tests await `runSync`, which moves it forward. Questions take their
 * answers from `testPlatform.feedback.answers`, so a test has to push an answer before the step
 * that asks.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { logIn, readUsers } from '@/api/login'
import { getDictionaryMap, getSysWebUrl, invalidateBigDataCache } from '@/config/cache'
import { addModel, sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'
import { parseExactJson } from '@/platform/exact-json'
import { installTestPlatform } from '@/platform/testing'
import { correctResidentInRecords } from '@/records/correct-resident'
import { users } from '../../sample/data/staff'
import { useSampleServer } from '../../sample/testing'
import { dropAllModel } from './empty-tables'
import { syncProgress } from './progress'
import { readSyncForm, type SyncForm } from './sync-form'
import { synchronise } from './synchronise'
import { readUnansweredRowIds, saveUploadAttempts } from './upload-attempts'

const FOLLOW_UP_PATH = 'app/down/sys/followUpData'

vi.setConfig({ testTimeout: 60_000 })

/** Another address of the sample server. */
const OFFICE_ADDRESS = 'http://office.example'

const sample = useSampleServer()
let testPlatform: ReturnType<typeof installTestPlatform>
/** While requests are open, the fake clock stands still, so that they don't time out. */
let openRequestCount = 0

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  // `setImmediate` stays real, because `runSync` needs it to let network replies arrive while the
  // clock is faked.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  testPlatform = installTestPlatform(async ({ url: requestUrl, method, body }) => {
    // Both addresses lead to the same sample data, but the program sees two different servers.
    const url = requestUrl.replace(OFFICE_ADDRESS, sample.url)
    // Avoids reusing a connection that the server may just be closing.
    const headers = { connection: 'close' }
    openRequestCount++
    const reply = await fetch(url, { method, headers, body: JSON.stringify(body) })
      .catch((error) => {
        throw new Error(`request:fail ${error}`)
      })
      .finally(() => openRequestCount--)
    return { status: reply.status, data: parseExactJson(await reply.text()) }
  })
  invalidateBigDataCache()
  setActivePinia(createPinia())
  await prepareDatabase()
  // Vitest calls the returned function after each test, so the real clock and the console are back
  // even if the test failed.
  return () => {
    vi.useRealTimers()
    vi.restoreAllMocks()
  }
})

/** Runs a synchronisation to its end, and skips the pauses between attempts. */
async function runSync(changes: Partial<SyncForm> = {}): Promise<void> {
  const { account, password, url } = sample
  const allDataTypes = ['1', '2', '3', '4', '5', '6']
  let hasEnded = false
  // Not awaited here, because the pauses between attempts end only when the loop below advances
  // the clock. `changes` comes last, so that a test can also replace the account, password or
  // address.
  synchronise({
    ...readSyncForm(),
    account,
    password,
    posturl: url,
    dataType: allDataTypes,
    ...changes,
  }).finally(() => {
    hasEnded = true
  })
  while (!hasEnded) {
    // Without open requests, each round skips 200 ms, so a pause of one second takes five rounds.
    // With an open one, the clock advances by 0 ms, and the real wait for the reply can't trigger
    // a timeout.
    await vi.advanceTimersByTimeAsync(openRequestCount ? 0 : 200)
    await new Promise(setImmediate)
  }
}

const countRows = async (table: string) => {
  const [row] = await sqlModel<{ rows: number }>(`SELECT count(*) AS rows FROM ${table}`)
  return row?.rows
}
/**
 * The first test compares row counts by position, so this order has to match its list of sample
 * counts.
 */
const tables = ['profile', 'followUp', 'commonFollowUp', 'familyFile', 'personSign']
/** Returns all rows of these tables, without their digests. */
const readTables = (tableNames = tables) =>
  Promise.all(
    tableNames.map(async (table) => {
      const rows = await sqlModel(`SELECT * FROM ${table} ORDER BY id`)
      return rows.map(({ digest, ...row }) => row)
    }),
  )
const getStepTexts = () =>
  Object.fromEntries(
    [...syncProgress.reference, ...syncProgress.records].map(({ title, text }) => [title, text]),
  )
/**
 * Empties the whole request log, including requests for other data. The next call therefore
 * returns only pages requested after this one.
 */
const takeRequestedPages = () =>
  testPlatform.requests.splice(0).flatMap(({ url, body }) => {
    const { current } = body as { current?: number }
    return url.includes(FOLLOW_UP_PATH) ? [current] : []
  })

it('downloads all data, and changes nothing the second time', async () => {
  await runSync()
  const firstDownload = await readTables()
  const kinds = ['archive', 'hypertension', 'diabetes', 'general', 'family', 'contract'] as const
  const sampleCounts = await Promise.all(kinds.map(async (kind) => (await sample.records(kind)).length))
  const [archives, hypertension, diabetes, ...others] = sampleCounts
  // Visits for hypertension and diabetes share the table `followUp`, so their counts are added up.
  expect(firstDownload.map((rows) => rows.length)).toEqual([archives, hypertension! + diabetes!, ...others])
  // A set with one element proves that every step ended with this text. A step that never ran
  // would add its empty text.
  expect(new Set(Object.values(getStepTexts()))).toEqual(new Set(['已同步完成']))

  expect(getSysWebUrl()).toBe(sample.url)
  expect(await countRows('tcm_dietary')).toBeGreaterThan(0)
  expect(await countRows('blade_region')).toBeGreaterThan(0)
  expect(String(platform.storage.get('checklstEntrySetList'))).toContain('"markCode":"bloodSugarValue"')
  expect(JSON.stringify(platform.storage.get('syncInfo'))).not.toContain(sample.password)

  await runSync()
  // The rows are compared with their ids, so rows that were deleted and inserted again under new
  // ids would show up, too.
  expect(await readTables()).toEqual(firstDownload)
})

it.each([
  ['a wrong password', { password: 'x' }, '用户名或密码错误'],
  ['an unknown account', { account: 'nobody' }, '用户名或密码错误'],
  ['an unreachable server', { posturl: 'http://localhost:1' }, '网络请求失败，请检查网络连接后重试'],
  ['no address', { posturl: 'http://' }, '服务器地址不完整，请核对后重试'],
])('reports %s in each step', async (_what, changes, text) => {
  await runSync(changes)
  // No step may stay without a text or hide the reason behind another one: the set must contain
  // just this message.
  expect(new Set(Object.values(getStepTexts()))).toEqual(new Set([text]))
  expect(testPlatform.feedback.toasts).toContain(`同步个人档案出错了!${text}`)
  expect(await countRows('profile')).toBe(0)
})

it('keeps the earlier reference data if the server replies without data', async () => {
  await runSync({ dataType: ['1'] })
  const dataBefore = { users: readUsers(), dictionaries: getDictionaryMap() }
  // Ensures that the comparison below isn't one of two empty lists.
  expect(dataBefore.users).not.toEqual([])
  // The reply is accepted but has no `data`. `keep` then returns false instead of storing an empty
  // list.
  await sample.disturb({ path: 'app/down/', answer: 'reply', body: { code: 200 } })
  await runSync({ dataType: ['1'] })
  expect({ users: readUsers(), dictionaries: getDictionaryMap() }).toEqual(dataBefore)
  expect(getStepTexts()).toMatchObject({ 登录用户: '服务器没有返回数据，继续使用原有的' })
})

it('gives up after three attempts to fetch a page, and resumes there with the next download', async () => {
  await runSync({ dataType: ['4'] })
  const readVisits = () => sqlModel('SELECT data, uploadStatus FROM followUp ORDER BY data')
  const allVisits = await readVisits()
  // Confirms the question that `dropAllModel` asks before it empties the tables.
  testPlatform.feedback.answers.push(true)
  await dropAllModel()
  takeRequestedPages()

  await sample.disturb({ path: FOLLOW_UP_PATH, page: 4, answer: 'drop', times: 3 })
  await runSync({ dataType: ['4'] })
  // Page 4 is requested three times. Page 5 appears before the first repetition, so a later page
  // is requested before the lost one is tried again.
  expect(takeRequestedPages()).toEqual([1, 2, 3, 4, 5, 4, 4])
  expect(getStepTexts()).toEqual({ 随访: '网络请求失败，请检查网络连接后重试' })

  await runSync({ dataType: ['4'] })
  // Page 5 is fetched again although the first run had requested it, because the download resumes
  // at the lost page and not after the last requested one.
  expect(takeRequestedPages()).toEqual([4, 5])
  expect(syncProgress.records).toMatchObject([{ state: 'done', note: expect.stringContaining('再同步一次') }])
  expect(await readVisits()).toEqual(allVisits)

  // The download starts over with another server, on another day, or if the clock was set back.
  for (const [changes, days] of [
    [{ tongbType: 1 }, 0],
    [{}, 1],
    [{}, -2],
  ] as const) {
    // Each round first leaves a download that was interrupted at page 4. Without this, a start at
    // page 1 would prove nothing, as the round before ended completely.
    await sample.disturb({ path: FOLLOW_UP_PATH, page: 4, answer: 'drop', times: 3 })
    await runSync({ dataType: ['4'] })
    takeRequestedPages()
    // One day forward changes the date, and two days back puts the clock before the interrupted
    // download. The round with 0 days changes only the server type.
    vi.setSystemTime(Date.now() + days * 86_400_000)
    await runSync({ dataType: ['4'], ...changes })
    expect(takeRequestedPages()).toEqual([1, 2, 3, 4, 5])
  }
})

const mockReply = (path: string, data: unknown) =>
  sample.disturb({ path: `app/down/${path}`, answer: 'reply', body: { code: 200, data } })

it('ends a download whose pages repeat forever, and reports it as failed', async () => {
  // Each reply has 100 records, so no short page marks the end. The records are the same on each
  // page, which is why only 100 rows are expected.
  const pcfList = Array.from({ length: 100 }, (_, i) => ({ certNumId: `${i}`, signaTime: '2026-05-01' }))
  await mockReply('sys/perContractFormData', { pcfList })
  await runSync({ dataType: ['5'] })
  expect(syncProgress.records).toMatchObject([
    { state: 'failed', text: expect.stringContaining('没有下载完整') },
  ])
  expect(await countRows('personSign')).toBe(100)

  // The opposite case: the pages are empty, but the server announces a million of them. The
  // download must end without requesting them all.
  await mockReply('sys/commonFollowUpData', { records: [], pages: 1_000_000 })
  await runSync({ dataType: ['6'] })
  expect(syncProgress.records).toMatchObject([{ state: 'failed' }])
})

it('keeps both households of a head if the download was interrupted between them', async () => {
  const path = 'sys/famContractFormData'
  // The head's number is the index modulo 100, so H0 and H100 both belong to head "0". H0 is on
  // page 1, and H100 is the only household on page 2.
  const households = Array.from({ length: 101 }, (_, id) => ({ id: `H${id}`, headCertNum: `${id % 100}` }))
  await sample.disturb({ path, page: 2, answer: 'drop', times: 3 })
  for (const [page, data] of [households.slice(0, 100), households.slice(100)].entries())
    await sample.disturb({ path, page: page + 1, answer: 'reply', body: { code: 200, data } })
  await runSync({ dataType: ['3'] })
  expect(syncProgress.records).toMatchObject([{ state: 'failed' }])
  await runSync({ dataType: ['3'] })
  const householdsOfHead = await sqlModel(
    "SELECT itemId FROM familyFile WHERE headCertNum = '0' ORDER BY itemId",
  )
  // Both rows must exist: the same head is no reason to treat H100 as a newer version of H0.
  expect(householdsOfHead).toEqual([{ itemId: 'H0' }, { itemId: 'H100' }])
})

it.each([30, 100])(
  'ends the download when the server starts over after a last page with %i records',
  async (length) => {
    // An uploaded archive that no page contains. Its status shows below whether the download
    // counted as complete, because only then can a missing record be set back.
    await addModel('profile', { itemId: 'gone', certNumId: 'x', uploadStatus: '已上传', data: '{}' })
    const createRecords = (number: number, records: number) =>
      Array.from({ length: records }, (_, i) => ({ id: `${number}-${i}`, certNumId: `${number}-${i}` }))
    const body = { code: 200, data: createRecords(2, length) }
    // Page 2 has its own reply, and the other pages get the records of page 1. With 100 records,
    // page 2 is full, so only the repetition on page 3 reveals the end.
    await sample.disturb({ path: 'sys/baseInfoData', page: 2, answer: 'reply', body })
    await mockReply('sys/baseInfoData', createRecords(1, 100))
    await runSync({ dataType: ['2'] })
    // The repeated page isn't counted: the totals are 130 and 200.
    expect(syncProgress.records).toMatchObject([{ state: 'done', downloaded: 100 + length }])
    expect(await sqlModel("SELECT uploadStatus FROM profile WHERE certNumId = 'x'")).toEqual([
      { uploadStatus: '未上传' },
    ])
  },
)

// The ranges select from three visits, dated 12-30, 01-04 and 01-05. [0, 2] lacks one and returns
// two, so the missing one is set back. [0, 1] lacks two and returns one, so nothing changes. [1,
// 3] lacks only 12-30, which is older than everything returned.
it.each([
  ['a visit that the server no longer returns', [0, 2], 1],
  ['nothing in a grid with more missing than returned visits', [0, 1], 0],
  ['no visits that are older than all returned ones', [1, 3], 0],
])('sets back to "未上传": %s', async (_what, returnedRange, revertedCount) => {
  const records = ['2026-12-30', '2027-01-04', '2027-01-05'].map((followupDate) => ({
    ...{ id: followupDate, certNumId: followupDate, divisionId: 'g1' },
    followupDate,
  }))
  await mockReply('sys/commonFollowUpData', { records })
  await runSync({ dataType: ['6'] })
  // This visit was never received by the server. Its date lies between the first two records, so
  // only the first case returns visits both before and after it.
  const sentRecord = { certNumId: '5', followupDate: '2026-12-31' }
  await saveUploadAttempts('commonFollowUp', [
    { id: 5, sent: sentRecord, fields: [], server: sample.url, divisionId: 'g1' },
  ])
  await sample.reset()
  await mockReply('sys/commonFollowUpData', { records: records.slice(...returnedRange) })
  await runSync({ dataType: ['6'] })
  const revertedRows = await sqlModel("SELECT id FROM commonFollowUp WHERE uploadStatus = '未上传'")
  expect(revertedRows).toHaveLength(revertedCount)
  // The same downloads show whether an upload without a reply has arrived.
  expect(readUnansweredRowIds('commonFollowUp')).toEqual(revertedCount ? [] : [5])
})

it('fetches pages that are added during the download', async () => {
  const createPage = (number: number, pages: number) => ({
    records: Array.from({ length: 100 }, (_, i) => ({ id: `${number}-${i}` })),
    pages,
  })
  // Page 1 announces two pages, but page 2 announces three. The total of the first reply must
  // therefore not be final, or the last 100 records would be lost.
  for (const [number, pages] of [
    [1, 2],
    [2, 3],
    [3, 3],
  ] as const) {
    const body = { code: 200, data: createPage(number, pages) }
    await sample.disturb({ path: 'sys/commonFollowUpData', page: number, answer: 'reply', body })
  }
  await runSync({ dataType: ['6'] })
  expect(await countRows('commonFollowUp')).toBe(300)
})

it('skips invalid records, and counts only unreadable ones as failures', async () => {
  // Converting this object to a string throws a TypeError, because it has neither of the two
  // methods that a conversion uses.
  const unreadable = { id: '8', updateTime: { toString: null, valueOf: null } }
  await mockReply('sys/baseInfoData', [null, { id: '' }, unreadable, { id: '7', certNumId: '1' }])
  await mockReply('user/list', [null, ...users])
  await mockReply('dictionary-map', [{ dictKey: 'unit', children: [{ dictKey: '1', children: [null] }] }])
  await runSync({ dataType: ['1', '2'] })
  // The null entry and the record with an empty identifier aren't counted at all. Of the other
  // two, one is saved and one fails.
  expect(syncProgress.records).toMatchObject([{ state: 'done', downloaded: 2, saved: 1, saveFail: 1 }])
  const { account, password } = sample
  await logIn({ account, password, passwordMd5: '' })
  expect(testPlatform.feedback.toasts).toContain('登录成功')
  // `saveDictionaries` filters only the first level of children. The null entry one level deeper
  // has to be removed before, by `omitNullEntries`.
  expect(getDictionaryMap()).toMatchObject([{ children: [{ children: [] }] }])
})

it('doesn’t overwrite a record with one of another resident that has the same identifier', async () => {
  const names = ['王秀英', '李强']
  const list = names.map((residentName) => ({ id: '7', residentName, certNumId: residentName }))
  await mockReply('sys/baseInfoData', list)
  await runSync({ dataType: ['2'] })
  expect(await sqlModel('SELECT residentName FROM profile')).toEqual([{ residentName: '王秀英' }])
  expect(syncProgress.records).toMatchObject([
    { saved: 1, saveFail: 1, failMsg: expect.stringContaining('同一个编号') },
  ])
})

it('fills in grids and names of visits that were downloaded before the archives', async () => {
  const certNumId = '33010619610914002X'
  // The visit has the ID number with a small "x", the archive with a capital one. They still have
  // to be matched.
  const visit = { id: '1734567890123456789', certNumId: certNumId.toLowerCase(), followupDate: '2026-05-01' }
  await mockReply('sys/followUpData', {
    hyptensFollowUp: [{ ...visit, residentName: '王' }],
    diabatesFollowUp: [],
  })
  await mockReply('sys/commonFollowUpData', { records: [visit] })
  await mockReply('sys/famContractFormData', [{ id: '8', headCertNum: certNumId, headResidentName: '王' }])
  await mockReply('sys/baseInfoData', [{ id: '7', certNumId, residentName: '王秀英', divisionId: 'g1' }])
  await runSync({ dataType: ['4', '6'] })
  await runSync({ dataType: ['2'] })
  const visits = await readTables(['followUp', 'commonFollowUp'])
  const archiveValues = { residentName: '王秀英', divisionId: 'g1' }
  expect(visits.flat().map(({ data, ...row }) => ({ ...row, data: JSON.parse(String(data)) }))).toMatchObject(
    [
      // The server's name stays in the record, so that it doesn't count as a local change.
      { ...archiveValues, data: { ...visit, ...archiveValues, residentName: '王' } },
      { ...archiveValues, data: { ...visit, ...archiveValues } },
    ],
  )
  await runSync({ dataType: ['4', '6'] })
  // The visits are saved again without the archive's grid, and one still with the short name. The
  // filled-in values must survive this.
  expect(syncProgress.records).toMatchObject([{ saved: 1 }, { saved: 1 }])
  expect(await readTables(['followUp', 'commonFollowUp'])).toEqual(visits)

  const [formerResident, correctedResident] = ['王', '王秀英'].map((residentName) => ({
    certNumId,
    residentName,
  }))
  await runInTransaction((tx) => correctResidentInRecords(tx, formerResident!, correctedResident!))
  // The server still sends the short name. Neither the corrected visit nor the household, which is
  // downloaded for the first time here, may show it.
  await runSync({ dataType: ['3', '4'] })
  expect(await readTables(['familyFile', 'followUp'])).toMatchObject([
    [{ headResidentName: '王秀英' }],
    [{ data: expect.stringContaining('王秀英') }],
  ])
})

it('reports how many records couldn’t be saved, and saves them the next time', async () => {
  // The download is interrupted, too, and resumes from the lost page.
  await sample.disturb({ path: 'app/down/sys/baseInfoData', page: 3, answer: 'drop', times: 3 })
  const runStatement = platform.sqlite.run
  // Only the first COMMIT fails. The mock then puts the original function back, so that later
  // transactions of the same run succeed.
  const runSpy = vi.spyOn(platform.sqlite, 'run').mockImplementation((name, sql, values) => {
    if (sql !== 'COMMIT') return runStatement(name, sql, values)
    runSpy.mockImplementation(runStatement)
    throw new Error('disk is full')
  })
  await runSync({ dataType: ['2'] })
  expect(syncProgress.records[0]).toMatchObject({ saveFail: 100, failMsg: 'disk is full', state: 'failed' })
  await runSync({ dataType: ['2'] })
  expect(getStepTexts()).toEqual({ 个人档案: '已同步完成' })
  // The count includes the 100 records whose COMMIT failed, so the second run has to bring them as
  // well as the page that was dropped.
  expect(await countRows('profile')).toBe((await sample.records('archive')).length)
})

it('lists unsent records before it empties the tables', async () => {
  await addModel('profile', [{ uploadStatus: '未上传' }, { uploadStatus: '已上传' }, { is_deleted: 1 }])
  // A member was added after the upload.
  await addModel('familyFile', { uploadStatus: '已上传', data: '{}', serverData: '{}' })
  // No answer was pushed, so the question isn't confirmed and all three archives have to remain,
  // including the deleted one, which the question doesn't count.
  await dropAllModel()
  expect(testPlatform.feedback.questions.at(-1)?.content).toContain(
    '无法恢复：\n个人档案 1 条，家庭档案 1 条',
  )
  expect(await countRows('profile')).toBe(3)

  const readIndexes = () => sqlModel("SELECT sql FROM sqlite_master WHERE type = 'index' ORDER BY name")
  const indexesBefore = await readIndexes()
  testPlatform.feedback.answers.push(true)
  await dropAllModel()
  expect(await countRows('profile')).toBe(0)
  // SQLite drops the indexes of a table together with the table, so emptying must leave the same
  // indexes behind.
  expect(await readIndexes()).toEqual(indexesBefore)
})

it('asks whether the server at a new address has the same residents, and remembers the answer', async () => {
  await runSync({ dataType: ['1', '2'] })
  const syncInfoBefore = platform.storage.get('syncInfo')
  const [resident] = await sqlModel('SELECT divisionId FROM profile')
  const divisionId = String(resident!.divisionId)
  await saveUploadAttempts('followUp', [{ id: 1, sent: {}, fields: [], server: sample.url, divisionId }])
  const countQuestions = () => testPlatform.feedback.questions.splice(0).length
  const countVisitsAfterSync = async (changes: Partial<SyncForm>) => {
    await runSync({ dataType: ['4'], ...changes })
    return countRows('followUp')
  }
  // Neither a refused login nor, below, a reply without users may lead to the question. It is
  // asked only once the server has accepted the account.
  expect(await countVisitsAfterSync({ posturl: OFFICE_ADDRESS, password: 'x' })).toBe(0)
  await mockReply('user/list', null)
  expect(await countVisitsAfterSync({ posturl: OFFICE_ADDRESS })).toBe(0)
  await sample.reset()
  expect(countQuestions()).toBe(0)
  // The question comes now, but no answer is waiting. Nothing may be downloaded, and the stored
  // address and form must stay as they were.
  expect(await countVisitsAfterSync({ posturl: OFFICE_ADDRESS })).toBe(0)
  expect(countQuestions()).toBe(1)
  expect([getSysWebUrl(), platform.storage.get('syncInfo')]).toEqual([sample.url, syncInfoBefore])

  testPlatform.feedback.answers.push('same')
  expect(await countVisitsAfterSync({ posturl: OFFICE_ADDRESS })).toBeGreaterThan(0)
  expect([countQuestions(), getSysWebUrl()]).toEqual([1, OFFICE_ADDRESS])
  // The upload attempt was stored with the old address. After the answer "same", a download from
  // the new one has to settle it, too.
  expect(readUnansweredRowIds('followUp')).toEqual([])
  await countVisitsAfterSync({})
  // Capitals in the host, the default port 80 and a final slash don't make it another server, so
  // there must be no further question.
  await countVisitsAfterSync({ posturl: `${OFFICE_ADDRESS.toUpperCase()}:80/` })
  expect(countQuestions()).toBe(0)
})

it('asks about a new address even if the tables are empty, because the journal still has their records', async () => {
  await runSync({ dataType: ['1'] })
  await addModel('profile', { certNumId: '439921196403194804', residentName: '王秀英', data: '{"a":1}' })
  testPlatform.feedback.answers.push(true)
  await dropAllModel()
  await runSync({ dataType: ['2'], posturl: OFFICE_ADDRESS })
  expect(testPlatform.feedback.questions.at(-1)?.title).toBe('这个服务器上是哪些居民？')
  expect(await countRows('profile')).toBe(0)
})

it('logs in offline with the users of the last synchronisation', async () => {
  const { account, password } = sample
  const tryLogin = (changes = {}) => logIn({ account, password, passwordMd5: '', ...changes })
  await tryLogin()
  await runSync({ dataType: ['1'] })
  await tryLogin({ password: 'x' })
  await tryLogin({ account: account.toUpperCase() })
  // None of the attempts so far may open a page, not even the one with the right password and the
  // account in capitals.
  expect(testPlatform.navigation.stack).toEqual([])
  await tryLogin()
  expect(testPlatform.feedback.toasts.filter((text) => /登录|密码/.test(text))).toEqual([
    '请先同步用户数据再进行登录',
    '用户名或密码错误\n如果改过密码，请在登录页同步“系统数据”，再用新密码登录',
    '登录成功',
  ])
})
