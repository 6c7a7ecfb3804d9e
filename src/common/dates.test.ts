/*
 * Tests formatting, quarter ranges, and the conversion between days, timestamps and the date texts
 * that servers send. Cases that depend on the time zone set TZ first, so their results don't
 * depend on the machine.
 */
import { expect, it, vi } from 'vitest'
import {
  addMonths,
  dayToTime,
  formatDate,
  formatTime,
  getQuarterRange,
  parseDay,
  parseTime,
  timeToDay,
} from './dates'

/**
 * Months count from 0, so this is 5 May. Its one-digit parts show whether padding follows the
 * pattern's length.
 */
const sunday = new Date(2024, 4, 5, 9, 3, 8)

it.each([
  ['YYYY-mm-dd HH:MM:SS', '2024-05-05 09:03:08'],
  ['YY/m/d H:M', '2024/5/5 9:3'],
  ['mmm mm', '005 mm'],
  ['W WW', '日 WW'],
  ['WW', '周日'],
  ['WWWWW', '星期日'],
  ['Q', '二'],
  ['QQ', '二'],
  ['QQQQ（qq）', '第二季度（02）'],
])('formats a date as %s', (pattern, text) => {
  expect(formatDate(sunday, pattern)).toBe(text)
})

it('formats a time, and returns an empty text for an invalid one', () => {
  expect(formatTime(sunday.getTime())).toBe('2024-05-05 09:03:08')
  expect([undefined, '', 'later'].map(formatTime)).toEqual(['', '', ''])
})

// The quarter ends one millisecond before the next begins.
it('returns the start and end of a quarter', () => {
  expect(getQuarterRange(4, 2024)).toEqual({
    startDate: '2024-10-01',
    endDate: '2024-12-31',
    startTimestamp: new Date(2024, 9, 1).getTime(),
    endTimestamp: new Date(2025, 0, 1).getTime() - 1,
  })
  expect(() => getQuarterRange(0)).toThrow('Quarter must be between 1 and 4.')
})

// New York is five hours behind UTC on this date. Midnight in UTC is therefore 19:00 on 4 March
// there, and a day converted with one zone and read with the other shifts.
it('converts days to times and back, in UTC and in local time', () => {
  vi.stubEnv('TZ', 'America/New_York')
  const utcDayStart = dayToTime('2024-03-05 08:30:00', 'utc')!
  const localDayStart = dayToTime('2024-03-05', 'local')!
  expect([utcDayStart, localDayStart]).toEqual([Date.UTC(2024, 2, 5), Date.UTC(2024, 2, 5, 5)])
  expect([timeToDay(utcDayStart, 'utc'), timeToDay(utcDayStart, 'local')]).toEqual([
    '2024-03-05',
    '2024-03-04',
  ])
  expect(timeToDay(localDayStart, 'local')).toBe('2024-03-05')
  expect(dayToTime('', 'utc') ?? dayToTime('', 'local')).toBeUndefined()
  vi.unstubAllEnvs()
})

// The last column is either a clock time on the expected day or a full timestamp. In Shanghai,
// 16:00 UTC is midnight of the next day, so 30 April 16:00Z is stored for 1 May. A time of -1 is
// still parsed, but gives no day.
it.each([
  ['2026-5-1', '2026-05-01', '00:00Z'],
  ['2026/05/01 9:30', '2026-05-01', '01:30Z'],
  ['20260501', '2026-05-01', '00:00Z'],
  ['2026-04-30T16:00:00.000+0000', '2026-05-01', '2026-04-30T16:00Z'],
  ['1777564800000', '2026-05-01', '2026-04-30T16:00Z'],
  [Date.UTC(2026, 4, 1), '2026-05-01', '00:00Z'],
  ['1955-02-28T16:00:00.000+0000', '1955-03-01', '1955-02-28T16:00Z'],
  ['-468316800000', '1955-03-01', '1955-02-28T16:00Z'],
  [Date.UTC(1955, 2, 1), '1955-03-01', '00:00Z'],
  ['2024-13-45', '', ''],
  ['2023-02-29', '', ''],
  [-1, '', '1969-12-31T23:59:59.999Z'],
  [null, '', ''],
])('parses the date %j from a server', (serverValue, day, time) => {
  vi.stubEnv('TZ', 'Asia/Shanghai')
  expect(parseDay(serverValue)).toBe(day)
  const expectedTime = time && Date.parse(time.length < 8 ? `${day}T${time}` : time)
  expect(parseTime(serverValue, 'utc')).toBe(expectedTime || undefined)
  vi.unstubAllEnvs()
})

// 30 November plus three months would be 30 February, so the last day of February is used: the
// 29th in 2024, the 28th in 2023.
it.each([
  ['2023-11-30', '2024-02-29'],
  ['2022-11-30', '2023-02-28'],
  ['2025-01-31', '2025-04-30'],
  ['', ''],
])('adds three months to "%s"', (day, laterDay) => {
  expect(addMonths(day, 3)).toBe(laterDay)
})
