/*
 * Checks the list of visits and the data read for each one against rows that are added before each
 * test. The rows differ in table, kind, date format and deletion state, so the expected results
 * show which are left out, how dates are read and where an undated visit is sorted.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { addModel, dropModel, initTable, openDatabase } from '@/database/connection'
import { installTestPlatform } from '@/platform/testing'
import { readVisitData, readVisitHistory } from './read-history'

const RESIDENT = '11010519491231002X'
const day = (date: number) => new Date(2024, 2, date).getTime()

beforeEach(async () => {
  installTestPlatform()
  await openDatabase()
  await initTable('followUp')
  await initTable('commonFollowUp')
  const visit = { certNumId: RESIDENT, residentName: '李梅' }
  // Row 2 has its date in seconds, which is below 1e12 and is therefore multiplied by 1000. Rows
  // 3, 5 and 6 must not be listed: type 3 belongs to no kind, row 5 is deleted and row 6 has a
  // blank ID number.
  await addModel('followUp', [
    { ...visit, id: 1, type: 1, followupDate: day(1), data: '{"rate":"72"}' },
    { ...visit, id: 2, type: 2, followupDate: day(3) / 1000, data: '[1]' },
    { ...visit, id: 3, type: 3, followupDate: day(4) },
    { ...visit, id: 4, type: 16, followupDate: null },
    { ...visit, id: 5, type: 1, followupDate: day(5), is_deleted: 1 },
    { ...visit, id: 6, type: 1, followupDate: day(6), certNumId: '' },
  ])
  await addModel('commonFollowUp', {
    ...visit,
    id: 1,
    followupDate: day(2),
    data: '{"smoke":"2","drink":""}',
  })
})

it('lists the visits of all kinds, newest first', async () => {
  const records = await readVisitHistory(" 110105 19491231 002x'")
  expect(records.map(({ key, dateText }) => [key, dateText])).toEqual([
    ['diabetes#2', '2024-03-03'],
    ['general#1', '2024-03-02'],
    ['hypertension#1', '2024-03-01'],
    ['copdScreening#4', '未知日期'],
  ])
  expect(await Promise.all(records.map(readVisitData))).toEqual([
    {},
    { smoke: '2', drink: '', smokingStatus: '2' },
    { rate: '72' },
    {},
  ])
  // Normalizing leaves an empty string here, so the function returns before it queries a table.
  expect(await readVisitHistory(' ')).toEqual([])
})

it('lists the visits of one table if the other can’t be read', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // The query on the missing table rejects. That is logged once and counts as no visits.
  await dropModel('followUp')
  expect(await readVisitHistory(RESIDENT)).toHaveLength(1)
  expect(console.error).toHaveBeenCalledOnce()
})
