/*
 * Runs the toolbar actions against a prepared test database with three check-ups, one for each
 * upload status. The answers to the confirmations are queued on the test platform beforehand, and
 * the tests then look at the remaining rows, the questions and the toasts.
 */
import { beforeEach, expect, it } from 'vitest'
import { formatTime } from '@/common/dates'
import { addModel, findModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { notDeletedCondition } from '@/database/soft-delete'
import { installTestPlatform } from '@/platform/testing'
import { createExaminationActions } from './examination-actions'

const { batchDel, batchReset } = createExaminationActions({
  table: 'pushDatas',
  day: 'examDate',
  old: { days: 2, name: '两' },
})

const DAY_MS = 86_400_000

let testPlatform: ReturnType<typeof installTestPlatform>

const findRemaining = () =>
  findModel<{ id: number; statusName: string }>('pushDatas', `${notDeletedCondition()} ORDER BY id`)

beforeEach(async () => {
  testPlatform = installTestPlatform()
  await prepareDatabase()
  // The index serves as ID and sets the age: ID 0 is from today, 1 from two days ago and 2 from
  // four days ago.
  for (const [id, statusName] of ['未上传', '已上传', '上传失败'].entries()) {
    const time = Date.now() - id * 2 * DAY_MS
    await addModel('pushDatas', { id, statusName, examDate: formatTime(time), examDateTamp: time })
  }
})

it('deletes check-ups from before yesterday after a confirmation', async () => {
  // No answer is queued, so nothing may be deleted.
  await batchDel()
  expect(await findRemaining()).toHaveLength(3)
  // One answer for each of the two calls below.
  testPlatform.feedback.answers.push(true, true)
  await batchDel()
  expect(testPlatform.feedback.questions.at(-1)).toMatchObject({
    content: expect.stringContaining('共 2 条，其中 1 条'),
  })
  expect((await findRemaining()).map(({ id }) => id)).toEqual([0])
  // Nothing old is left, but the action still asks and then reports that it found no records.
  await batchDel()
  expect(testPlatform.feedback.toasts.slice(-2)).toEqual(['删除成功', '记录不存在或已删除'])
})

it('switches selected check-ups between uploaded and not uploaded, but leaves refused ones unchanged', async () => {
  testPlatform.feedback.answers.push(true)
  await batchReset(await findRemaining())
  expect((await findRemaining()).map(({ statusName }) => statusName)).toEqual([
    '已上传',
    '未上传',
    '上传失败',
  ])
})
