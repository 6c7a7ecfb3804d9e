import dayjs from 'dayjs'

type DateValue = string | number | Date

const WEEKDAYS = '日一二三四五六'
const QUARTERS = '一二三四'

const quarterOf = (date: Date) => Math.floor(date.getMonth() / 3) + 1

/** What a run of each letter becomes; numbers are filled with zeros to the run's length. */
const TOKENS: Record<string, (date: Date, length: number) => string | number> = {
  W: (date, length) => ['', '周', '星期'][Math.min(length, 3) - 1] + WEEKDAYS[date.getDay()]!,
  Q: (date, length) => {
    const quarter = QUARTERS[quarterOf(date) - 1]!
    return length === 4 ? `第${quarter}季度` : quarter
  },
  Y: (date) => date.getFullYear(),
  m: (date) => date.getMonth() + 1,
  d: (date) => date.getDate(),
  H: (date) => date.getHours(),
  M: (date) => date.getMinutes(),
  S: (date) => date.getSeconds(),
  q: quarterOf,
}

/** Local time by a pattern such as "YYYY-mm-dd HH:MM:SS"; only the first run of a letter is replaced. */
export function formatDate(date: Date, pattern: string): string {
  return Object.entries(TOKENS).reduce(
    (text, [letter, read]) =>
      text.replace(new RegExp(`${letter}+`), (run) => {
        const value = read(date, run.length)
        return typeof value === 'number' ? String(value).padStart(run.length, '0') : value
      }),
    pattern,
  )
}

/** A moment ahead of now was noted while the clock was wrong, and is as far away as it looks. */
export const timeSince = (moment: number): number => Math.abs(Date.now() - moment)

/** "08:05:30" in local time. */
export const formatTimeOfDay = (time: number): string => formatDate(new Date(time), 'HH:MM:SS')

/** "YYYY-MM-DD HH:mm:ss" in local time, the empty text for what is no time. */
export function formatTime(time: DateValue | null | undefined): string {
  const date = dayjs(time || Number.NaN)
  return date.isValid() ? date.format('YYYY-MM-DD HH:mm:ss') : ''
}

export function getQuarterRange(quarter: number, year = new Date().getFullYear()) {
  if (quarter < 1 || quarter > 4) throw new Error('Quarter must be between 1 and 4.')
  const start = dayjs(new Date(year, (quarter - 1) * 3, 1))
  const end = start.add(2, 'month').endOf('month')
  return {
    startDate: start.format('YYYY-MM-DD'),
    endDate: end.format('YYYY-MM-DD'),
    startTimestamp: start.valueOf(),
    endTimestamp: end.valueOf(),
  }
}

/** Forms hold a day as "YYYY-MM-DD", rows hold the moment at which it begins: in UTC, or where the device is. */
export type Zone = 'utc' | 'local'

export const today = (): string => dayjs().format('YYYY-MM-DD')

export const timeToDay = (time: number, zone: Zone): string =>
  zone === 'utc' ? new Date(time).toISOString().slice(0, 10) : dayjs(time).format('YYYY-MM-DD')

const DAY_MS = 86_400_000

/**
 * Rows hold the moment at which a day begins in UTC. Any other moment was the time of a save, where the device is. The
 * empty text for a row without one.
 */
export function storedTimeToDay(time: unknown): string {
  const moment = Number(time ?? Number.NaN)
  return Number.isFinite(moment) ? timeToDay(moment, moment % DAY_MS ? 'local' : 'utc') : ''
}

/** Year, month and day as servers write them, and what follows: "2026-5-1", "2026/05/01 9:30", "20260501". */
const WRITTEN = /^(\d{4})(?:\D(\d{1,2})\D(\d{1,2})|(\d\d)(\d\d))日?(?!\d)(.*)$/s
const CLOCK = /\d+:\d\d.*/s
const OFFSET = /(Z|[+-]\d\d:?\d\d)$/i

/** Nothing for a day that isn't in the calendar: 30 February would pass for one in March. */
function readWritten(text: string): { day: string; clock?: string } | undefined {
  const [, year, ...parts] = WRITTEN.exec(text) ?? []
  const [month = '', date = '', rest = ''] = parts.filter((part) => part !== undefined)
  const day = `${year}-${month.padStart(2, '0')}-${date.padStart(2, '0')}`
  const begins = Date.parse(day)
  if (new Date(begins).getUTCDate() !== Number(date)) return undefined
  return { day, clock: CLOCK.exec(rest)?.[0] }
}

/**
 * The moment that a server means, whichever way it writes it: in milliseconds, or as a date. A day without a time
 * begins in the given zone. Undefined for what is no moment.
 */
export function parseTime(value: unknown, zone: Zone): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined
  const text = String(value ?? '').trim()
  const { day, clock } = readWritten(text) ?? {}
  if (day) return Date.parse(clock ? `${day} ${clock}` : zone === 'utc' ? day : `${day}T00:00`) || undefined
  // A shorter number is part of a date.
  return /^-?\d{10,}$/.test(text) ? Number(text) : undefined
}

/** The day that a server means, as forms hold it; the empty text for what is none. */
export function parseDay(value: unknown): string {
  const { day, clock = '' } = readWritten(String(value ?? '').trim()) ?? {}
  if (day && !OFFSET.test(clock)) return day
  const time = parseTime(value, 'local')
  // Where no date was given, some records have a 0 or a -1. Other moments before 1970 are birthdays.
  return time && time !== -1 ? storedTimeToDay(time) : ''
}

/** A time that follows the day is left aside. */
export const dayToTime = (text: unknown, zone: Zone): number | undefined => parseTime(parseDay(text), zone)

/** The same day of a later month, or the last one of a month that is shorter. */
export const addMonths = (day: string, months: number): string =>
  parseDay(day) && dayjs(parseDay(day)).add(months, 'month').format('YYYY-MM-DD')
