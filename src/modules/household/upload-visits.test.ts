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

const [head, member] = ['330106195203080016', '33010619610914003X']

const sample = useSampleServer()
let device: Awaited<ReturnType<typeof installTestDevice>>
/** A part of the address at which the connection breaks. */
let breaksAt: string

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  breaksAt = 'nowhere'
  device = await installTestDevice(sample, async (address, answer) => {
    if (address.includes(breaksAt)) throw new Error('request:fail')
    return answer()
  })
  await addModel('familyFile', {
    headCertNum: head,
    data: JSON.stringify({ familyMemberList: [{ certNumId: member }] }),
  })
  return () => vi.restoreAllMocks()
})

const DAY = Date.UTC(2026, 4, 6)
async function visit(kind: VisitKindName, certNumId: string) {
  const { table, ...more } = recordKinds[kind]
  const form = { certNumId, residentName: '李梅', followupDate: '2026-05-06', compeleteRate: '100' }
  await addModel(table, {
    certNumId,
    residentName: '李梅',
    followupDate: DAY,
    uploadStatus: '未上传',
    data: JSON.stringify(form),
    ...('type' in more && { type: more.type }),
  })
}

async function upload(): Promise<string> {
  const { rows } = await readHouseholds(defaultHouseholdFilters, { number: 1, size: 20 })
  return (await visitsUpload.refusal(rows)) ?? (await visitsUpload.send(rows)).message
}

/** The general visits first, then by disease and resident. */
const statuses = async () => {
  const rows = await sqlModel<{ uploadStatus: string }>(
    `SELECT 0 AS type, certNumId, uploadStatus FROM commonFollowUp
     UNION ALL SELECT type, certNumId, uploadStatus FROM followUp ORDER BY type, certNumId`,
  )
  return rows.map(({ uploadStatus }) => uploadStatus)
}

it('sends what everybody in the household still has, and only once', async () => {
  await visit('hypertension', head)
  await visit('diabetes', member.toLowerCase())
  await visit('copd', member)
  await visit('copdScreening', member)
  await visit('hypertension', '330106197011230031')
  expect(await upload()).toBe('随访上传完成：成功2条，失败0条')
  expect(await statuses()).toEqual(['已上传', '未上传', '已上传', '未上传', '未上传'])
  expect(await upload()).toBe('所选家庭暂无待上传的随访数据（已跳过慢阻肺）')

  // As the server writes it.
  useAppStore().setMenuPermission([{ path: recordKinds.copd.list.slice(1) }])
  expect(await upload()).toBe('随访上传完成：成功2条，失败0条')
  expect(await upload()).toBe('所选家庭暂无待上传的随访数据')
})

it('names who was refused, and why', async () => {
  await visit('hypertension', head)
  await visit('hypertension', member)
  await sample.disturb({
    path: 'appUploadHyptensFollowUp',
    answer: 'refuse',
    certNumId: member,
    msg: '居民已迁出',
  })
  expect(await upload()).toBe('')
  expect(device.feedback.questions.at(-1)).toMatchObject({
    title: '随访上传：成功1条，失败1条',
    content: '李梅（高血压随访）：居民已迁出',
  })
})

it('names whose visits got an answer that nobody understands, and goes on', async () => {
  await visit('hypertension', head)
  await visit('diabetes', head)
  await sample.disturb({ path: 'appUploadHyptensFollowUp', answer: 'rubbish' })
  expect(await upload()).toBe('')
  expect(device.feedback.questions.at(-1)).toMatchObject({
    title: '随访上传：成功1条，失败1条',
    content: '李梅（高血压随访）：请求失败',
  })
})

it('leaves the later kinds alone when the connection breaks', async () => {
  await visit('hypertension', head)
  await visit('diabetes', head)
  await visit('general', head)
  await visit('general', member)
  breaksAt = 'appUploadDiabatesFollowUp'
  expect(await upload()).toBe('')
  expect(device.feedback.questions.at(-1)?.content).toContain('已上传1条，3条未上传。')
  expect(await statuses()).toEqual(['未上传', '未上传', '已上传', '未上传'])
})

it('sends nothing without a network', async () => {
  await visit('hypertension', head)
  platform.runtime.networkType = () => 'none'
  expect(await upload()).toBe('')
  expect(device.feedback.questions.at(-1)?.content).toContain('当前网络不可用，1条随访未上传。')
})
