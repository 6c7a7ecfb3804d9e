/*
 * Tests the visit upload of a household from the list row to the message, against a sample server
 * and a test database. Each test starts with one household of two people, adds unsent visits, and
 * then checks the returned text, the dialog or the stored statuses. Requests can be made to fail
 * by address, or the sample server can be told to refuse or garble a reply.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { addModel, sqlModel } from '@/database/connection'
import { platform } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { useAppStore } from '@/store/app'
import { installTestDevice } from '@/upload/testing'
import type { VisitKindName } from '@/visits/kind'
import { useSampleServer } from '../../../sample/testing'
import { defaultHouseholdFilters, readHouseholds } from './list-rows'
import { visitsUpload } from './upload-visits'

/**
 * The second number ends in X, so that a test can store it in lower case and check that it still
 * matches.
 */
const [headNumber, memberNumber] = ['330106195203080016', '33010619610914003X']

const sample = useSampleServer()
let testPlatform: Awaited<ReturnType<typeof installTestDevice>>
/** Requests fail if their address contains this text. */
let failingAddress: string

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  failingAddress = 'nowhere'
  testPlatform = await installTestDevice(sample, async (address, getReplyText) => {
    if (address.includes(failingAddress)) throw new Error('request:fail')
    return getReplyText()
  })
  // The head is given in a column and the other member only inside `data`, so the upload has to
  // gather ID numbers from both.
  await addModel('familyFile', {
    headCertNum: headNumber,
    data: JSON.stringify({ familyMemberList: [{ certNumId: memberNumber }] }),
  })
  // Vitest runs a function returned from `beforeEach` after the test, which brings the console
  // back.
  return () => vi.restoreAllMocks()
})

/**
 * Months count from 0 here, so 4 is May, the same day as `followupDate` in the form.
 */
const VISIT_TIME = Date.UTC(2026, 4, 6)
async function addVisit(kind: VisitKindName, certNumId: string) {
  const { table, ...otherProperties } = recordKinds[kind]
  const form = { certNumId, residentName: '李梅', followupDate: '2026-05-06', compeleteRate: '100' }
  // The column `type` is set only for kinds that have one, because the table of general visits
  // lacks it.
  await addModel(table, {
    certNumId,
    residentName: '李梅',
    followupDate: VISIT_TIME,
    uploadStatus: '未上传',
    data: JSON.stringify(form),
    ...('type' in otherProperties && { type: otherProperties.type }),
  })
}

/**
 * Asks for a refusal first and sends only if there is none, so the result is either the refusal or
 * the message of the upload.
 */
async function upload(): Promise<string> {
  const { rows } = await readHouseholds(defaultHouseholdFilters, { number: 1, size: 20 })
  return (await visitsUpload.refusal(rows)) ?? (await visitsUpload.send(rows)).message
}

/** Returns the upload statuses of the general visits first, then those of the others by type and ID number. */
const readStatuses = async () => {
  const rows = await sqlModel<{ uploadStatus: string }>(
    `SELECT 0 AS type, certNumId, uploadStatus FROM commonFollowUp
     UNION ALL SELECT type, certNumId, uploadStatus FROM followUp ORDER BY type, certNumId`,
  )
  return rows.map(({ uploadStatus }) => uploadStatus)
}

// Of five visits, two go out at first: the head's hypertension visit and the member's diabetes
// visit. The two COPD kinds wait for the permission, and the last visit belongs to nobody in the
// household, so it stays unsent throughout.
it('uploads the unsent visits of all household members, and only once', async () => {
  await addVisit('hypertension', headNumber)
  await addVisit('diabetes', memberNumber.toLowerCase())
  await addVisit('copd', memberNumber)
  await addVisit('copdScreening', memberNumber)
  await addVisit('hypertension', '330106197011230031')
  expect(await upload()).toBe('随访上传完成：成功2条，失败0条')
  expect(await readStatuses()).toEqual(['已上传', '未上传', '已上传', '未上传', '未上传'])
  // Only COPD visits are left, so the refusal mentions that they were skipped. Once the permission
  // is set, the same text comes without that note.
  expect(await upload()).toBe('所选家庭暂无待上传的随访数据（已跳过慢阻肺）')

  // The server sends the paths of menus without the leading slash.
  useAppStore().setMenuPermission([{ path: recordKinds.copd.list.slice(1) }])
  expect(await upload()).toBe('随访上传完成：成功2条，失败0条')
  expect(await upload()).toBe('所选家庭暂无待上传的随访数据')
})

it('shows which visits were refused, and why', async () => {
  await addVisit('hypertension', headNumber)
  await addVisit('hypertension', memberNumber)
  await sample.disturb({
    path: 'appUploadHyptensFollowUp',
    answer: 'refuse',
    certNumId: memberNumber,
    msg: '居民已迁出',
  })
  // Empty because the failure is shown in a dialog instead of a toast.
  expect(await upload()).toBe('')
  expect(testPlatform.feedback.questions.at(-1)).toMatchObject({
    title: '随访上传：成功1条，失败1条',
    content: '李梅（高血压随访）：居民已迁出',
  })
})

// Unlike a broken connection, a garbled reply fails only its own kind, so the diabetes visit still
// goes out.
it('reports visits with an unreadable reply, and uploads the others', async () => {
  await addVisit('hypertension', headNumber)
  await addVisit('diabetes', headNumber)
  await sample.disturb({ path: 'appUploadHyptensFollowUp', answer: 'rubbish' })
  expect(await upload()).toBe('')
  expect(testPlatform.feedback.questions.at(-1)).toMatchObject({
    title: '随访上传：成功1条，失败1条',
    content: '李梅（高血压随访）：请求失败',
  })
})

it('skips the remaining kinds of visits if the connection breaks', async () => {
  await addVisit('hypertension', headNumber)
  await addVisit('diabetes', headNumber)
  await addVisit('general', headNumber)
  await addVisit('general', memberNumber)
  failingAddress = 'appUploadDiabatesFollowUp'
  expect(await upload()).toBe('')
  // The hypertension visit succeeds, the diabetes visit fails, and the two general visits are
  // skipped: 1 sent, 1 + 2 = 3 not sent.
  expect(testPlatform.feedback.questions.at(-1)?.content).toContain('已上传1条，3条未上传。')
  expect(await readStatuses()).toEqual(['未上传', '未上传', '已上传', '未上传'])
})

it('uploads nothing without a network', async () => {
  await addVisit('hypertension', headNumber)
  platform.runtime.networkType = () => 'none'
  expect(await upload()).toBe('')
  expect(testPlatform.feedback.questions.at(-1)?.content).toContain('当前网络不可用，1条随访未上传。')
})
