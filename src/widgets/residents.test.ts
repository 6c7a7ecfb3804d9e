/*
 * Checks resident search and identification through real queries on a `profile` table that is
 * seeded before each test. The seeded rows cover duplicates, a deleted archive, unreadable data
 * and names with stray punctuation, and both case tables rely on them. Answers for the doctor are
 * queued in `feedback`, which also records the questions asked.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { addModel, initTable, openDatabase } from '@/database/connection'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { identifyResident, searchResidents } from './residents'

let feedback: TestFeedback

beforeEach(async () => {
  feedback = installTestPlatform().feedback
  await openDatabase()
  await initTable('profile')
  // Each `lastTime` is different, so the expected order is unambiguous. The deleted row has the
  // highest one and would come first if it weren't filtered out.
  await addModel('profile', [
    { residentName: '李秀英', certNumId: '11011919480315012x', lastTime: 1 },
    { residentName: '李秀英', certNumId: '11011919480315012X', lastTime: 4, data: '{"sex":"3"}' },
    { residentName: '张伟', certNumId: '110119196003150158', lastTime: 3 },
    { residentName: '张伟', certNumId: '110119197003150777', lastTime: 2, data: 'broken' },
    { residentName: '王强', certNumId: '110119195103150021', lastTime: 5, is_deleted: 1 },
    { residentName: '无证甲', certNumId: '', lastTime: 0 },
    { residentName: '阿依古丽·买买提　', certNumId: '650102196003150158', lastTime: -1 },
    { residentName: '赵敏。', certNumId: '650102198003150158', lastTime: -2 },
  ])
})

const idNumbersOf = (residents: { certNumId: string }[]) => residents.map(({ certNumId }) => certNumId)

// For `1011`, the times 4, 3 and 2 give the order. The row with time 1 is dropped, because its ID
// number differs only in the case of the x.
it.each([
  ['1011', ['11011919480315012X', '110119196003150158', '110119197003150777']],
  ['012x', ['11011919480315012X']],
  [' 伟', ['110119196003150158', '110119197003150777']],
  ['丽.买', ['650102196003150158']],
  ['赵敏。', ['650102198003150158']],
  ['%', []],
])(
  'finds the latest archive of each resident who matches %j, the last changed one first',
  async (text, expected) => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    expect(idNumbersOf(await searchResidents(text))).toEqual(expected)
  },
)

// The second column holds positions in the list of choices: 1 picks the 张伟 with time 2, listed
// after the one with time 3.
it.each([
  ['李秀英', [], expect.objectContaining({ certNumId: '11011919480315012X', sex: '3' })],
  ['11011919480315012x', [], expect.objectContaining({ residentName: '李秀英' })],
  ['张伟', [1], expect.objectContaining({ certNumId: '110119197003150777' })],
  ['张伟', [], undefined],
  ['阿依古丽。买买提', [], expect.objectContaining({ certNumId: '650102196003150158' })],
  ['李秀英。', [], expect.objectContaining({ certNumId: '11011919480315012X' })],
  ['赵敏', [], expect.objectContaining({ certNumId: '650102198003150158' })],
  ['王强', [], '王强'],
  // A blank doesn't stand for the archive without an ID number.
  [' ', [], ' '],
])(
  'identifies the resident that %j stands for, and asks the doctor only if several match',
  async (text, answers, expected) => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    feedback.answers.push(...answers)
    expect(await identifyResident(text)).toEqual(expected)
    // 李秀英 has two rows but one ID number, so only 张伟 leaves a choice.
    expect(feedback.questions).toHaveLength(text === '张伟' ? 1 : 0)
  },
)
