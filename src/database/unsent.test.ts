/*
 * Edits three households that differ in upload status, then checks which ones the unsent condition
 * finds and what `serverData` holds.
 */
import { expect, it } from 'vitest'
import { installTestPlatform } from '@/platform/testing'
import { businessTables } from './business-tables'
import { addModel, editRow, findModel, initTable, openDatabase } from './connection'
import { buildUnsentCondition } from './unsent'

it('finds edited rows even if their status is "已上传", and keeps the server’s version beside the edit', async () => {
  installTestPlatform()
  await openDatabase()
  await initTable('familyFile')
  await addModel('familyFile', [
    { id: 1, uploadStatus: '已上传', data: 'as received' },
    { id: 2, uploadStatus: '未上传', data: 'never sent' },
    { id: 3, uploadStatus: '已上传', data: 'untouched' },
  ])
  // Leaves `data` alone, so `serverData` stays null and row 3 isn't found.
  await editRow('familyFile', 3, { reason: '' })
  // The second round must not replace `serverData`: row 1 keeps "as received", not "edited". Row 2
  // was never uploaded, so its `serverData` stays null.
  for (const data of ['edited', 'edited again']) {
    for (const id of [1, 2]) await editRow('familyFile', id, { data })
  }
  expect(
    await findModel('familyFile', `${buildUnsentCondition(businessTables.familyFile)} ORDER BY id`),
  ).toMatchObject([
    { id: 1, uploadStatus: '已上传', data: 'edited again', serverData: 'as received' },
    { id: 2, data: 'edited again', serverData: null },
  ])
})
