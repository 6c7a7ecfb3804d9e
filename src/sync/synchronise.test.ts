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
import { correctResidentInRecords } from '@/records/correct-person'
import { users } from '../../sample/data/staff'
import { useSampleServer } from '../../sample/testing'
import { dropAllModel } from './empty-tables'
import { syncProgress } from './progress'
import { readSyncForm, type SyncForm } from './sync-form'
import { synchronise } from './synchronise'
import { readUnansweredRowIds, saveUploadAttempts } from './unanswered'

const FOLLOW_UPS = 'app/down/sys/followUpData'

vi.setConfig({ testTimeout: 60_000 })

/** Another address of the same server. */
const OFFICE = 'http://office.example'

const sample = useSampleServer()
let device: ReturnType<typeof installTestPlatform>
/** Requests, whose own time limit must not pass with the pauses. */
let underWay = 0

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  device = installTestPlatform(async ({ url: asked, method, body }) => {
    const url = asked.replace(OFFICE, sample.url)
    // A connection that is kept may be closed by the server just when it is used again.
    const headers = { connection: 'close' }
    underWay++
    const reply = await fetch(url, { method, headers, body: JSON.stringify(body) })
      .catch((error) => {
        throw new Error(`request:fail ${error}`)
      })
      .finally(() => underWay--)
    return { status: reply.status, data: parseExactJson(await reply.text()) }
  })
  invalidateBigDataCache()
  setActivePinia(createPinia())
  await prepareDatabase()
  return () => {
    vi.useRealTimers()
    vi.restoreAllMocks()
  }
})

/** Runs to the end without waiting for the pauses between attempts. */
async function run(changes: Partial<SyncForm> = {}): Promise<void> {
  const { account, password, url } = sample
  const all = ['1', '2', '3', '4', '5', '6']
  let ended = false
  synchronise({ ...readSyncForm(), account, password, posturl: url, dataType: all, ...changes }).finally(
    () => {
      ended = true
    },
  )
  while (!ended) {
    await vi.advanceTimersByTimeAsync(underWay ? 0 : 200)
    await new Promise(setImmediate)
  }
}

const count = async (table: string) => {
  const [row] = await sqlModel<{ rows: number }>(`SELECT count(*) AS rows FROM ${table}`)
  return row?.rows
}
const tables = ['profile', 'followUp', 'commonFollowUp', 'familyFile', 'personSign']
/** Whether a row remembers what its record was like is no one's concern. */
const dump = (of = tables) =>
  Promise.all(
    of.map(async (table) => {
      const rows = await sqlModel(`SELECT * FROM ${table} ORDER BY id`)
      return rows.map(({ digest, ...row }) => row)
    }),
  )
const outcomes = () =>
  Object.fromEntries(
    [...syncProgress.reference, ...syncProgress.records].map(({ title, text }) => [title, text]),
  )
const pagesAsked = () =>
  device.requests.splice(0).flatMap(({ url, body }) => {
    const { current } = body as { current?: number }
    return url.includes(FOLLOW_UPS) ? [current] : []
  })

it('brings everything onto the device, and changes nothing the second time', async () => {
  await run()
  const first = await dump()
  const kinds = ['archive', 'hypertension', 'diabetes', 'general', 'family', 'contract'] as const
  const held = await Promise.all(kinds.map(async (kind) => (await sample.records(kind)).length))
  const [archives, hypertension, diabetes, ...others] = held
  expect(first.map((rows) => rows.length)).toEqual([archives, hypertension! + diabetes!, ...others])
  expect(new Set(Object.values(outcomes()))).toEqual(new Set(['已同步完成']))

  expect(getSysWebUrl()).toBe(sample.url)
  expect(await count('tcm_dietary')).toBeGreaterThan(0)
  expect(await count('blade_region')).toBeGreaterThan(0)
  expect(String(platform.storage.get('checklstEntrySetList'))).toContain('"markCode":"bloodSugarValue"')
  expect(JSON.stringify(platform.storage.get('syncInfo'))).not.toContain(sample.password)

  await run()
  expect(await dump()).toEqual(first)
})

it.each([
  ['a wrong password', { password: 'x' }, '用户名或密码错误'],
  ['an unknown account', { account: 'nobody' }, '用户名或密码错误'],
  [
    'an address where nobody answers',
    { posturl: 'http://localhost:1' },
    '网络请求失败，请检查网络连接后重试',
  ],
  ['no address', { posturl: 'http://' }, '服务器地址不完整，请核对后重试'],
])('says what is wrong with %s', async (_what, changes, text) => {
  await run(changes)
  expect(new Set(Object.values(outcomes()))).toEqual(new Set([text]))
  expect(device.feedback.toasts).toContain(`同步个人档案出错了!${text}`)
  expect(await count('profile')).toBe(0)
})

it('keeps what it has when the server answers without data', async () => {
  await run({ dataType: ['1'] })
  const before = { users: readUsers(), dictionaries: getDictionaryMap() }
  expect(before.users).not.toEqual([])
  await sample.disturb({ path: 'app/down/', answer: 'reply', body: { code: 200 } })
  await run({ dataType: ['1'] })
  expect({ users: readUsers(), dictionaries: getDictionaryMap() }).toEqual(before)
  expect(outcomes()).toMatchObject({ 登录用户: '服务器没有返回数据，继续使用原有的' })
})

it('tries a page three times, and goes on from there the next time', async () => {
  await run({ dataType: ['4'] })
  const visits = () => sqlModel('SELECT data, uploadStatus FROM followUp ORDER BY data')
  const all = await visits()
  device.feedback.answers.push(true)
  await dropAllModel()
  pagesAsked()

  await sample.disturb({ path: FOLLOW_UPS, page: 4, answer: 'drop', times: 3 })
  await run({ dataType: ['4'] })
  expect(pagesAsked()).toEqual([1, 2, 3, 4, 5, 4, 4])
  expect(outcomes()).toEqual({ 随访: '网络请求失败，请检查网络连接后重试' })

  await run({ dataType: ['4'] })
  expect(pagesAsked()).toEqual([4, 5])
  expect(syncProgress.records).toMatchObject([{ state: 'done', note: expect.stringContaining('再同步一次') }])
  expect(await visits()).toEqual(all)

  // It goes on neither from the other server nor when the pages are another day's.
  for (const [changes, days] of [
    [{ tongbType: 1 }, 0],
    [{}, 1],
    [{}, -2],
  ] as const) {
    await sample.disturb({ path: FOLLOW_UPS, page: 4, answer: 'drop', times: 3 })
    await run({ dataType: ['4'] })
    pagesAsked()
    vi.setSystemTime(Date.now() + days * 86_400_000)
    await run({ dataType: ['4'], ...changes })
    expect(pagesAsked()).toEqual([1, 2, 3, 4, 5])
  }
})

const reply = (path: string, data: unknown) =>
  sample.disturb({ path: `app/down/${path}`, answer: 'reply', body: { code: 200, data } })

it('ends a download that brings the same page for ever, and says so', async () => {
  const pcfList = Array.from({ length: 100 }, (_, i) => ({ certNumId: `${i}`, signaTime: '2026-05-01' }))
  await reply('sys/perContractFormData', { pcfList })
  await run({ dataType: ['5'] })
  expect(syncProgress.records).toMatchObject([
    { state: 'failed', text: expect.stringContaining('没有下载完整') },
  ])
  expect(await count('personSign')).toBe(100)

  await reply('sys/commonFollowUpData', { records: [], pages: 1_000_000 })
  await run({ dataType: ['6'] })
  expect(syncProgress.records).toMatchObject([{ state: 'failed' }])
})

it('keeps both households of a head when the download has broken off between them', async () => {
  const path = 'sys/famContractFormData'
  const households = Array.from({ length: 101 }, (_, id) => ({ id: `H${id}`, headCertNum: `${id % 100}` }))
  await sample.disturb({ path, page: 2, answer: 'drop', times: 3 })
  for (const [page, data] of [households.slice(0, 100), households.slice(100)].entries())
    await sample.disturb({ path, page: page + 1, answer: 'reply', body: { code: 200, data } })
  await run({ dataType: ['3'] })
  expect(syncProgress.records).toMatchObject([{ state: 'failed' }])
  await run({ dataType: ['3'] })
  const ofHead = await sqlModel("SELECT itemId FROM familyFile WHERE headCertNum = '0' ORDER BY itemId")
  expect(ofHead).toEqual([{ itemId: 'H0' }, { itemId: 'H100' }])
})

it.each([30, 100])('ends where the server begins again behind a last page of %i', async (length) => {
  await addModel('profile', { itemId: 'gone', certNumId: 'x', uploadStatus: '已上传', data: '{}' })
  const page = (number: number, records: number) =>
    Array.from({ length: records }, (_, i) => ({ id: `${number}-${i}`, certNumId: `${number}-${i}` }))
  const body = { code: 200, data: page(2, length) }
  await sample.disturb({ path: 'sys/baseInfoData', page: 2, answer: 'reply', body })
  await reply('sys/baseInfoData', page(1, 100))
  await run({ dataType: ['2'] })
  expect(syncProgress.records).toMatchObject([{ state: 'done', downloaded: 100 + length }])
  expect(await sqlModel("SELECT uploadStatus FROM profile WHERE certNumId = 'x'")).toEqual([
    { uploadStatus: '未上传' },
  ])
})

it.each([
  ['what the server has given up', [0, 2], 1],
  ['nothing of a colleague’s village, from which somebody has moved and brought a visit along', [0, 1], 0],
  ['nothing from before the visits of this year, which are all that the server lists', [1, 3], 0],
])('turns back %s', async (_what, shown, turnedBack) => {
  const records = ['2026-12-30', '2027-01-04', '2027-01-05'].map((followupDate) => ({
    ...{ id: followupDate, certNumId: followupDate, divisionId: 'g1' },
    followupDate,
  }))
  await reply('sys/commonFollowUpData', { records })
  await run({ dataType: ['6'] })
  const sent = { certNumId: '5', followupDate: '2026-12-31' }
  await saveUploadAttempts('commonFollowUp', [
    { id: 5, sent, fields: [], server: sample.url, divisionId: 'g1' },
  ])
  await sample.reset()
  await reply('sys/commonFollowUpData', { records: records.slice(...shown) })
  await run({ dataType: ['6'] })
  const waiting = await sqlModel("SELECT id FROM commonFollowUp WHERE uploadStatus = '未上传'")
  expect(waiting).toHaveLength(turnedBack)
  // Whether one has arrived that nobody answered is known in the same cases.
  expect(readUnansweredRowIds('commonFollowUp')).toEqual(turnedBack ? [] : [5])
})

it('fetches the pages that are added while it runs', async () => {
  const page = (number: number, pages: number) => ({
    records: Array.from({ length: 100 }, (_, i) => ({ id: `${number}-${i}` })),
    pages,
  })
  for (const [number, pages] of [
    [1, 2],
    [2, 3],
    [3, 3],
  ] as const) {
    const body = { code: 200, data: page(number, pages) }
    await sample.disturb({ path: 'sys/commonFollowUpData', page: number, answer: 'reply', body })
  }
  await run({ dataType: ['6'] })
  expect(await count('commonFollowUp')).toBe(300)
})

it('skips what is no record, and counts only what should have been one', async () => {
  const unreadable = { id: '8', updateTime: { toString: null, valueOf: null } }
  await reply('sys/baseInfoData', [null, { id: '' }, unreadable, { id: '7', certNumId: '1' }])
  await reply('user/list', [null, ...users])
  await reply('dictionary-map', [{ dictKey: 'unit', children: [{ dictKey: '1', children: [null] }] }])
  await run({ dataType: ['1', '2'] })
  expect(syncProgress.records).toMatchObject([{ state: 'done', downloaded: 2, saved: 1, saveFail: 1 }])
  const { account, password } = sample
  await logIn({ account, password, passwordMd5: '' })
  expect(device.feedback.toasts).toContain('登录成功')
  expect(getDictionaryMap()).toMatchObject([{ children: [{ children: [] }] }])
})

it('gives nobody’s place to another resident whose record has the same identifier, and says so', async () => {
  const names = ['王秀英', '李强']
  const list = names.map((residentName) => ({ id: '7', residentName, certNumId: residentName }))
  await reply('sys/baseInfoData', list)
  await run({ dataType: ['2'] })
  expect(await sqlModel('SELECT residentName FROM profile')).toEqual([{ residentName: '王秀英' }])
  expect(syncProgress.records).toMatchObject([
    { saved: 1, saveFail: 1, failMsg: expect.stringContaining('同一个编号') },
  ])
})

it('fills the grids and names of visits that came before their archives', async () => {
  const certNumId = '33010619610914002X'
  const visit = { id: '1734567890123456789', certNumId: certNumId.toLowerCase(), followupDate: '2026-05-01' }
  await reply('sys/followUpData', {
    hyptensFollowUp: [{ ...visit, residentName: '王' }],
    diabatesFollowUp: [],
  })
  await reply('sys/commonFollowUpData', { records: [visit] })
  await reply('sys/famContractFormData', [{ id: '8', headCertNum: certNumId, headResidentName: '王' }])
  await reply('sys/baseInfoData', [{ id: '7', certNumId, residentName: '王秀英', divisionId: 'g1' }])
  await run({ dataType: ['4', '6'] })
  await run({ dataType: ['2'] })
  const visits = await dump(['followUp', 'commonFollowUp'])
  const known = { residentName: '王秀英', divisionId: 'g1' }
  expect(visits.flat().map(({ data, ...row }) => ({ ...row, data: JSON.parse(String(data)) }))).toMatchObject(
    [
      // What the server says otherwise is no change that was made here.
      { ...known, data: { ...visit, ...known, residentName: '王' } },
      { ...known, data: { ...visit, ...known } },
    ],
  )
  await run({ dataType: ['4', '6'] })
  expect(syncProgress.records).toMatchObject([{ saved: 1 }, { saved: 1 }])
  expect(await dump(['followUp', 'commonFollowUp'])).toEqual(visits)

  const [former, now] = ['王', '王秀英'].map((residentName) => ({ certNumId, residentName }))
  await runInTransaction((tx) => correctResidentInRecords(tx, former!, now!))
  await run({ dataType: ['3', '4'] })
  expect(await dump(['familyFile', 'followUp'])).toMatchObject([
    [{ headResidentName: '王秀英' }],
    [{ data: expect.stringContaining('王秀英') }],
  ])
})

it('says how many records the device could not keep, and has them after the next time', async () => {
  // The download also breaks off, and goes on from the page that was lost.
  await sample.disturb({ path: 'app/down/sys/baseInfoData', page: 3, answer: 'drop', times: 3 })
  const write = platform.sqlite.run
  const failOnce = vi.spyOn(platform.sqlite, 'run').mockImplementation((name, sql, values) => {
    if (sql !== 'COMMIT') return write(name, sql, values)
    failOnce.mockImplementation(write)
    throw new Error('disk is full')
  })
  await run({ dataType: ['2'] })
  expect(syncProgress.records[0]).toMatchObject({ saveFail: 100, failMsg: 'disk is full', state: 'failed' })
  await run({ dataType: ['2'] })
  expect(outcomes()).toEqual({ 个人档案: '已同步完成' })
  expect(await count('profile')).toBe((await sample.records('archive')).length)
})

it('names the records with something that was never sent before it empties the tables', async () => {
  await addModel('profile', [{ uploadStatus: '未上传' }, { uploadStatus: '已上传' }, { is_deleted: 1 }])
  // Somebody has moved in since the upload.
  await addModel('familyFile', { uploadStatus: '已上传', data: '{}', serverData: '{}' })
  await dropAllModel()
  expect(device.feedback.questions.at(-1)?.content).toContain('无法恢复：\n个人档案 1 条，家庭档案 1 条')
  expect(await count('profile')).toBe(3)

  const indexes = () => sqlModel("SELECT sql FROM sqlite_master WHERE type = 'index' ORDER BY name")
  const before = await indexes()
  device.feedback.answers.push(true)
  await dropAllModel()
  expect(await count('profile')).toBe(0)
  expect(await indexes()).toEqual(before)
})

it('asks once whose records another address has, and then sends to where they come from', async () => {
  await run({ dataType: ['1', '2'] })
  const before = platform.storage.get('syncInfo')
  const [resident] = await sqlModel('SELECT divisionId FROM profile')
  const divisionId = String(resident!.divisionId)
  await saveUploadAttempts('followUp', [{ id: 1, sent: {}, fields: [], server: sample.url, divisionId }])
  const asked = () => device.feedback.questions.splice(0).length
  const visits = async (changes: Partial<SyncForm>) => {
    await run({ dataType: ['4'], ...changes })
    return count('followUp')
  }
  expect(await visits({ posturl: OFFICE, password: 'x' })).toBe(0)
  await reply('user/list', null)
  expect(await visits({ posturl: OFFICE })).toBe(0)
  await sample.reset()
  expect(asked()).toBe(0)
  expect(await visits({ posturl: OFFICE })).toBe(0)
  expect(asked()).toBe(1)
  expect([getSysWebUrl(), platform.storage.get('syncInfo')]).toEqual([sample.url, before])

  device.feedback.answers.push('same')
  expect(await visits({ posturl: OFFICE })).toBeGreaterThan(0)
  expect([asked(), getSysWebUrl()]).toEqual([1, OFFICE])
  expect(readUnansweredRowIds('followUp')).toEqual([])
  await visits({})
  await visits({ posturl: `${OFFICE.toUpperCase()}:80/` })
  expect(asked()).toBe(0)
})

it('also asks when the tables were emptied, but the journal would bring their records back', async () => {
  await run({ dataType: ['1'] })
  await addModel('profile', { certNumId: '439921196403194804', residentName: '王秀英', data: '{"a":1}' })
  device.feedback.answers.push(true)
  await dropAllModel()
  await run({ dataType: ['2'], posturl: OFFICE })
  expect(device.feedback.questions.at(-1)?.title).toBe('这个服务器上是哪些居民？')
  expect(await count('profile')).toBe(0)
})

it('logs in without a network by the list of the last synchronisation', async () => {
  const { account, password } = sample
  const login = (changes = {}) => logIn({ account, password, passwordMd5: '', ...changes })
  await login()
  await run({ dataType: ['1'] })
  await login({ password: 'x' })
  await login({ account: account.toUpperCase() })
  expect(device.navigation.stack).toEqual([])
  await login()
  expect(device.feedback.toasts.filter((text) => /登录|密码/.test(text))).toEqual([
    '请先同步用户数据再进行登录',
    '用户名或密码错误\n如果改过密码，请在登录页同步“系统数据”，再用新密码登录',
    '登录成功',
  ])
})
