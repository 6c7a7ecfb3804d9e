/*
 * Checks the counts of visits per quarter, month and day against a few visits that are stored
 * once, before the tests. The clock stands still at noon on Sunday, 17 May 2026, which fixes the
 * current year and week. The tests only read the visits, so they don't depend on each other.
 */
import { beforeAll, expect, it, vi } from 'vitest'
import { createSSRApp } from 'vue'
import { renderToString } from 'vue/server-renderer'
import { addModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { installTestPlatform } from '@/platform/testing'
import { countRecordsInRange, type DayCounts, QUICK_RANGES, readDayCounts } from './day-counts'
import QuarterMonthPicker from './QuarterMonthPicker.vue'
import { readQuarterCounts } from './quarter-counts'

/**
 * A date with a time but no zone is read as local time. A date alone would be read as UTC, and
 * could fall on another local day.
 */
const timeOf = (day: string, time = '00:00') => new Date(`${day}T${time}`).getTime()
const records = { tableName: 'followUp', type: 1 }

beforeAll(async () => {
  // Only `Date` is faked, so that code that waits for a timer still goes on.
  vi.useFakeTimers({ now: timeOf('2026-05-17', '12:00'), toFake: ['Date'] })
  installTestPlatform()
  await prepareDatabase()
  // An empty next date stays an empty text. `rest` comes last to replace the defaults.
  const createVisit = (certNumId: string, followupDate: string, nextFlupDate: string, rest = {}) => ({
    ...{ certNumId, type: 1, divisionId: '01' },
    ...{ followupDate: timeOf(followupDate), nextFlupDate: nextFlupDate && timeOf(nextFlupDate, '00:30') },
    ...rest,
  })
  // 1 January and 31 March lie just inside the first quarter, 31 December 2025 just outside.
  await addModel('followUp', [
    createVisit('A', '2026-01-01', '2026-04-01'),
    createVisit('A', '2026-02-28', '2026-05-31'),
    createVisit('B', '2026-03-31', '2026-05-31', { divisionId: '02' }),
    createVisit('C', '2025-12-31', ''),
    createVisit('D', '2026-01-02', '2026-05-31', { is_deleted: 1 }),
    createVisit('D', '2026-01-02', '2026-05-31', { type: 2 }),
    createVisit('C', '2024-06-01', '2024-12-31'),
  ])
})

it('counts a resident once a quarter, and as unvisited in the months before the visit', async () => {
  const [firstQuarter, secondQuarter] = await readQuarterCounts(records, '')
  expect(firstQuarter).toMatchObject({ visited: 2, unvisited: 1, nextCount: 0 })
  // In March only B was visited, but A's earlier visits in the quarter keep A from being
  // unvisited, which leaves C.
  expect(firstQuarter?.months).toMatchObject([
    { label: '1月', visited: 1, unvisited: 2 },
    { label: '2月', visited: 1, unvisited: 2 },
    { label: '3月', visited: 1, unvisited: 1 },
  ])
  // A is due in both April and May, but counts once. B is the other one.
  expect(secondQuarter).toMatchObject({ visited: 0, unvisited: 3, nextCount: 2 })
  expect((await readQuarterCounts(records, '02'))[0]).toMatchObject({ visited: 1, unvisited: 0 })
})

it('shows the counts of all months, even if all residents were visited in January', async () => {
  const quarters = await readQuarterCounts({ ...records, type: 2 }, '')
  const picker = createSSRApp(QuarterMonthPicker, { quarters, quarter: 1, month: 0 })
  expect((await renderToString(picker)).match(/当月已随访:\d/g)).toEqual([
    '当月已随访:1',
    '当月已随访:0',
    '当月已随访:0',
  ])
})

it('counts the planned next visits per day, from each resident’s latest visit or from all visits', async () => {
  const latestVisitCounts = await readDayCounts(records, 'nextFlupDate', '')
  expect(Object.fromEntries(latestVisitCounts)).toEqual({ '2026-05-31': 2 })
  // A's earlier visit adds 1 April. C's date in 2024 is missing, because counting starts on 1
  // January 2025.
  const allVisitCounts = await readDayCounts(records, 'nextFlupDate', '', true)
  expect(Object.fromEntries(allVisitCounts)).toEqual({ '2026-04-01': 1, '2026-05-31': 2 })
})

it.each([
  ['week', ['2026-05-11', '2026-05-17']],
  ['nextMonth', ['2026-06-01', '2026-06-30']],
  ['currentYear', ['2026-01-01', '2026-12-31']],
] as const)('computes the range "%s" on a Sunday', (key, range) => {
  expect(QUICK_RANGES[key].range()).toEqual(range)
})

it('adds up the counts within a range', () => {
  const dayCounts: DayCounts = new Map([
    ['2026-05-10', 1],
    ['2026-05-11', 2],
    ['2026-05-17', 4],
  ])
  expect(countRecordsInRange(dayCounts, QUICK_RANGES.week.range())).toBe(6)
  // A range of one day also ends on that day.
  expect(countRecordsInRange(dayCounts, ['2026-05-10'])).toBe(1)
  expect(countRecordsInRange(dayCounts, [])).toBe(0)
})
