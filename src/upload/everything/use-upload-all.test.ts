/*
 * Runs `uploadAll` against a sample server and checks which kinds are sent, in which order, and
 * how the counts end. The set-up fills tables and device storage with rows that wait, were sent or
 * were refused; `open` then searches, checks the starting totals and selects all seven kinds.
 * `uploadAll` works on the lists that the latest `search` left in memory, so a test has to search
 * first. The order of sending is read off the requests that the device recorded.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { watch } from 'vue'
import { addModel, editModel } from '@/database/connection'
import { platform } from '@/platform'
import { useSampleServer } from '../../../sample/testing'
import { deleteFailures, readFailedUploads } from '../failures'
import { installTestDevice } from '../testing'
import { useUploadAll } from './use-upload-all'

const [first, second] = ['330106195203080016', '33010619610914003X']

const sample = useSampleServer()
let device: Awaited<ReturnType<typeof installTestDevice>>

let nextId = 1
const store = (table: string, certNumId: string | undefined, columns: object = {}, followupDate = '') => {
  const data = { certNumId, residentName: '王秀英', followupDate }
  return addModel(table, {
    id: nextId++,
    certNumId,
    uploadStatus: '未上传',
    data: JSON.stringify(data),
    ...columns,
  })
}

beforeEach(async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  device = await installTestDevice(sample)
  await store('profile', first, { lastTime: 1 })
  await store('profile', first, { lastTime: 2 })
  await store('profile', second, { uploadStatus: '已上传' })
  // The second resident's own archive is uploaded already, so of these two entries only the first
  // resident's is offered: a special archive waits here only beside a waiting `profile` row.
  const archives = [{ certNumId: first }, { certNumId: second }]
  platform.storage.set('gxyMindList', JSON.stringify(archives))
  platform.storage.set('copdMindList', JSON.stringify(archives))
  for (const day of ['2026-02-06', '2026-05-06']) {
    await store('followUp', first, { type: 1, followupDate: Date.parse(day), lastTime: 1 }, day)
  }
  await store('commonFollowUp', first)
  // A contract was signed, which the row's status doesn't say.
  await addModel('familyFile', { id: 1, uploadStatus: '已上传', serverData: '{}' })
  await addModel('pushDatas', { id: 1, certNumId: first, statusName: '未上传' })
  // Of two that were refused, the resident of one has moved away since.
  for (const syncOrphanRevertedToNotUploadedAt of [null, -1]) {
    const refused = { uploadStatus: '上传失败', syncOrphanRevertedToNotUploadedAt }
    await store('followUp', second, { type: 2, followupDate: 1, lastTime: 1, ...refused })
  }
  return () => vi.restoreAllMocks()
})

/**
 * Takes the second word after `upload/`: `upload/a/uploadBaseInfo` gives `uploadBaseInfo`. Other
 * addresses yield an empty list, which `flatMap` drops.
 */
const sentPaths = () => device.requests.flatMap(({ url }) => /upload\/\w+\/(\w+)/.exec(url)?.[1] ?? [])

async function open() {
  const all = useUploadAll()
  await all.search()
  const total = ({ total }: { total: number }) => total
  // The order is that of OFFERED_KINDS. The two `profile` rows of the first resident count once,
  // the two visits separately.
  expect(Object.values(all.uploadAllInfo).map(total)).toEqual([1, 2, 0, 0, 1, 0, 1])
  expect(all.waitingElsewhere.value).toEqual([
    { name: '糖尿病随访', count: 1 },
    { name: '一般人群随访', count: 1 },
    { name: '高血压专档', count: 1 },
    { name: '慢阻肺专档', count: 1 },
    { name: '家庭档案', count: 1 },
    { name: '个人体检', count: 1 },
  ])
  all.uploadAllType.value = [1, 2, 3, 4, 5, 6, 7]
  return all
}

it('sends one archive a resident and every visit that waits, and counts again afterwards', async () => {
  const { uploadAll, uploadAllInfo, current, isNoData } = await open()
  await uploadAll({ inputter: '周明慧', inputterId: 'D2' })
  // Both visits go in one request. The order comes from SENDING_ORDER, not from that of the
  // counts.
  expect(sentPaths()).toEqual([
    'uploadBaseInfo',
    'appUploadHyptensFirsVis',
    'appUploadHyptensFollowUp',
    'appUploadCopdProfile',
  ])
  expect(device.requests.every(({ body }) => !body || !('deviceId' in (body as object)))).toBe(true)
  // The final search rewrites only the totals; `success` stays from the upload.
  expect(uploadAllInfo).toMatchObject({
    profile: { success: 1, fail: 0 },
    hypertensionArchive: { total: 0, success: 1 },
    hypertension: { total: 0, success: 2 },
  })
  // With 1 + 2 + 1 + 1 = 5 records, the first finished one shows 25 + floor(75 × 1 / 5) = 40; the
  // 100 is set only after the final search.
  expect([current.value, isNoData.value]).toEqual([100, true])
})

it('sends the selected kinds only', async () => {
  const { uploadAll, uploadAllType, uploadAllInfo } = await open()
  uploadAllType.value = [2]
  await uploadAll()
  expect(sentPaths()).toEqual(['appUploadHyptensFollowUp'])
  // The archive wasn't selected, so the final search still finds it waiting.
  expect(uploadAllInfo).toMatchObject({ profile: { total: 1 }, hypertension: { total: 0, success: 2 } })
})

it('says that the server had an archive of a resident already', async () => {
  const [known] = await sample.records('archive')
  const { certNumId, residentName } = known!
  const data = JSON.stringify({ certNumId, residentName, phoneNum: '139' })
  await store('profile', String(certNumId), { residentName, data })
  const { search, uploadAll, checkedKindName } = useUploadAll()
  await search()
  const shown: string[] = []
  watch(checkedKindName, (name) => shown.push(name), { flush: 'sync' })
  await uploadAll()
  expect(device.feedback.toasts).toEqual(['1位居民在服务器上已有档案，已与本机的合并'])
  expect(shown).toEqual(['个人档案', ''])
  const questions = device.requests.filter(({ url }) => url.includes('suifang'))
  expect(questions.map(({ timeout }) => timeout)).toEqual([20_000, 20_000])
})

it('ends with a kind that the server does not take, and keeps what was counted before', async () => {
  // Without a `certNumId` the refusal holds for the whole request: the kind gets no results, and
  // `uploadAll` stops there.
  await sample.disturb({ path: 'appUploadHyptensFirsVis', answer: 'refuse', msg: '系统维护中' })
  const { uploadAll, uploadAllInfo, loading } = await open()
  await uploadAll()
  expect(sentPaths()).toEqual(['uploadBaseInfo', 'appUploadHyptensFirsVis'])
  expect(uploadAllInfo).toMatchObject({ profile: { success: 1 }, hypertension: { total: 2, success: 0 } })
  // Stopping early skips the final search and the summary toast, but `finally` still resets
  // `loading`.
  expect([loading.value, device.feedback.toasts]).toEqual([false, ['系统维护中']])

  // A colleague may have corrected on the server what was sent before the interruption.
  await sample.reset()
  // Emptied in place, because `sentPaths` reads this same array.
  device.requests.length = 0
  // No search in between: the lists in memory still hold the special archives, which a new search
  // would drop now that the resident's archive is uploaded.
  await uploadAll()
  expect(sentPaths()).toEqual(['appUploadHyptensFirsVis', 'appUploadHyptensFollowUp', 'appUploadCopdProfile'])
})

it('names who was refused, and why, until the record is corrected', async () => {
  // Refuses only this resident's records; the server still answers, so the run goes on to the end.
  await sample.disturb({
    path: 'appUploadHyptensFollowUp',
    answer: 'refuse',
    certNumId: first,
    msg: '居民已迁出',
  })
  const { uploadAll, uploadAllInfo, waitingElsewhere, search } = await open()
  await uploadAll()
  expect(uploadAllInfo.hypertension).toEqual({ total: 0, success: 0, fail: 2 })
  expect(device.feedback.toasts).toEqual(['有部分上传失败'])
  const refused = { kind: 'hypertension', certNumId: first, reason: '居民已迁出' }
  const failures = await readFailedUploads()
  expect(failures).toMatchObject([refused, refused])
  // A blank reason in the row settles a stored failure that had one, so the next read drops it.
  await editModel('followUp', 'id = ?', { reason: '' }, [failures[0]!.id])
  expect(await readFailedUploads()).toEqual([failures[1]])

  // Once the doctor has read the reasons, the refused visits count as waiting elsewhere.
  const named = () => waitingElsewhere.value.find(({ name }) => name === '高血压随访')?.count
  expect(named()).toBeUndefined()
  deleteFailures(failures)
  await search()
  expect(named()).toBe(2)
})
