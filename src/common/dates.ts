import dayjs from 'dayjs'

type DateValue = string | number | Date

const WEEKDAY_CHARACTERS = '日一二三四五六'
const QUARTER_NUMERALS = '一二三四'

const getQuarter = (date: Date) => Math.floor(date.getMonth() / 3) + 1

/** Each function formats the part of a date that its letter stands for. `length` is the number of repeated letters. */
const DATE_PART_FORMATTERS: Record<string, (date: Date, length: number) => string | number> = {
  W: (date, length) => ['', '周', '星期'][Math.min(length, 3) - 1] + WEEKDAY_CHARACTERS[date.getDay()]!,
  Q: (date, length) => {
    const quarter = QUARTER_NUMERALS[getQuarter(date) - 1]!
    return length === 4 ? `第${quarter}季度` : quarter
  },
  Y: (date) => date.getFullYear(),
  m: (date) => date.getMonth() + 1,
  d: (date) => date.getDate(),
  H: (date) => date.getHours(),
  M: (date) => date.getMinutes(),
  S: (date) => date.getSeconds(),
  q: getQuarter,
}

/** Formats local time with a pattern such as "YYYY-mm-dd HH:MM:SS". Only the first group of each letter is replaced. */
export function formatDate(date: Date, pattern: string): string {
  return Object.entries(DATE_PART_FORMATTERS).reduce(
    (text, [letter, formatPart]) =>
      text.replace(new RegExp(`${letter}+`), (letters) => {
        const value = formatPart(date, letters.length)
        return typeof value === 'number' ? String(value).padStart(letters.length, '0') : value
      }),
    pattern,
  )
}

/** Returns the milliseconds since a time. Never negative, even if the clock was set back after the time was stored. */
export const timeSince = (time: number): number => Math.abs(Date.now() - time)

/** Formats local time as "08:05:30". */
export const formatTimeOfDay = (time: number): string => formatDate(new Date(time), 'HH:MM:SS')

/** Formats local time as "YYYY-MM-DD HH:mm:ss". Returns an empty text for an invalid time. */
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

/** Rows store a day as the time at which it begins, either in UTC or in the device's time zone. */
export type TimeZone = 'utc' | 'local'

export const today = (): string => dayjs().format('YYYY-MM-DD')

export const timeToDay = (time: number, zone: TimeZone): string =>
  zone === 'utc' ? new Date(time).toISOString().slice(0, 10) : dayjs(time).format('YYYY-MM-DD')

const DAY_MS = 86_400_000

/**
 * Converts a stored time to a day: midnight in UTC to the day in UTC, and any other time to the local day. Returns an
 * empty text without a time.
 */
export function storedTimeToDay(time: unknown): string {
  const milliseconds = Number(time ?? Number.NaN)
  return Number.isFinite(milliseconds) ? timeToDay(milliseconds, milliseconds % DAY_MS ? 'local' : 'utc') : ''
}

/**
 * Matches year, month and day as servers write them, and the text after them: "2026-5-1", "2026/05/01 9:30", "20260501".
 */
const DATE_PATTERN = /^(\d{4})(?:\D(\d{1,2})\D(\d{1,2})|(\d\d)(\d\d))日?(?!\d)(.*)$/s
const CLOCK_TIME_PATTERN = /\d+:\d\d.*/s
const UTC_OFFSET_PATTERN = /(Z|[+-]\d\d:?\d\d)$/i

/**
 * Splits a text into the day and the time of day. Returns undefined for a day that doesn't exist, because `Date.parse`
 * would turn 30 February into a day in March.
 */
function parseDateText(text: string): { day: string; clock?: string } | undefined {
  const [, year, ...parts] = DATE_PATTERN.exec(text) ?? []
  const [month = '', dayOfMonth = '', rest = ''] = parts.filter((part) => part !== undefined)
  const day = `${year}-${month.padStart(2, '0')}-${dayOfMonth.padStart(2, '0')}`
  const dayStart = Date.parse(day)
  if (new Date(dayStart).getUTCDate() !== Number(dayOfMonth)) return undefined
  return { day, clock: CLOCK_TIME_PATTERN.exec(rest)?.[0] }
}

/**
 * Parses a time from a server: milliseconds, or a text with a date. A date without a time of day begins in the given
 * zone. Returns undefined if there is no valid time.
 */
export function parseTime(value: unknown, zone: TimeZone): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined
  const text = String(value ?? '').trim()
  const { day, clock } = parseDateText(text) ?? {}
  if (day) return Date.parse(clock ? `${day} ${clock}` : zone === 'utc' ? day : `${day}T00:00`) || undefined
  // Shorter numbers are incomplete dates, not milliseconds.
  return /^-?\d{10,}$/.test(text) ? Number(text) : undefined
}

/** Parses a day from a server and returns it as "YYYY-MM-DD", or an empty text if there is none. */
export function parseDay(value: unknown): string {
  const { day, clock = '' } = parseDateText(String(value ?? '').trim()) ?? {}
  if (day && !UTC_OFFSET_PATTERN.test(clock)) return day
  const time = parseTime(value, 'local')
  // Some records have 0 or -1 in place of a missing date. Other negative times are birthdays before 1970.
  return time && time !== -1 ? storedTimeToDay(time) : ''
}

/** Returns the time at which a day begins. A time of day in the text is ignored. */
export const dayToTime = (text: unknown, zone: TimeZone): number | undefined =>
  parseTime(parseDay(text), zone)

/** Returns the same day of a later month, or its last day if that month is shorter. */
export const addMonths = (day: string, months: number): string =>
  parseDay(day) && dayjs(parseDay(day)).add(months, 'month').format('YYYY-MM-DD')
