import { beforeEach, expect, it, vi } from 'vitest'
import { getPasswordDigest } from '@/api/credentials'
import { dayToTime } from '@/common/dates'
import { generateLocalRowId } from '@/common/row-id'
import { setCachedConfig } from '@/config/cache'
import { addModel, editModel, sqlModel } from '@/database/connection'
import { journal } from '@/database/journal'
import { FORM_LOST_REASON } from '@/database/recovery'
import { isAppBusy } from '@/guards/at-work'
import type { StoredRecord } from '@/records/stored'
import { readSyncForm } from '@/sync/sync-form'
import { synchronise } from '@/sync/synchronise'
import type { FaultRule } from '../../sample/faults'
import { useSampleServer } from '../../sample/testing'
import { readFailedUploads } from './failures'
import { installTestDevice } from './testing'
import { uploadRecords } from './upload'

const PEOPLE = ['330106195203080016', '33010619610914003X', '330106197011230031'] as const
const [first, second] = PEOPLE
const UPLOAD = 'appUploadHyptensFollowUp'
/** As the synchronisation form calls them. */
const FOLLOW_UPS = '4'
const LOST = '网络请求失败，请检查网络连接后重试'

const sample = useSampleServer()
let device: Awaited<ReturnType<typeof installTestDevice>>
/** Happens before the server has an upload. */
let before: () => Promise<unknown>
/** Happens between a request and its answer. */
let meanwhile: () => Promise<unknown>
/** Why no request leaves the device. */
let obstacle: string
/** What the device hears of the server's answer to an upload. */
let heard: (reply: string) => string

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  before = async () => {}
  meanwhile = async () => {}
  heard = (reply) => reply
  obstacle = ''
  device = await installTestDevice(sample, async (address, answer) => {
    if (obstacle) throw new Error(obstacle)
    if (address.endsWith('/korvel-sys')) throw new Error('平台转到了 https://login.example')
    if (address.includes(UPLOAD)) await before()
    const text = await answer()
    if (!address.includes(UPLOAD)) return text
    await meanwhile()
    return heard(text)
  })
  return () => vi.restoreAllMocks()
})

const onServer = (certNumId: string) => sample.records<StoredRecord>('hypertension', certNumId)

interface Stored {
  id: number
  itemId: unknown
  uploadStatus: string
  reason: string
  data: string
}

async function record(certNumId: string, form: StoredRecord = {}, columns: object = {}): Promise<number> {
  const id = generateLocalRowId()
  const visit = { certNumId, followupDate: '2026-05-06', compeleteRate: '100', ...form }
  await addModel('followUp', {
    id,
    certNumId,
    type: 1,
    followupDate: dayToTime(visit.followupDate, 'utc'),
    uploadStatus: '未上传',
    reason: '',
    data: JSON.stringify(visit),
    ...columns,
  })
  return id
}

const stored = () => sqlModel<Stored>('SELECT * FROM followUp ORDER BY id')
const upload = async () => uploadRecords('hypertension', await stored())
const statuses = async () => (await stored()).map((row) => row.uploadStatus)
const sent = () =>
  device.requests
    .splice(0)
    .flatMap(({ url, body }) =>
      url.includes(UPLOAD) ? (body as { followUpList: StoredRecord[] }).followUpList : [],
    )

const all = (status: string) => PEOPLE.map(() => status)

it.each<[string, Omit<FaultRule, 'path'> | undefined, string[], string]>([
  ['nothing goes wrong', undefined, all('已上传'), '成功：3条，失败：0条'],
  ['the results come in another order', { answer: 'shuffle' }, all('已上传'), '成功：3条，失败：0条'],
  [
    'a record is refused',
    { answer: 'refuse', certNumId: second, msg: '居民已迁出' },
    ['已上传', '上传失败', '已上传'],
    '成功：2条，失败：1条，失败原因：居民已迁出',
  ],
  [
    'results are missing',
    {
      answer: 'reply',
      body: { code: 200, data: [{ data: { id: 5, certNumId: second, followupDate: '2026-05-06' } }] },
    },
    ['未上传', '已上传', '未上传'],
    '成功：1条，失败：0条，2条没有收到结果，仍为“未上传”',
  ],
  [
    'an accepted result names nobody',
    {
      answer: 'reply',
      body: {
        code: 200,
        data: PEOPLE.map((certNumId, i) => ({
          code: '0',
          ...(i && { data: { id: i, certNumId, followupDate: '2026-05-06' } }),
        })),
      },
    },
    ['未上传', '已上传', '已上传'],
    '成功：3条，失败：0条，另有1条无法对位本地记录（状态未回写，请先同步核对，勿重复上传）',
  ],
  [
    'there are no results',
    { answer: 'reply', body: { code: 200, data: [] } },
    all('未上传'),
    '服务器没有返回上传结果，记录仍为“未上传”',
  ],
  [
    'the server fails at every record',
    { answer: 'reply', body: { code: 200, data: PEOPLE.map(() => ({ code: 500, failMsg: '数据库异常' })) } },
    all('未上传'),
    '数据库异常',
  ],
  ['the upload is refused', { answer: 'refuse', msg: '系统维护中' }, all('未上传'), '系统维护中'],
  ['the connection breaks before', { answer: 'drop' }, all('未上传'), LOST],
  ['the connection breaks after', { answer: 'lose' }, all('未上传'), LOST],
])('when %s, a second upload brings everything there once', async (_what, rule, expected, message) => {
  for (const certNumId of PEOPLE) await record(certNumId, { addFollowUpTimes: [0, 0, 0, 9] })
  if (rule) await sample.disturb({ path: UPLOAD, times: 1, ...rule })

  const { isAnswered, ...outcome } = await upload()
  expect(outcome.message).toBe(message)
  expect(await statuses()).toEqual(expected)
  // Who has no answer yet simply uploads again; everybody else is named.
  const left = isAnswered ? expected.filter((status) => status !== '已上传') : []
  expect(await readFailedUploads()).toHaveLength(left.length)
  expect(device.feedback.toasts).toEqual([])

  // Since then the doctor has corrected all of them.
  await editModel('followUp', 'itemId IS NOT NULL', { uploadStatus: '未上传' })
  const haveArrived = rule?.answer === 'lose'
  expect((await upload()).message).toBe(
    haveArrived ? '成功：0条，失败：0条，3条此前已上传且没有修改，未重复上传' : '成功：3条，失败：0条',
  )
  for (const [i, row] of (await stored()).entries()) {
    const [visit, ...others] = await onServer(PEOPLE[i]!)
    expect(others).toEqual([])
    expect(row).toMatchObject({ itemId: visit!.id, uploadStatus: '已上传', reason: '' })
    const { id, visitId, addFollowUpTimes } = visit!
    expect(addFollowUpTimes).toEqual([0, 0, 0, 0])
    expect(JSON.parse(row.data)).toMatchObject({ id, visitId, addFollowUpTimes, inputter: '周明慧' })
  }
})

it('sends nothing again that is unchanged: a colleague may have corrected it on the server', async () => {
  await record(first)
  const id = await record(second)
  await upload()
  sent()
  await editModel('followUp', 'id = ?', { uploadStatus: '未上传' }, [id])
  await upload()
  expect(sent().map(({ certNumId }) => certNumId)).toEqual([second])
})

it('keeps what the doctor changes while the upload is under way', async () => {
  const drug = { drugName: '氨氯地平' }
  const id = await record(first, { rate: '70', hyptensFollowUpCurdrugstatList: [drug] })
  const edited = { certNumId: first, followupDate: '2026-05-06', compeleteRate: '100', rate: '82' }
  meanwhile = () =>
    editModel('followUp', 'id = ?', { data: JSON.stringify(edited), uploadStatus: '未上传' }, [id])
  await upload()
  const [visit] = await onServer(first)
  const [row] = await stored()
  expect(row).toMatchObject({ itemId: visit!.id, uploadStatus: '未上传' })
  const form = JSON.parse(row!.data)
  expect(form).toMatchObject({ ...edited, id: visit!.id })
  expect(form.hyptensFollowUpCurdrugstatList).toEqual([])

  meanwhile = async () => {}
  await upload()
  expect(await onServer(first)).toMatchObject([
    { id: visit!.id, rate: '82', hyptensFollowUpCurdrugstatList: [] },
  ])
  expect(await statuses()).toEqual(['已上传'])
})

it('sends a known visit under its exact identifier, wherever that is kept', async () => {
  const itemId = '1672793146020962305'
  await record(first, {}, { itemId })
  await record(second, {}, { data: `{"id":${itemId.replace('5', '7')},"certNumId":"${second}"}` })
  await upload()
  expect(sent().map((form) => form.id)).toEqual([itemId, itemId.replace('5', '7')])
})

it.each([
  ['damaged', { data: '{"certNumId":"33' }, '记录的内容已损坏，无法上传'],
  ['empty', { data: null }, '记录的内容已损坏，无法上传'],
  ['recovered without its form', { data: '{}', reason: FORM_LOST_REASON }, FORM_LOST_REASON],
])('holds back a visit that is %s', async (_what, columns, reason) => {
  await record(first, {}, columns)
  await record(second)
  expect(await upload()).toMatchObject({
    success: 1,
    fail: 1,
    message: `成功：1条，失败：1条，失败原因：${reason}`,
  })
  expect(sent()).toMatchObject([{ certNumId: second }])
  expect(await stored()).toMatchObject([
    { ...columns, reason, uploadStatus: '未上传' },
    { uploadStatus: '已上传' },
  ])
})

it('asks for a synchronisation when nobody can tell whether a visit arrived', async () => {
  const id = await record(first)
  await sample.disturb({ path: UPLOAD, answer: 'lose', times: 1 })
  await upload()
  const later = await record(first, { followupDate: '2026-05-20' })
  await uploadRecords('hypertension', [{ id: later }])
  for (const _ of ['told', 'tapped again']) expect((await upload()).message).toContain('请先同步数据')
  expect(await onServer(first)).toHaveLength(2)

  const { account, password, url } = sample
  await synchronise({ ...readSyncForm(), account, password, posturl: url, dataType: [FOLLOW_UPS] })
  expect((await uploadRecords('hypertension', [{ id }])).message).toBe('成功：1条，失败：0条')
  expect(await onServer(first)).toHaveLength(2)
})

it('sends a visit once, although the doctor has left the list and uploads it again', async () => {
  await record(first)
  await Promise.all([upload(), upload()])
  expect(await onServer(first)).toHaveLength(1)
})

it('knows of a visit that was under way during a synchronisation, and whose answer was lost', async () => {
  const { account, password, url } = sample
  const form = { ...readSyncForm(), account, password, posturl: url, dataType: [FOLLOW_UPS] }
  await synchronise(form)
  const id = await record(first)
  let synchronised: Promise<void> | undefined
  before = async () => {
    synchronised = synchronise(form)
    await Promise.race([synchronised, new Promise((resolve) => setTimeout(resolve, 1_000))])
  }
  await sample.disturb({ path: UPLOAD, answer: 'lose', times: 1 })
  await uploadRecords('hypertension', [{ id }])
  await synchronised
  before = async () => {}
  const later = await record(first, { followupDate: '2026-05-20' })
  await uploadRecords('hypertension', [{ id: later }])
  await uploadRecords('hypertension', [{ id }])
  expect(await onServer(first)).toHaveLength(2)
})

it('sends nothing without a login', async () => {
  await record(first)
  setCachedConfig('loginInfo', { account: 'D0001' })
  expect((await upload()).message).toBe('用户信息缺失，请重新登录')
  expect(device.requests).toEqual([])
})

it('goes on in the name of who began it when another doctor logs in', async () => {
  await record(first)
  const rows = await stored()
  const uploaded = uploadRecords('hypertension', rows)
  setCachedConfig('loginInfo', { account: 'D0002', passwordMd5: '5e5b' })
  await uploaded
  expect(device.requests.find(({ url }) => url.includes(UPLOAD))?.body).toMatchObject({
    account: sample.account,
  })
})

it('lets nothing restart the application before the answer is written', async () => {
  await record(first)
  const uploaded = uploadRecords('hypertension', await stored())
  expect(isAppBusy()).toBe(true)
  await uploaded
  expect(isAppBusy()).toBe(false)
})

it('leaves the forms out of the journal', async () => {
  for (const certNumId of PEOPLE) await record(certNumId)
  const saved = (await journal.readOps()).length
  await upload()
  const written = (await journal.readOps()).slice(saved)
  expect(written.map(({ snapshotObj }) => snapshotObj)).toEqual(
    (await stored()).map(({ id, itemId }) => ({ id, itemId, reason: '', uploadStatus: '已上传' })),
  )
})

it.each([
  ['that the server does not know yet', false, '1'],
  ['that it knows already, where the list wants that', true, '2'],
])('names who enters a record %s', async (_what, replacesInputter, inputterId) => {
  await record(first, { inputterId: '1' }, { itemId: 77 })
  await record(second)
  const inputter = { inputter: '周明慧', inputterId: '2' }
  await uploadRecords('hypertension', await stored(), { inputter, replacesInputter })
  expect(sent()).toMatchObject([{ inputterId }, { inputterId: '2' }])
})

/** The device sends a visit of the resident, and the connection breaks before or after the server has it. */
async function loseVisit(answer: 'drop' | 'lose', form: StoredRecord = {}): Promise<number> {
  const id = await record(first, { systolicPress: '142', ...form })
  await sample.disturb({ path: UPLOAD, answer, times: 1 })
  await uploadRecords('hypertension', [{ id }])
  return id
}

async function uploadElsewhere(visit: StoredRecord) {
  const { account } = sample
  const pwd = getPasswordDigest({ account, password: sample.password, passwordMd5: '' })
  const body = JSON.stringify({ account, pwd, deviceId: 'other', followUpList: [visit] })
  await fetch(`${sample.url}/korvel-sys/upload/follow/${UPLOAD}`, { method: 'POST', body })
}

it('leaves a colleague’s visit of that day alone after an upload without an answer', async () => {
  const colleagues = { certNumId: first, followupDate: '2026-05-06', systolicPress: '120' }
  await uploadElsewhere(colleagues)
  await loseVisit('drop')
  expect((await upload()).message).toContain('服务器上当天已有另一条记录')
  expect(await onServer(first)).toMatchObject([colleagues])
  expect(await stored()).toMatchObject([{ itemId: null, reason: expect.stringContaining('请先同步数据') }])
})

it('gives no visit the identifier that another one on the device has', async () => {
  await record(first, { systolicPress: '142' })
  await upload()
  await loseVisit('drop')
  expect((await upload()).message).toContain('服务器上当天已有另一条记录')
  const [visit, ...others] = await onServer(first)
  expect(others).toEqual([])
  expect((await stored()).map(({ itemId }) => itemId)).toEqual([visit!.id, null])
})

it('finds a visit that was corrected after its answer was lost, and keeps what a colleague has added', async () => {
  const id = await loseVisit('lose')
  const [visit] = await onServer(first)
  await uploadElsewhere({ ...visit, rate: '82' })
  const corrected = { certNumId: first, followupDate: '2026-05-09', systolicPress: '138' }
  const followupDate = dayToTime(corrected.followupDate, 'utc')
  await editModel('followUp', 'id = ?', { followupDate, data: JSON.stringify(corrected) }, [id])
  expect((await upload()).message).toBe('成功：1条，失败：0条')
  expect(await onServer(first)).toMatchObject([{ ...corrected, rate: '82' }])
})

it('sends no drug twice after a lost answer, and tells which one is gone', async () => {
  const drugs = ['氨氯地平', '缬沙坦'].map((drugName) => ({ drugName, dose: '5' }))
  const id = await loseVisit('lose', { hyptensFollowUpCurdrugstatList: drugs })
  const [row] = await stored()
  const left = { hyptensFollowUpCurdrugstatList: drugs.slice(1) }
  await editModel('followUp', 'id = ?', { data: JSON.stringify({ ...JSON.parse(row!.data), ...left }) }, [id])
  await upload()
  expect(await onServer(first)).toMatchObject([left])
  expect(JSON.parse((await stored())[0]!.data)).toMatchObject(left)
})

it.each(['""', '0', '{}'])('finds a visit that was accepted with %s for an identifier', async (none) => {
  heard = (reply) => reply.replace(/"id":"?\d+"?/g, `"id":${none}`)
  const id = await record(first)
  await upload()
  expect(await stored()).toMatchObject([{ itemId: '', uploadStatus: '已上传' }])
  heard = (reply) => reply
  const edited = { certNumId: first, followupDate: '2026-05-06', rate: '82' }
  await editModel('followUp', 'id = ?', { uploadStatus: '未上传', data: JSON.stringify(edited) }, [id])
  await upload()
  expect(await onServer(first)).toMatchObject([{ rate: '82' }])
})

it.each([
  ['the server has refused the upload', '', '系统维护中'],
  ['nobody could be reached', 'request:fail', LOST],
  ['the server has another address here', 'request:fail timeout', /^连不上服务器 http:.*“上传地址”中修改$/],
])('holds nothing back when %s', async (_what, why, reason) => {
  const earlier = await record(first)
  obstacle = why
  if (!why) await sample.disturb({ path: UPLOAD, answer: 'refuse', msg: '系统维护中', times: 1 })
  expect(await uploadRecords('hypertension', [{ id: earlier }])).toMatchObject({
    isAnswered: false,
    isOffline: !!why,
    failed: [{ id: earlier, certNumId: first, reason: expect.stringMatching(reason) }],
  })
  obstacle = ''
  // Of two visits, the server shows the later one alone.
  await uploadRecords('hypertension', [{ id: await record(first, { followupDate: '2026-05-20' }) }])
  expect((await uploadRecords('hypertension', [{ id: earlier }])).message).toBe('成功：1条，失败：0条')
})

it('no longer says why it held a visit back when that is settled', async () => {
  const id = await loseVisit('lose')
  await uploadRecords('hypertension', [{ id: await record(first, { followupDate: '2026-05-20' }) }])
  await uploadRecords('hypertension', [{ id }])
  expect(await stored()).toMatchObject([{ reason: expect.stringContaining('请先同步数据') }, { reason: '' }])
  expect(await readFailedUploads()).toMatchObject([{ id }])
  const { account, password, url } = sample
  await synchronise({ ...readSyncForm(), account, password, posturl: url, dataType: [FOLLOW_UPS] })
  const rows = await sqlModel('SELECT reason FROM followUp WHERE id = ?', [id])
  expect(rows).toEqual([{ reason: '' }])
  expect(await readFailedUploads()).toEqual([])
})

it('no longer says why it held a visit back when the next upload fails for another reason', async () => {
  await record(first, {}, { reason: '请先同步数据' })
  await sample.disturb({ path: UPLOAD, answer: 'refuse', msg: '系统维护中', times: 1 })
  await upload()
  expect(await stored()).toMatchObject([{ uploadStatus: '未上传', reason: '' }])
})

it('sends large records in several requests, and keeps what arrived when the connection breaks', async () => {
  for (const certNumId of PEOPLE) await record(certNumId, { photo: `data:${'x'.repeat(2_500_000)}` })
  meanwhile = async () => {
    await sample.disturb({ path: UPLOAD, answer: 'drop', times: 1 })
  }
  expect(await upload()).toMatchObject({
    success: 1,
    fail: 2,
    isOffline: true,
    message: `成功：1条，失败：2条，2条没有上传：${LOST}`,
    failed: [{ certNumId: second, reason: LOST }, { reason: LOST }],
  })
  expect(await statuses()).toEqual(['已上传', '未上传', '未上传'])
})
