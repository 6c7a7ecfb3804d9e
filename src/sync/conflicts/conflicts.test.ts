/*
 * Runs household conflicts from detection to the stored result. A first download fills the
 * database, a second one with fewer members yields shrink conflicts, and a chooser function stands
 * in for the doctor when they are resolved. The tests then read the rows, toasts and journal.
 * Duplicates take another way: they are inserted directly and found by `prepareSyncDedupe`.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { businessTables } from '@/database/business-tables'
import { addModel, editModel, findModel } from '@/database/connection'
import { journal } from '@/database/journal'
import { prepareDatabase } from '@/database/ready'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { toFamilyFileRow } from '../download/to-rows'
import { prepareSyncDedupe } from '../merge/duplicates'
import { mergeSyncRows } from '../merge/merge-rows'
import { resolveFamilyFileMemberShrinkConflicts } from './resolve'
import type { ConflictDecisions, SyncConflict } from './types'

const { familyFile } = businessTables

/**
 * The first name becomes the head's. The members have no ID numbers here, so the test about a
 * changed head builds its own.
 */
const createHousehold = (id: string, head: string, names: string[]) => ({
  id,
  headCertNum: head,
  headResidentName: names[0],
  updateTime: '2026-05-01 08:00:00',
  familyMemberList: names.map((residentName) => ({ residentName, relationship: '02' })),
})
const wangHousehold = createHousehold('1734567890123456789', 'w', ['王芳', '李强', '李小明', '李小红'])
const zhangHousehold = createHousehold('1734567890123456790', 'z', ['张伟', '陈静'])

const download = (...households: object[]) =>
  mergeSyncRows(
    familyFile,
    households.map((record) => toFamilyFileRow({ ...record })),
  )
const downloadConflicts = async (...households: object[]) => ({
  shrunk: (await download(...households)).memberShrinkConflicts,
  duplicate: [],
})
/**
 * The count has to be at least 1, because `slice(0, -0)` would return an empty list. With 2, the
 * four members of `wangHousehold` become the first two.
 */
const omitLastMembers = (count: number, { familyMemberList, ...rest }: typeof wangHousehold) => ({
  ...rest,
  familyMemberList: familyMemberList.slice(0, -count),
})
/**
 * Sorts by head in descending order, so `zhangHousehold` (z) comes before `wangHousehold` (w) in
 * the expected lists, although it is downloaded second.
 */
const readHouseholds = async () =>
  (await findModel('familyFile', 'true ORDER BY headCertNum DESC, id')).map((row) => ({
    ...row,
    form: JSON.parse(String(row.data)),
  }))

let feedback: TestFeedback
let askedConflicts: SyncConflict[]

/** Selects the choice at this position in each conflict that has one, as the doctor would. */
const createChooser = (position: number) => async (conflicts: SyncConflict[]) => {
  askedConflicts = conflicts
  return Object.fromEntries(
    conflicts.map(({ conflictId, choices }) => [conflictId, choices[position]?.key ?? '']),
  ) satisfies ConflictDecisions
}

beforeEach(async () => {
  feedback = installTestPlatform().feedback
  askedConflicts = []
  await prepareDatabase()
  // Drops toasts from the preparation, so that the tests can compare the whole list.
  feedback.toasts.length = 0
})

it('keeps the local members if the doctor prefers them to the server’s shorter list, and doesn’t ask again', async () => {
  await download(wangHousehold, zhangHousehold)
  await resolveFamilyFileMemberShrinkConflicts(
    await downloadConflicts(omitLastMembers(2, wangHousehold), zhangHousehold),
    createChooser(0),
  )
  // Both households were downloaded again, but the unchanged one raises no conflict.
  expect(askedConflicts).toHaveLength(1)
  expect(askedConflicts[0]?.conflictDetailText).toContain('服务器缺少：李小明、李小红。')
  expect(await readHouseholds()).toMatchObject([
    { uploadStatus: '已上传' },
    { uploadStatus: '未上传', form: { familyMemberList: { length: 4 } } },
  ])
  expect(feedback.toasts).toEqual(['已按您的选择处理：1条保留本机待重新上传'])
  // The same short list arrives once more. The kept household has four members and isn't uploaded
  // yet, but that difference has already been decided.
  expect(await downloadConflicts(omitLastMembers(2, wangHousehold), zhangHousehold)).toEqual({
    shrunk: [],
    duplicate: [],
  })
})

// The head passes from the husband to the wife, and the server's list no longer contains him.
// Keeping the local members brings him back, but without his relationship, since '02' now belongs
// to her. The text in `familyMembers` proves this: `toMatchObject` would overlook a leftover
// relationship in the form.
it('leaves a household with only one head after another device has changed the head', async () => {
  const [husband, wife] = ['李强', '王芳'].map((residentName) => ({ residentName, certNumId: residentName }))
  const createVersion = (headCertNum: string, ...familyMemberList: object[]) => ({
    ...wangHousehold,
    headCertNum,
    familyMemberList,
  })
  const membersBefore = [
    { ...husband, relationship: '02' },
    { ...wife, relationship: '10' },
  ]
  await download(createVersion('李强', ...membersBefore))
  const widow = { ...wife, relationship: '02' }
  await resolveFamilyFileMemberShrinkConflicts(
    await downloadConflicts(createVersion('王芳', widow)),
    createChooser(0),
  )
  expect(await readHouseholds()).toMatchObject([
    { headCertNum: '王芳', familyMembers: '李强@，王芳@02', form: { familyMemberList: [husband, widow] } },
  ])
})

it('takes over the server’s household if the doctor selects it, and journals the removed members', async () => {
  await download(wangHousehold)
  // An earlier synchronisation has reverted the household.
  await editModel('familyFile', { uploadStatus: '未上传', syncOrphanRevertedToNotUploadedAt: 1 })
  await resolveFamilyFileMemberShrinkConflicts(
    await downloadConflicts(omitLastMembers(1, wangHousehold)),
    createChooser(1),
  )
  expect(await readHouseholds()).toMatchObject([
    {
      uploadStatus: '已上传',
      familyMembers: '王芳@02，李强@02，李小明@02',
      form: { id: wangHousehold.id, familyMemberList: { length: 3 } },
    },
  ])
  // Exactly one snapshot may mention the overwriting, and it has to contain the fourth member,
  // whom the server's list of three lacks.
  const journaledSnapshots = (await journal.readOps()).map(({ snapshotObj }) => JSON.stringify(snapshotObj))
  expect(journaledSnapshots.filter((text) => text.includes('overwritten'))).toEqual([
    expect.stringContaining('李小红'),
  ])
})

it('keeps the selected household of a head, and soft-deletes the others', async () => {
  const rows = [wangHousehold, omitLastMembers(2, wangHousehold)].map((record) =>
    toFamilyFileRow({ ...record }),
  )
  // Inserted without merging, so that two rows with the same head exist side by side.
  await addModel('familyFile', rows)
  const conflicts = { shrunk: [], duplicate: await prepareSyncDedupe(familyFile) }
  // Without a decision both rows stay, so the same conflicts can be resolved again below.
  await resolveFamilyFileMemberShrinkConflicts(conflicts, async () => undefined)
  expect(await readHouseholds()).toMatchObject([{ is_deleted: null }, { is_deleted: null }])

  await resolveFamilyFileMemberShrinkConflicts(conflicts, createChooser(1))
  // The smaller household is offered first, and its tip names the two members who would be lost.
  // Position 1 therefore keeps the one with four members, which then has to be uploaded again
  // although it counted as uploaded.
  expect(askedConflicts[0]?.choices).toMatchObject([
    { label: '保留该档案（2人·已上传）', tip: '移除：李小明、李小红' },
    { label: '保留该档案（4人·已上传）', tip: '' },
  ])
  expect(await readHouseholds()).toMatchObject([
    { uploadStatus: '未上传', is_deleted: null, form: { familyMemberList: { length: 4 } } },
    { is_deleted: 1 },
  ])
  expect(feedback.toasts).toEqual(['已按您的选择处理：1组重复档案已按您的选择处理'])
})

it('continues after a failure, and counts only saved decisions', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  await download(wangHousehold, zhangHousehold)
  const conflicts = await downloadConflicts(
    omitLastMembers(1, wangHousehold),
    omitLastMembers(1, zhangHousehold),
  )
  // Set up after the downloads, so that the single failure hits the first write of the resolution
  // and not the preparation.
  vi.spyOn(platform.sqlite, 'run').mockRejectedValueOnce(new Error('disk is full'))
  await resolveFamilyFileMemberShrinkConflicts(conflicts, createChooser(1))
  expect(feedback.toasts).toEqual([
    '已按您的选择处理：1条采用服务器数据。1条没有保存成功，下次同步时会再次询问',
  ])
  // The second household was saved with the server's one member, while the first kept its four
  // because its write failed. The next download therefore reports one conflict instead of two.
  expect((await readHouseholds()).map(({ form }) => form.familyMemberList.length)).toEqual([1, 4])
  expect(
    await downloadConflicts(omitLastMembers(1, wangHousehold), omitLastMembers(1, zhangHousehold)),
  ).toMatchObject({
    shrunk: { length: 1 },
  })
})

// The chooser returns undefined directly instead of a promise. The longer local list wins and is
// marked for upload, but no toast claims that the doctor has decided.
it('keeps the local members if the doctor can’t be asked', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  await download(wangHousehold)
  await resolveFamilyFileMemberShrinkConflicts(
    await downloadConflicts(omitLastMembers(1, wangHousehold)),
    () => undefined,
  )
  expect(await readHouseholds()).toMatchObject([
    { uploadStatus: '未上传', form: { familyMemberList: { length: 4 } } },
  ])
  expect(feedback.toasts).toEqual([])
})
