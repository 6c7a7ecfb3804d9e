/*
 * Runs the list's loading and deletion against a real test database, where five visits meet two
 * archives chosen for their edge cases. Both tests load the rows first, since deletion starts from
 * a listed row. The database is prepared anew before each test, after the test platform is
 * installed.
 */
import { beforeEach, expect, it } from 'vitest'
import { addModel, sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { confirmAndDeleteVisits, defaultGeneralFilters, readGeneralVisits } from './list-rows'

const ID_NUMBER = '11010519491231002X'
const VISITS = [
  { id: 1, certNumId: ID_NUMBER, followupDate: 1, data: '{"residentName":"张山","flupClass":"满意"}' },
  { id: 2, certNumId: ID_NUMBER, followupDate: 2, data: '{"residentName":"张山","followupType":"常规随访"}' },
  { id: 3, certNumId: '330106195203081234', followupDate: 3, data: '{"residentName":"王五"}' },
  { id: 4, certNumId: '', followupDate: 4, data: '{"residentName":"赵六"}' },
  { id: 5, certNumId: '', followupDate: 5, data: '{"residentName":"钱七"}' },
]

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
  // Matches visits 1 and 2 although its ID number ends in a lower-case x and the archive is
  // deleted. Its name differs from the one in the forms, which shows that the archive wins.
  await addModel('profile', { residentName: '张三', certNumId: ID_NUMBER.toLowerCase(), is_deleted: 1 })
  // Must not match visits 4 and 5, whose ID numbers are empty too.
  await addModel('profile', { residentName: '无名', certNumId: '' })
  await addModel(
    'commonFollowUp',
    VISITS.map((visit) => ({ ...visit, lastTime: -visit.id })),
  )
})

const loadList = () => readGeneralVisits(defaultGeneralFilters, { number: 1, size: 20 })

it('shows the names from the archives, and which residents have no archive', async () => {
  const { rows } = await loadList()
  expect(rows).toMatchObject([
    { id: 2, residentName: '张三', hasProfile: 1, followupType: '常规随访' },
    { id: 3, residentName: '王五', hasProfile: 0 },
    { id: 4, residentName: '赵六', hasProfile: 0 },
    { id: 5, residentName: '钱七', hasProfile: 0 },
  ])
})

it.each([
  ['all visits of a resident', 2, '该居民的 2 条随访将一并删除', [3, 4, 5]],
  ['a single visit without an ID number', 4, '', [1, 2, 3, 5]],
])('deletes %s', async (_, id, expectedNote, remainingIds) => {
  let question = ''
  // Confirms the deletion and keeps the text of the question.
  platform.feedback.ask = async ({ content = '' }) => {
    question = content
    return true
  }
  const { rows } = await loadList()
  await confirmAndDeleteVisits(rows.find((row) => row.id === id)!)
  // The note follows a line break, so a question without a note has no second part.
  expect(question.split('\n')[1] ?? '').toBe(expectedNote)
  // Deletion only marks rows. `IS NOT 1` also keeps rows where the mark is null, which `<> 1`
  // would drop.
  const remainingRows = await sqlModel<{ id: number }>(
    'SELECT id FROM commonFollowUp WHERE is_deleted IS NOT 1 ORDER BY id',
  )
  expect(remainingRows.map((row) => row.id)).toEqual(remainingIds)
})
