/*
 * Checks which reverted rows go back to "已上传" and what happens to their mark and reason. Each test
 * starts from `revertedRow`, which qualifies as it stands, and changes at most what it is about.
 */
import { beforeEach, expect, it } from 'vitest'
import { installTestPlatform } from '@/platform/testing'
import { addModel, findModel, initTable, openDatabase } from '../connection'
import { FORM_LOST_REASON } from '../recovery'
import { restoreWronglyRevertedRowsToUploaded } from './reverted-rows'

const revertedAt = 1_700_000_000_000
const revertedRow = {
  uploadStatus: '未上传',
  reason: '请核对后再上传',
  syncOrphanRevertedToNotUploadedAt: revertedAt,
}

beforeEach(async () => {
  installTestPlatform()
  await openDatabase()
  for (const table of ['profile', 'familyFile', 'followUp', 'commonFollowUp']) await initTable(table)
})

// A `lastTime` equal to the mark still counts as unedited, and one millisecond more counts as an
// edit. An empty `lastTime` or mark is cast to 0: the first is before any revert, the second means
// that there was none.
it.each([
  ['a row saved before its revert', { lastTime: revertedAt }, true],
  ['a row saved after its revert', { lastTime: revertedAt + 1 }, false],
  ['a row without `lastTime`', { lastTime: '' }, true],
  ['a row whose upload failed', { uploadStatus: '上传失败' }, false],
  ['a deleted row', { is_deleted: 1 }, false],
  ['a row that was never reverted', { syncOrphanRevertedToNotUploadedAt: '' }, false],
])('sets only unedited reverted rows back to uploaded: %s', async (_what, fields, isRestored) => {
  await addModel('profile', { id: 1, ...revertedRow, ...fields })
  expect(await restoreWronglyRevertedRowsToUploaded()).toEqual(isRestored ? { profile: 1 } : {})
  // The mark becomes negative instead of empty, so the row is still known as one that the server
  // didn't return.
  const restoredRows = await findModel(
    'profile',
    "uploadStatus = '已上传' AND syncOrphanRevertedToNotUploadedAt < 0 AND reason = ''",
  )
  expect(restoredRows).toHaveLength(isRestored ? 1 : 0)
})

// Their `serverData` is null, which shows that they are unedited. The 900 rows need three batches:
// 400, 400 and 100.
it('sets all reverted households back to uploaded, although they have no `lastTime`', async () => {
  await addModel(
    'familyFile',
    Array.from({ length: 900 }, () => revertedRow),
  )
  expect(await restoreWronglyRevertedRowsToUploaded()).toEqual({ familyFile: 900 })
})

// Only the status and the mark change here. Other reasons are emptied.
it('keeps the reason of a reverted row that must not be uploaded', async () => {
  await addModel('profile', { ...revertedRow, reason: FORM_LOST_REASON })
  await restoreWronglyRevertedRowsToUploaded()
  expect(await findModel('profile', 'reason = ?', [FORM_LOST_REASON])).toHaveLength(1)
})
