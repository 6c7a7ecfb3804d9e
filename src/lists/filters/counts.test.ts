import { beforeAll, expect, it, vi } from 'vitest'
import { addModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { installTestPlatform } from '@/platform/testing'
import { countInRange, type DayCounts, QUICK_RANGES, readDayCounts } from './day-counts'
import { readQuarterCounts } from './quarter-counts'

const at = (day: string, time = '00:00') => new Date(`${day}T${time}`).getTime()
const counted = { tableName: 'followUp', type: 1 }

beforeAll(async () => {
  vi.useFakeTimers({ now: at('2026-05-17', '12:00'), toFake: ['Date'] })
  installTestPlatform()
  await prepareDatabase()
  const visit = (certNumId: string, followupDate: string, nextFlupDate: string, rest = {}) => ({
    ...{ certNumId, type: 1, divisionId: '01' },
    ...{ followupDate: at(followupDate), nextFlupDate: nextFlupDate && at(nextFlupDate, '00:30') },
    ...rest,
  })
  await addModel('followUp', [
    visit('A', '2026-01-01', '2026-04-01'),
    visit('A', '2026-02-28', '2026-05-31'),
    visit('B', '2026-03-31', '2026-05-31', { divisionId: '02' }),
    visit('C', '2025-12-31', ''),
    visit('D', '2026-01-02', '2026-05-31', { is_deleted: 1 }),
    visit('D', '2026-01-02', '2026-05-31', { type: 2 }),
    visit('C', '2024-06-01', '2024-12-31'),
  ])
})

it('counts a resident once in a quarter, and as not visited until the month of the visit', async () => {
  const [first, second] = await readQuarterCounts(counted, '')
  expect(first).toMatchObject({ visited: 2, unvisited: 1, nextCount: 0 })
  expect(first?.months).toMatchObject([
    { label: '1月', visited: 1, unvisited: 2 },
    { label: '2月', visited: 1, unvisited: 2 },
    { label: '3月', visited: 1, unvisited: 1 },
  ])
  expect(second).toMatchObject({ visited: 0, unvisited: 3, nextCount: 2 })
  expect((await readQuarterCounts(counted, '02'))[0]).toMatchObject({ visited: 1, unvisited: 0 })
})

it('counts who is due on each local day, by the latest visit', async () => {
  const days = await readDayCounts(counted, 'nextFlupDate', '')
  expect(Object.fromEntries(days)).toEqual({ '2026-05-31': 2 })
  const all = await readDayCounts(counted, 'nextFlupDate', '', true)
  expect(Object.fromEntries(all)).toEqual({ '2026-04-01': 1, '2026-05-31': 2 })
})

it.each([
  ['week', ['2026-05-11', '2026-05-17']],
  ['nextMonth', ['2026-06-01', '2026-06-30']],
  ['currentYear', ['2026-01-01', '2026-12-31']],
] as const)('offers the %s around a Sunday', (key, range) => {
  expect(QUICK_RANGES[key].range()).toEqual(range)
})

it('adds up the days of a range', () => {
  const days: DayCounts = new Map([
    ['2026-05-10', 1],
    ['2026-05-11', 2],
    ['2026-05-17', 4],
  ])
  expect(countInRange(days, QUICK_RANGES.week.range())).toBe(6)
  expect(countInRange(days, ['2026-05-10'])).toBe(1)
  expect(countInRange(days, [])).toBe(0)
})
