import { beforeEach, expect, it, vi } from 'vitest'
import { businessTables } from '@/database/business-tables'
import { addModel, editModel, findModel } from '@/database/connection'
import { journal } from '@/database/journal'
import { prepareDatabase } from '@/database/ready'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { toFamilyFile } from '../download/to-rows'
import { prepareSyncDedupe } from '../merge/duplicates'
import { mergeSyncRows } from '../merge/merge-rows'
import { resolveFamilyFileMemberShrinkConflicts } from './resolve'
import type { ConflictDecisions, SyncConflict } from './types'

const { familyFile } = businessTables

const household = (id: string, head: string, names: string[]) => ({
  id,
  headCertNum: head,
  headResidentName: names[0],
  updateTime: '2026-05-01 08:00:00',
  familyMemberList: names.map((residentName) => ({ residentName, relationship: '02' })),
})
const wang = household('1734567890123456789', 'w', ['王芳', '李强', '李小明', '李小红'])
const zhang = household('1734567890123456790', 'z', ['张伟', '陈静'])

const fromServer = (...households: object[]) =>
  mergeSyncRows(
    familyFile,
    households.map((record) => toFamilyFile({ ...record })),
  )
const shrinkTo = async (...households: object[]) => ({
  shrunk: (await fromServer(...households)).memberShrinkConflicts,
  duplicate: [],
})
const without = (count: number, { familyMemberList, ...rest }: typeof wang) => ({
  ...rest,
  familyMemberList: familyMemberList.slice(0, -count),
})
const stored = async () =>
  (await findModel('familyFile', 'true ORDER BY headCertNum DESC, id')).map((row) => ({
    ...row,
    form: JSON.parse(String(row.data)),
  }))

let feedback: TestFeedback
let asked: SyncConflict[]

/** Picks the choice at this position wherever there is one. */
const choose = (position: number) => async (conflicts: SyncConflict[]) => {
  asked = conflicts
  return Object.fromEntries(
    conflicts.map(({ conflictId, choices }) => [conflictId, choices[position]?.key ?? '']),
  ) satisfies ConflictDecisions
}

beforeEach(async () => {
  feedback = installTestPlatform().feedback
  asked = []
  await prepareDatabase()
  feedback.toasts.length = 0
})

it('keeps the people of the device for the next upload, and asks no second time', async () => {
  await fromServer(wang, zhang)
  await resolveFamilyFileMemberShrinkConflicts(await shrinkTo(without(2, wang), zhang), choose(0))
  expect(asked).toHaveLength(1)
  expect(asked[0]?.conflictDetailText).toContain('服务器缺少：李小明、李小红。')
  expect(await stored()).toMatchObject([
    { uploadStatus: '已上传' },
    { uploadStatus: '未上传', form: { familyMemberList: { length: 4 } } },
  ])
  expect(feedback.toasts).toEqual(['已按您的选择处理：1条保留本机待重新上传'])
  expect(await shrinkTo(without(2, wang), zhang)).toEqual({ shrunk: [], duplicate: [] })
})

it('keeps nobody as a second head who was replaced on another device', async () => {
  const [li, wife] = ['李强', '王芳'].map((residentName) => ({ residentName, certNumId: residentName }))
  const of = (headCertNum: string, ...familyMemberList: object[]) => ({
    ...wang,
    headCertNum,
    familyMemberList,
  })
  const before = [
    { ...li, relationship: '02' },
    { ...wife, relationship: '10' },
  ]
  await fromServer(of('李强', ...before))
  const widow = { ...wife, relationship: '02' }
  await resolveFamilyFileMemberShrinkConflicts(await shrinkTo(of('王芳', widow)), choose(0))
  expect(await stored()).toMatchObject([
    { headCertNum: '王芳', familyMembers: '李强@，王芳@02', form: { familyMemberList: [li, widow] } },
  ])
})

it("takes the server's people, and keeps those whom it removes in the journal", async () => {
  await fromServer(wang)
  // An earlier synchronisation has missed the household.
  await editModel('familyFile', { uploadStatus: '未上传', syncOrphanRevertedToNotUploadedAt: 1 })
  await resolveFamilyFileMemberShrinkConflicts(await shrinkTo(without(1, wang)), choose(1))
  expect(await stored()).toMatchObject([
    {
      uploadStatus: '已上传',
      familyMembers: '王芳@02，李强@02，李小明@02',
      form: { id: wang.id, familyMemberList: { length: 3 } },
    },
  ])
  const journaled = (await journal.readOps()).map(({ snapshotObj }) => JSON.stringify(snapshotObj))
  expect(journaled.filter((text) => text.includes('overwritten'))).toEqual([
    expect.stringContaining('李小红'),
  ])
})

it('keeps the chosen household of a head, and marks the others as deleted', async () => {
  const rows = [wang, without(2, wang)].map((record) => toFamilyFile({ ...record }))
  await addModel('familyFile', rows)
  const conflicts = { shrunk: [], duplicate: await prepareSyncDedupe(familyFile) }
  await resolveFamilyFileMemberShrinkConflicts(conflicts, async () => undefined)
  expect(await stored()).toMatchObject([{ is_deleted: null }, { is_deleted: null }])

  await resolveFamilyFileMemberShrinkConflicts(conflicts, choose(1))
  expect(asked[0]?.choices).toMatchObject([
    { label: '保留该档案（2人·已上传）', tip: '移除：李小明、李小红' },
    { label: '保留该档案（4人·已上传）', tip: '' },
  ])
  expect(await stored()).toMatchObject([
    { uploadStatus: '未上传', is_deleted: null, form: { familyMemberList: { length: 4 } } },
    { is_deleted: 1 },
  ])
  expect(feedback.toasts).toEqual(['已按您的选择处理：1组重复档案已按您的选择处理'])
})

it('counts only what the device has kept, and goes on after a failure', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  await fromServer(wang, zhang)
  const conflicts = await shrinkTo(without(1, wang), without(1, zhang))
  vi.spyOn(platform.sqlite, 'run').mockRejectedValueOnce(new Error('disk is full'))
  await resolveFamilyFileMemberShrinkConflicts(conflicts, choose(1))
  expect(feedback.toasts).toEqual([
    '已按您的选择处理：1条采用服务器数据。1条没有保存成功，下次同步时会再次询问',
  ])
  expect((await stored()).map(({ form }) => form.familyMemberList.length)).toEqual([1, 4])
  expect(await shrinkTo(without(1, wang), without(1, zhang))).toMatchObject({ shrunk: { length: 1 } })
})

it('keeps what the device has when there is nobody to ask', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  await fromServer(wang)
  await resolveFamilyFileMemberShrinkConflicts(await shrinkTo(without(1, wang)), () => undefined)
  expect(await stored()).toMatchObject([
    { uploadStatus: '未上传', form: { familyMemberList: { length: 4 } } },
  ])
  expect(feedback.toasts).toEqual([])
})
