/*
 * Uploads hypertension visits to the sample server and checks that no failure on the way
 * duplicates, loses or overwrites a record. The tests save rows in `followUp`, disturb a request
 * or change data while it is under way, and upload again. Then they compare three things: the
 * server's visits, the device's rows, and the outcome with its list of failures. The hooks
 * `beforeUpload`, `beforeReply`, `changeReply` and `requestError` are shared by all tests and
 * reset before each one. A test that uploads twice must reset a hook itself if the second upload
 * shouldn't meet it.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { getPasswordDigest } from '@/api/credentials'
import { dayToTime } from '@/common/dates'
import { generateLocalRowId } from '@/common/row-ids'
import { setCachedConfig } from '@/config/cache'
import { addModel, editModel, sqlModel } from '@/database/connection'
import { journal } from '@/database/journal'
import { FORM_LOST_REASON } from '@/database/recovery'
import { isAppBusy } from '@/guards/app-busy'
import type { StoredRecord } from '@/records/stored-record'
import { readSyncForm } from '@/sync/sync-form'
import { synchronise } from '@/sync/synchronise'
import type { FaultRule } from '../../sample/faults'
import { useSampleServer } from '../../sample/testing'
import { readFailedUploads } from './failures'
import { installTestDevice } from './testing'
import { uploadRecords } from './upload'

/**
 * Tests save visits in this order and read them back by row ID. The expected lists therefore rely
 * on `generateLocalRowId` returning ascending IDs.
 */
const RESIDENT_ID_NUMBERS = ['330106195203080016', '33010619610914003X', '330106197011230031'] as const
const [firstIdNumber, secondIdNumber] = RESIDENT_ID_NUMBERS
const UPLOAD_PATH = 'appUploadHyptensFollowUp'
/** The synchronisation form's option for visits. */
const VISITS_CODE = '4'
const NETWORK_ERROR_MESSAGE = '网络请求失败，请检查网络连接后重试'

const sample = useSampleServer()
let device: Awaited<ReturnType<typeof installTestDevice>>
/** Runs before the server receives an upload. */
let beforeUpload: () => Promise<unknown>
/** Runs between an upload and its reply. */
let beforeReply: () => Promise<unknown>
/** If set, every request fails with this message. */
let requestError: string
/** Changes the server's reply to an upload before the device receives it. */
let changeReply: (reply: string) => string

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  beforeUpload = async () => {}
  beforeReply = async () => {}
  changeReply = (reply) => reply
  requestError = ''
  device = await installTestDevice(sample, async (address, getReplyText) => {
    // Comes first, so that a simulated network failure also hits logins, queries and other
    // requests, not just uploads.
    if (requestError) throw new Error(requestError)
    // Matches only the bare address of the system. Uploads go to longer addresses below it and
    // still get through.
    if (address.endsWith('/korvel-sys')) throw new Error('平台转到了 https://login.example')
    if (address.includes(UPLOAD_PATH)) await beforeUpload()
    // The server handles the request here. If this throws, as with a broken connection, neither
    // `beforeReply` nor `changeReply` runs.
    const text = await getReplyText()
    if (!address.includes(UPLOAD_PATH)) return text
    await beforeReply()
    return changeReply(text)
  })
  return () => vi.restoreAllMocks()
})

const getServerVisits = (certNumId: string) => sample.records<StoredRecord>('hypertension', certNumId)

interface StoredVisit {
  id: number
  itemId: unknown
  uploadStatus: string
  reason: string
  data: string
}

/**
 * Saves an unsent visit. `form` changes the content, and the date column is derived from it, so
 * that both agree. `columns` is applied last and can replace anything in the row, including
 * `data`, for example with damaged JSON.
 */
async function saveVisit(certNumId: string, form: StoredRecord = {}, columns: object = {}): Promise<number> {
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

const readVisits = () => sqlModel<StoredVisit>('SELECT * FROM followUp ORDER BY id')
/**
 * Passes all visits in the table, including those already uploaded. `uploadRecords` has to leave
 * out what needs no sending.
 */
const upload = async () => uploadRecords('hypertension', await readVisits())
const readStatuses = async () => (await readVisits()).map((row) => row.uploadStatus)
/**
 * Also empties the request log, so the next call returns only what was sent since this one.
 */
const takeSentVisits = () =>
  device.requests
    .splice(0)
    .flatMap(({ url, body }) =>
      url.includes(UPLOAD_PATH) ? (body as { followUpList: StoredRecord[] }).followUpList : [],
    )

const forAllResidents = (status: string) => RESIDENT_ID_NUMBERS.map(() => status)

// Each case gives the disturbance, the statuses after the first upload in the order of the
// residents, and the message for the doctor. The second upload is undisturbed and must bring every
// case to the same end: one visit per resident on the server.
it.each<[string, Omit<FaultRule, 'path'> | undefined, string[], string]>([
  ['nothing goes wrong', undefined, forAllResidents('已上传'), '成功：3条，失败：0条'],
  [
    'the results come in another order',
    { answer: 'shuffle' },
    forAllResidents('已上传'),
    '成功：3条，失败：0条',
  ],
  [
    'a record is refused',
    { answer: 'refuse', certNumId: secondIdNumber, msg: '居民已迁出' },
    ['已上传', '上传失败', '已上传'],
    '成功：2条，失败：1条，失败原因：居民已迁出',
  ],
  [
    'results are missing',
    {
      answer: 'reply',
      body: { code: 200, data: [{ data: { id: 5, certNumId: secondIdNumber, followupDate: '2026-05-06' } }] },
    },
    ['未上传', '已上传', '未上传'],
    '成功：1条，失败：0条，2条没有收到结果，仍为“未上传”',
  ],
  [
    'an accepted result names no resident',
    {
      answer: 'reply',
      body: {
        code: 200,
        data: RESIDENT_ID_NUMBERS.map((certNumId, i) => ({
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
    forAllResidents('未上传'),
    '服务器没有返回上传结果，记录仍为“未上传”',
  ],
  [
    'the server returns an error for each record',
    {
      answer: 'reply',
      body: { code: 200, data: RESIDENT_ID_NUMBERS.map(() => ({ code: 500, failMsg: '数据库异常' })) },
    },
    forAllResidents('未上传'),
    '数据库异常',
  ],
  ['the upload is refused', { answer: 'refuse', msg: '系统维护中' }, forAllResidents('未上传'), '系统维护中'],
  [
    'the connection breaks before the server has the records',
    { answer: 'drop' },
    forAllResidents('未上传'),
    NETWORK_ERROR_MESSAGE,
  ],
  [
    'the connection breaks before the reply',
    { answer: 'lose' },
    forAllResidents('未上传'),
    NETWORK_ERROR_MESSAGE,
  ],
])(
  'doesn’t duplicate visits when it repeats an upload in which %s',
  async (_what, rule, expected, message) => {
    // The server replaces the 9 with its own count. The checks at the end find `[0, 0, 0, 0]` on
    // both sides, which shows that the device took over the server's value.
    for (const certNumId of RESIDENT_ID_NUMBERS)
      await saveVisit(certNumId, { addFollowUpTimes: [0, 0, 0, 9] })
    // `times: 1` limits the disturbance to the first upload.
    if (rule) await sample.disturb({ path: UPLOAD_PATH, times: 1, ...rule })

    const { isAnswered, ...outcome } = await upload()
    expect(outcome.message).toBe(message)
    expect(await readStatuses()).toEqual(expected)
    // Without a reply, the doctor just uploads again. Otherwise the notice lists each record that wasn't uploaded.
    const failedStatuses = isAnswered ? expected.filter((status) => status !== '已上传') : []
    expect(await readFailedUploads()).toHaveLength(failedStatuses.length)
    // `uploadRecords` only returns its message. Showing it is left to the caller.
    expect(device.feedback.toasts).toEqual([])

    // The doctor edits the uploaded records.
    await editModel('followUp', 'itemId IS NOT NULL', { uploadStatus: '未上传' })
    // Only with "lose" did the server store the visits without the device learning of it. They
    // have no `itemId` yet, so the edit above skips them, and the second upload recognises all 3
    // as unchanged instead of sending them again.
    const hasArrived = rule?.answer === 'lose'
    expect((await upload()).message).toBe(
      hasArrived ? '成功：0条，失败：0条，3条此前已上传且没有修改，未重复上传' : '成功：3条，失败：0条',
    )
    for (const [i, row] of (await readVisits()).entries()) {
      // `others` would contain a duplicate that the repeated upload created.
      const [visit, ...others] = await getServerVisits(RESIDENT_ID_NUMBERS[i]!)
      expect(others).toEqual([])
      expect(row).toMatchObject({ itemId: visit!.id, uploadStatus: '已上传', reason: '' })
      const { id, visitId, addFollowUpTimes } = visit!
      expect(addFollowUpTimes).toEqual([0, 0, 0, 0])
      expect(JSON.parse(row.data)).toMatchObject({ id, visitId, addFollowUpTimes, inputter: '周明慧' })
    }
  },
)

it('sends no unchanged record again, because a colleague may have corrected it on the server', async () => {
  await saveVisit(firstIdNumber)
  const id = await saveVisit(secondIdNumber)
  await upload()
  // Discards the requests of the first upload, which sent both visits.
  takeSentVisits()
  await editModel('followUp', 'id = ?', { uploadStatus: '未上传' }, [id])
  await upload()
  expect(takeSentVisits().map(({ certNumId }) => certNumId)).toEqual([secondIdNumber])
})

it('keeps what the doctor edits during the upload', async () => {
  const drug = { drugName: '氨氯地平' }
  const id = await saveVisit(firstIdNumber, { rate: '70', hyptensFollowUpCurdrugstatList: [drug] })
  const editedVisit = {
    certNumId: firstIdNumber,
    followupDate: '2026-05-06',
    compeleteRate: '100',
    rate: '82',
  }
  // The server already has the visit with the rate 70 when the doctor changes it to 82. The edited
  // form also lacks the drug list.
  beforeReply = () =>
    editModel('followUp', 'id = ?', { data: JSON.stringify(editedVisit), uploadStatus: '未上传' }, [id])
  await upload()
  const [visit] = await getServerVisits(firstIdNumber)
  const [row] = await readVisits()
  // The row gets its identifier, so that the next upload updates the same visit. It stays unsent,
  // because the server doesn't have the edit yet.
  expect(row).toMatchObject({ itemId: visit!.id, uploadStatus: '未上传' })
  const mergedVisit = JSON.parse(row!.data)
  expect(mergedVisit).toMatchObject({ ...editedVisit, id: visit!.id })
  // The removed list is stored as an empty one. If the key were just missing, the next upload
  // couldn't tell the server to delete the drug.
  expect(mergedVisit.hyptensFollowUpCurdrugstatList).toEqual([])

  // Otherwise the second reply would be preceded by the same edit, and the row would be unsent
  // again.
  beforeReply = async () => {}
  await upload()
  expect(await getServerVisits(firstIdNumber)).toMatchObject([
    { id: visit!.id, rate: '82', hyptensFollowUpCurdrugstatList: [] },
  ])
  expect(await readStatuses()).toEqual(['已上传'])
})

it('sends a visit with its exact server identifier, whether the column or the form contains it', async () => {
  // Too large for a JavaScript number, which is exact only up to 2^53. Parsed as numbers, this
  // identifier and the second one, which ends in 307, would both become 1672793146020962304.
  const itemId = '1672793146020962305'
  await saveVisit(firstIdNumber, {}, { itemId })
  await saveVisit(
    secondIdNumber,
    {},
    { data: `{"id":${itemId.replace('5', '7')},"certNumId":"${secondIdNumber}"}` },
  )
  await upload()
  expect(takeSentVisits().map((form) => form.id)).toEqual([itemId, itemId.replace('5', '7')])
})

// The first two can't be parsed into a form. The third is valid JSON, so only the reason stored
// with the row shows that its content was lost.
it.each([
  ['damaged', { data: '{"certNumId":"33' }, '记录的内容已损坏，无法上传'],
  ['empty', { data: null }, '记录的内容已损坏，无法上传'],
  ['recovered without its form', { data: '{}', reason: FORM_LOST_REASON }, FORM_LOST_REASON],
])('holds back a visit that is %s', async (_what, columns, reason) => {
  await saveVisit(firstIdNumber, {}, columns)
  await saveVisit(secondIdNumber)
  expect(await upload()).toMatchObject({
    success: 1,
    fail: 1,
    message: `成功：1条，失败：1条，失败原因：${reason}`,
  })
  expect(takeSentVisits()).toMatchObject([{ certNumId: secondIdNumber }])
  // A held-back visit keeps its content and the status "未上传", because the server hasn't refused
  // it. It still counts as failed in the outcome.
  expect(await readVisits()).toMatchObject([
    { ...columns, reason, uploadStatus: '未上传' },
    { uploadStatus: '已上传' },
  ])
})

// After an unanswered upload, the device asks for the resident's latest visit. Here a later visit
// hides the one in question, so the visit is held back at each attempt until a synchronisation has
// fetched all of them.
it('asks for a synchronisation when the server can’t tell whether a visit arrived', async () => {
  const id = await saveVisit(firstIdNumber)
  await sample.disturb({ path: UPLOAD_PATH, answer: 'lose', times: 1 })
  await upload()
  const laterVisitId = await saveVisit(firstIdNumber, { followupDate: '2026-05-20' })
  await uploadRecords('hypertension', [{ id: laterVisitId }])
  for (const _ of ['first reply', 'second reply']) expect((await upload()).message).toContain('请先同步数据')
  // The unanswered visit did arrive, so the server has it and the later one. A third would be a
  // duplicate.
  expect(await getServerVisits(firstIdNumber)).toHaveLength(2)

  const { account, password, url } = sample
  await synchronise({ ...readSyncForm(), account, password, posturl: url, dataType: [VISITS_CODE] })
  // The synchronisation linked the row to its visit on the server, so this upload updates that
  // visit, and the number stays 2.
  expect((await uploadRecords('hypertension', [{ id }])).message).toBe('成功：1条，失败：0条')
  expect(await getServerVisits(firstIdNumber)).toHaveLength(2)
})

it('sends a visit only once, although the doctor starts the upload twice', async () => {
  await saveVisit(firstIdNumber)
  // Both calls start before either has a result, so both can read the visit as unsent.
  await Promise.all([upload(), upload()])
  expect(await getServerVisits(firstIdNumber)).toHaveLength(1)
})

it('sends no duplicate after a synchronisation that ran during an unanswered upload', async () => {
  const { account, password, url } = sample
  const form = { ...readSyncForm(), account, password, posturl: url, dataType: [VISITS_CODE] }
  await synchronise(form)
  const id = await saveVisit(firstIdNumber)
  let synchronisation: Promise<void> | undefined
  beforeUpload = async () => {
    synchronisation = synchronise(form)
    // The synchronisation may itself wait for the upload to end. Awaiting it alone could then
    // block both forever, so the upload goes on after one second at the latest.
    await Promise.race([synchronisation, new Promise((resolve) => setTimeout(resolve, 1_000))])
  }
  await sample.disturb({ path: UPLOAD_PATH, answer: 'lose', times: 1 })
  await uploadRecords('hypertension', [{ id }])
  await synchronisation
  // The uploads below must not start further synchronisations.
  beforeUpload = async () => {}
  const laterVisitId = await saveVisit(firstIdNumber, { followupDate: '2026-05-20' })
  await uploadRecords('hypertension', [{ id: laterVisitId }])
  await uploadRecords('hypertension', [{ id }])
  expect(await getServerVisits(firstIdNumber)).toHaveLength(2)
})

it('sends nothing without a login', async () => {
  await saveVisit(firstIdNumber)
  // The login has an account but no password, so the upload must stop before its first request.
  setCachedConfig('loginInfo', { account: 'D0001' })
  expect((await upload()).message).toBe('用户信息缺失，请重新登录')
  expect(device.requests).toEqual([])
})

it('continues an upload with the login that started it when another doctor logs in', async () => {
  await saveVisit(firstIdNumber)
  // The rows are read beforehand, so that `uploadRecords` starts before the login changes. With
  // `upload()`, the call would still be waiting for the database at that moment and would start
  // with the other doctor's login.
  const rows = await readVisits()
  const uploadPromise = uploadRecords('hypertension', rows)
  setCachedConfig('loginInfo', { account: 'D0002', passwordMd5: '5e5b' })
  await uploadPromise
  expect(device.requests.find(({ url }) => url.includes(UPLOAD_PATH))?.body).toMatchObject({
    account: sample.account,
  })
})

it('blocks a restart until the server’s results are stored', async () => {
  await saveVisit(firstIdNumber)
  const uploadPromise = uploadRecords('hypertension', await readVisits())
  // Checked without an `await` after the call: the app must count as busy from the very start of
  // the upload.
  expect(isAppBusy()).toBe(true)
  await uploadPromise
  expect(isAppBusy()).toBe(false)
})

it('writes no forms into the journal during an upload', async () => {
  for (const certNumId of RESIDENT_ID_NUMBERS) await saveVisit(certNumId)
  // Saving the visits has already written entries, which the comparison skips.
  const operationCount = (await journal.readOps()).length
  await upload()
  const uploadOperations = (await journal.readOps()).slice(operationCount)
  // One entry per visit, with the changed columns only. `data` is missing from each snapshot.
  expect(uploadOperations.map(({ snapshotObj }) => snapshotObj)).toEqual(
    (await readVisits()).map(({ id, itemId }) => ({ id, itemId, reason: '', uploadStatus: '已上传' })),
  )
})

it.each([
  ['new records only', false, '1'],
  ['all records, if the list requires it', true, '2'],
])('sends the selected inputter with %s', async (_what, replacesInputter, inputterId) => {
  // The server already has this visit, which another doctor entered. It keeps the inputter 1
  // unless `replacesInputter` is set, whereas the new visit below gets the selected inputter 2 in
  // both cases.
  await saveVisit(firstIdNumber, { inputterId: '1' }, { itemId: 77 })
  await saveVisit(secondIdNumber)
  const inputter = { inputter: '周明慧', inputterId: '2' }
  await uploadRecords('hypertension', await readVisits(), { inputter, replacesInputter })
  expect(takeSentVisits()).toMatchObject([{ inputterId }, { inputterId: '2' }])
})

/** Uploads a visit. The connection breaks before the server stores it ("drop") or afterwards ("lose"). */
async function uploadVisitWithoutReply(answer: 'drop' | 'lose', form: StoredRecord = {}): Promise<number> {
  const id = await saveVisit(firstIdNumber, { systolicPress: '142', ...form })
  await sample.disturb({ path: UPLOAD_PATH, answer, times: 1 })
  await uploadRecords('hypertension', [{ id }])
  return id
}

/**
 * Sends directly to the server under another device identifier. The device's hooks, request log
 * and tables don't notice it.
 */
async function uploadAsColleague(visit: StoredRecord) {
  const { account } = sample
  const pwd = getPasswordDigest({ account, password: sample.password, passwordMd5: '' })
  const body = JSON.stringify({ account, pwd, deviceId: 'other', followUpList: [visit] })
  await fetch(`${sample.url}/korvel-sys/upload/follow/${UPLOAD_PATH}`, { method: 'POST', body })
}

it('leaves a colleague’s visit of the same day unchanged after an unanswered upload', async () => {
  const colleagueVisit = { certNumId: firstIdNumber, followupDate: '2026-05-06', systolicPress: '120' }
  await uploadAsColleague(colleagueVisit)
  // The server has nothing of this visit, but it does have the colleague's visit of that day. The
  // differing blood pressure, 142 against 120, shows that it isn't the one sent from here.
  await uploadVisitWithoutReply('drop')
  expect((await upload()).message).toContain('服务器上当天已有另一条记录')
  expect(await getServerVisits(firstIdNumber)).toMatchObject([colleagueVisit])
  expect(await readVisits()).toMatchObject([
    { itemId: null, reason: expect.stringContaining('请先同步数据') },
  ])
})

it('never gives a visit the server identifier of another visit on the device', async () => {
  await saveVisit(firstIdNumber, { systolicPress: '142' })
  await upload()
  // This second visit has the same resident, day and content as the first, so comparing the fields
  // can't tell them apart. What does is that the server's identifier already belongs to another
  // row.
  await uploadVisitWithoutReply('drop')
  expect((await upload()).message).toContain('服务器上当天已有另一条记录')
  const [visit, ...others] = await getServerVisits(firstIdNumber)
  expect(others).toEqual([])
  expect((await readVisits()).map(({ itemId }) => itemId)).toEqual([visit!.id, null])
})

it('finds a visit that was corrected after an unanswered upload, and keeps a colleague’s additions', async () => {
  const id = await uploadVisitWithoutReply('lose')
  const [visit] = await getServerVisits(firstIdNumber)
  // Spreading `visit` includes its identifier, so this updates the stored visit and adds a rate
  // instead of creating another one.
  await uploadAsColleague({ ...visit, rate: '82' })
  const correctedVisit = { certNumId: firstIdNumber, followupDate: '2026-05-09', systolicPress: '138' }
  const followupDate = dayToTime(correctedVisit.followupDate, 'utc')
  // The date column must change with the form, as `saveVisit` keeps them equal. Day and blood
  // pressure now both differ from what was sent, yet the visit must still be found.
  await editModel('followUp', 'id = ?', { followupDate, data: JSON.stringify(correctedVisit) }, [id])
  expect((await upload()).message).toBe('成功：1条，失败：0条')
  // Has the doctor's new day and pressure as well as the colleague's rate, in one visit.
  expect(await getServerVisits(firstIdNumber)).toMatchObject([{ ...correctedVisit, rate: '82' }])
})

it('after an unanswered upload, duplicates no drug and deletes removed drugs on the server', async () => {
  const drugs = ['氨氯地平', '缬沙坦'].map((drugName) => ({ drugName, dose: '5' }))
  const id = await uploadVisitWithoutReply('lose', { hyptensFollowUpCurdrugstatList: drugs })
  const [row] = await readVisits()
  const remainingDrugs = { hyptensFollowUpCurdrugstatList: drugs.slice(1) }
  // Removes the first drug but leaves the rest of the stored form as the unanswered upload left
  // it.
  await editModel(
    'followUp',
    'id = ?',
    { data: JSON.stringify({ ...JSON.parse(row!.data), ...remainingDrugs }) },
    [id],
  )
  await upload()
  // `toMatchObject` compares the length of arrays too, so a duplicated or undeleted drug would
  // fail here.
  expect(await getServerVisits(firstIdNumber)).toMatchObject([remainingDrugs])
  expect(JSON.parse((await readVisits())[0]!.data)).toMatchObject(remainingDrugs)
})

it.each(['""', '0', '{}'])(
  'updates a visit that the server accepted with the empty identifier %s',
  async (emptyId) => {
    // Replaces every numeric identifier in the reply, quoted or not.
    changeReply = (reply) => reply.replace(/"id":"?\d+"?/g, `"id":${emptyId}`)
    const id = await saveVisit(firstIdNumber)
    await upload()
    // The empty text marks a visit that was accepted without a usable identifier. A visit that
    // wasn't accepted has null in this column.
    expect(await readVisits()).toMatchObject([{ itemId: '', uploadStatus: '已上传' }])
    changeReply = (reply) => reply
    const editedVisit = { certNumId: firstIdNumber, followupDate: '2026-05-06', rate: '82' }
    await editModel('followUp', 'id = ?', { uploadStatus: '未上传', data: JSON.stringify(editedVisit) }, [id])
    // The device must learn which visit on the server is meant before it sends the edit. Otherwise
    // there would be two visits.
    await upload()
    expect(await getServerVisits(firstIdNumber)).toMatchObject([{ rate: '82' }])
  },
)

// In each case it is certain that the visit didn't arrive, unlike after a connection that broke
// during the upload. So the device may simply send it again.
it.each([
  ['the server refused the upload', '', '系统维护中'],
  ['the device was offline', 'request:fail', NETWORK_ERROR_MESSAGE],
  [
    'the server had another address in the current network',
    'request:fail timeout',
    /^连不上服务器 http:.*“上传地址”中修改$/,
  ],
])('needs no synchronisation before the second attempt if %s', async (_what, errorMessage, reason) => {
  const visitId = await saveVisit(firstIdNumber)
  requestError = errorMessage
  // An empty `errorMessage` stands for the case in which the server is reachable but refuses the
  // upload.
  if (!errorMessage)
    await sample.disturb({ path: UPLOAD_PATH, answer: 'refuse', msg: '系统维护中', times: 1 })
  expect(await uploadRecords('hypertension', [{ id: visitId }])).toMatchObject({
    isAnswered: false,
    isOffline: !!errorMessage,
    failed: [{ id: visitId, certNumId: firstIdNumber, reason: expect.stringMatching(reason) }],
  })
  requestError = ''
  // From now on, the server shows only this later visit.
  await uploadRecords('hypertension', [
    { id: await saveVisit(firstIdNumber, { followupDate: '2026-05-20' }) },
  ])
  // If the first attempt had been taken for an unanswered one, the later visit would hide the
  // answer, and this visit would be held back.
  expect((await uploadRecords('hypertension', [{ id: visitId }])).message).toBe('成功：1条，失败：0条')
})

it('clears the reason of a held-back visit once a synchronisation shows that it has arrived', async () => {
  const id = await uploadVisitWithoutReply('lose')
  await uploadRecords('hypertension', [
    { id: await saveVisit(firstIdNumber, { followupDate: '2026-05-20' }) },
  ])
  await uploadRecords('hypertension', [{ id }])
  // The visit in question was saved first, so it comes first. The later visit was accepted and has
  // no reason.
  expect(await readVisits()).toMatchObject([
    { reason: expect.stringContaining('请先同步数据') },
    { reason: '' },
  ])
  expect(await readFailedUploads()).toMatchObject([{ id }])
  const { account, password, url } = sample
  await synchronise({ ...readSyncForm(), account, password, posturl: url, dataType: [VISITS_CODE] })
  const rows = await sqlModel('SELECT reason FROM followUp WHERE id = ?', [id])
  expect(rows).toEqual([{ reason: '' }])
  // The failure disappears together with the reason, so the notice doesn't list a visit that has
  // arrived.
  expect(await readFailedUploads()).toEqual([])
})

it('clears the outdated reason of a held-back visit when the next upload fails', async () => {
  await saveVisit(firstIdNumber, {}, { reason: '请先同步数据' })
  await sample.disturb({ path: UPLOAD_PATH, answer: 'refuse', msg: '系统维护中', times: 1 })
  // The whole request is refused, so the visit gets no result of its own. Its old reason must not
  // remain as if it explained this attempt.
  await upload()
  expect(await readVisits()).toMatchObject([{ uploadStatus: '未上传', reason: '' }])
})

it('sends large records in several requests, and keeps the first results when the connection breaks', async () => {
  // Three photos of 2.5 million characters each are too much for one request, so the visits are
  // sent one by one.
  for (const certNumId of RESIDENT_ID_NUMBERS)
    await saveVisit(certNumId, { photo: `data:${'x'.repeat(2_500_000)}` })
  // Runs once the server has stored the first visit, and makes the next upload request fail.
  beforeReply = async () => {
    await sample.disturb({ path: UPLOAD_PATH, answer: 'drop', times: 1 })
  }
  expect(await upload()).toMatchObject({
    success: 1,
    fail: 2,
    isOffline: true,
    message: `成功：1条，失败：2条，2条没有上传：${NETWORK_ERROR_MESSAGE}`,
    failed: [{ certNumId: secondIdNumber, reason: NETWORK_ERROR_MESSAGE }, { reason: NETWORK_ERROR_MESSAGE }],
  })
  // The rule drops a single request. The third visit would have arrived if it had been sent, so
  // its status shows that the upload stops at the first broken connection.
  expect(await readStatuses()).toEqual(['已上传', '未上传', '未上传'])
})
