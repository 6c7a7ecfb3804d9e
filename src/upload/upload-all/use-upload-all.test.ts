/*
 * Runs "一键上传" from start to end against the sample server and a test device. Before each test, the
 * device gets a fixed mix of unsent, uploaded and refused records. `prepareUploadAll` loads them
 * and checks the initial counts. The tests then upload, and compare the requests in
 * `device.requests` with the counts, toasts and failures that result. The rows must be loaded
 * before `uploadAll`, because it sends what the last load found.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { watch } from 'vue'
import { addModel, editModel } from '@/database/connection'
import { platform } from '@/platform'
import { useSampleServer } from '../../../sample/testing'
import { deleteFailures, readFailedUploads } from '../failures'
import { installTestDevice } from '../testing'
import { useUploadAll } from './use-upload-all'

const [firstIdNumber, secondIdNumber] = ['330106195203080016', '33010619610914003X']

const sample = useSampleServer()
let device: Awaited<ReturnType<typeof installTestDevice>>

/**
 * Isn't reset between tests, so each call of `saveRecord` gets a new ID.
 */
let nextId = 1
const saveRecord = (
  table: string,
  certNumId: string | undefined,
  columns: object = {},
  followupDate = '',
) => {
  const data = { certNumId, residentName: '王秀英', followupDate }
  // `columns` comes last, so a caller can replace any of the defaults, even the whole `data`.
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
  // Two unsent archives of one resident count as one, so the expected total of this kind is 1, not
  // 2.
  await saveRecord('profile', firstIdNumber, { lastTime: 1 })
  await saveRecord('profile', firstIdNumber, { lastTime: 2 })
  await saveRecord('profile', secondIdNumber, { uploadStatus: '已上传' })
  // Both residents have special archives, but only the first one's basic archive is unsent. So
  // each of the two lists offers one entry, and its other entry counts as waiting elsewhere: 2 - 1
  // = 1.
  const archives = [{ certNumId: firstIdNumber }, { certNumId: secondIdNumber }]
  platform.storage.set('gxyMindList', JSON.stringify(archives))
  platform.storage.set('copdMindList', JSON.stringify(archives))
  for (const day of ['2026-02-06', '2026-05-06']) {
    await saveRecord('followUp', firstIdNumber, { type: 1, followupDate: Date.parse(day), lastTime: 1 }, day)
  }
  await saveRecord('commonFollowUp', firstIdNumber)
  // A contract was signed. It is unsent, although the row's status doesn't show it.
  await addModel('familyFile', { id: 1, uploadStatus: '已上传', serverData: '{}' })
  await addModel('pushDatas', { id: 1, certNumId: firstIdNumber, statusName: '未上传' })
  // Two visits were refused. A later synchronisation didn't return one of them, so it isn't counted.
  for (const syncOrphanRevertedToNotUploadedAt of [null, -1]) {
    const refusedColumns = { uploadStatus: '上传失败', syncOrphanRevertedToNotUploadedAt }
    await saveRecord('followUp', secondIdNumber, { type: 2, followupDate: 1, lastTime: 1, ...refusedColumns })
  }
  return () => vi.restoreAllMocks()
})

/**
 * Takes the last part of each upload address. Other requests give an empty list, which `flatMap`
 * drops.
 */
const getUploadPaths = () => device.requests.flatMap(({ url }) => /upload\/\w+\/(\w+)/.exec(url)?.[1] ?? [])

async function prepareUploadAll() {
  const uploads = useUploadAll()
  await uploads.loadWaitingRows()
  const getTotal = ({ total }: { total: number }) => total
  expect(Object.values(uploads.uploadAllInfo).map(getTotal)).toEqual([1, 2, 0, 0, 1, 0, 1])
  expect(uploads.waitingElsewhere.value).toEqual([
    { name: '糖尿病随访', count: 1 },
    { name: '一般人群随访', count: 1 },
    { name: '高血压专档', count: 1 },
    { name: '慢阻肺专档', count: 1 },
    { name: '家庭档案', count: 1 },
    { name: '个人体检', count: 1 },
  ])
  // Only the kinds 1 to 3 are selected by default. The others would stay unsent.
  uploads.uploadAllType.value = [1, 2, 3, 4, 5, 6, 7]
  return uploads
}

it('uploads one archive per resident and all waiting visits, and updates the counts', async () => {
  const { uploadAll, uploadAllInfo, current, isNoData } = await prepareUploadAll()
  await uploadAll({ inputter: '周明慧', inputterId: 'D2' })
  // Both visits travel in one request, so their path appears once.
  expect(getUploadPaths()).toEqual([
    'uploadBaseInfo',
    'appUploadHyptensFirsVis',
    'appUploadHyptensFollowUp',
    'appUploadCopdProfile',
  ])
  expect(device.requests.every(({ body }) => !body || !('deviceId' in (body as object)))).toBe(true)
  expect(uploadAllInfo).toMatchObject({
    profile: { success: 1, fail: 0 },
    hypertensionArchive: { total: 0, success: 1 },
    hypertension: { total: 0, success: 2 },
  })
  expect([current.value, isNoData.value]).toEqual([100, true])
})

it('uploads only the selected kinds', async () => {
  const { uploadAll, uploadAllType, uploadAllInfo } = await prepareUploadAll()
  uploadAllType.value = [2]
  await uploadAll()
  expect(getUploadPaths()).toEqual(['appUploadHyptensFollowUp'])
  // The archive's total is still 1, because the reload after the upload finds the unselected kinds
  // again.
  expect(uploadAllInfo).toMatchObject({ profile: { total: 1 }, hypertension: { total: 0, success: 2 } })
})

it('reports that a new archive was merged with the one on the server', async () => {
  // The device's new archive has the ID number of one that is already on the server, but no server
  // identifier.
  const [serverArchive] = await sample.records('archive')
  const { certNumId, residentName } = serverArchive!
  const data = JSON.stringify({ certNumId, residentName, phoneNum: '139' })
  await saveRecord('profile', String(certNumId), { residentName, data })
  const { loadWaitingRows, uploadAll, checkedKindName } = useUploadAll()
  await loadWaitingRows()
  const checkedNames: string[] = []
  // The watcher must run at each change. With the default timing, Vue could merge two quick
  // changes into one call.
  watch(checkedKindName, (name) => checkedNames.push(name), { flush: 'sync' })
  await uploadAll()
  expect(device.feedback.toasts).toEqual(['1位居民在服务器上已有档案，已与本机的合并'])
  expect(checkedNames).toEqual(['个人档案', ''])
  const checkRequests = device.requests.filter(({ url }) => url.includes('suifang'))
  expect(checkRequests.map(({ timeout }) => timeout)).toEqual([20_000, 20_000])
})

it('stops at a kind that the server refuses, and continues there at the next attempt', async () => {
  // Without `certNumId`, the rule refuses the whole request, so there are no results for single
  // records.
  await sample.disturb({ path: 'appUploadHyptensFirsVis', answer: 'refuse', msg: '系统维护中' })
  const { uploadAll, uploadAllInfo, loading } = await prepareUploadAll()
  await uploadAll()
  expect(getUploadPaths()).toEqual(['uploadBaseInfo', 'appUploadHyptensFirsVis'])
  // The archive was finished before the refusal and keeps its success. The visits come after the
  // refused kind, so they are untouched and still counted.
  expect(uploadAllInfo).toMatchObject({ profile: { success: 1 }, hypertension: { total: 2, success: 0 } })
  expect([loading.value, device.feedback.toasts]).toEqual([false, ['系统维护中']])

  // The archive isn't sent again, because a colleague may have corrected it on the server meanwhile.
  await sample.reset()
  // Forgets the first attempt, so that the paths below are those of the second one alone.
  device.requests.length = 0
  await uploadAll()
  expect(getUploadPaths()).toEqual([
    'appUploadHyptensFirsVis',
    'appUploadHyptensFollowUp',
    'appUploadCopdProfile',
  ])
})

it('lists refused records with the reason until they are corrected', async () => {
  // Here only one resident's records are refused. The request itself is answered, so the upload
  // goes on and counts both visits as failed.
  await sample.disturb({
    path: 'appUploadHyptensFollowUp',
    answer: 'refuse',
    certNumId: firstIdNumber,
    msg: '居民已迁出',
  })
  const { uploadAll, uploadAllInfo, waitingElsewhere, loadWaitingRows } = await prepareUploadAll()
  await uploadAll()
  expect(uploadAllInfo.hypertension).toEqual({ total: 0, success: 0, fail: 2 })
  expect(device.feedback.toasts).toEqual(['有部分上传失败'])
  const expectedFailure = { kind: 'hypertension', certNumId: firstIdNumber, reason: '居民已迁出' }
  const failures = await readFailedUploads()
  expect(failures).toMatchObject([expectedFailure, expectedFailure])
  // Changing the stored reason is enough to drop the visit from the list, although its status
  // still says that it was refused.
  await editModel('followUp', 'id = ?', { reason: '' }, [failures[0]!.id])
  expect(await readFailedUploads()).toEqual([failures[1]])

  // Once the doctor has read the reasons, the refused visits count as waiting elsewhere.
  const countRefusedVisits = () => waitingElsewhere.value.find(({ name }) => name === '高血压随访')?.count
  expect(countRefusedVisits()).toBeUndefined()
  deleteFailures(failures)
  // The counts are only renewed by loading. Both visits are included, even the one whose reason
  // was emptied, because their status is unchanged.
  await loadWaitingRows()
  expect(countRefusedVisits()).toBe(2)
})
