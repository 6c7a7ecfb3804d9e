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

/** Undefined for what is no day; a time that follows the day is left aside. */
export function dayToTime(text: string, zone: Zone): number | undefined {
  const day = text.slice(0, 10)
  const time = Date.parse(zone === 'utc' ? day : `${day}T00:00`)
  return Number.isNaN(time) ? undefined : time
}

export const timeToDay = (time: number, zone: Zone): string =>
  zone === 'utc' ? new Date(time).toISOString().slice(0, 10) : dayjs(time).format('YYYY-MM-DD')

/** The same day of a later month, or the last one of a month that is shorter. */
export const addMonths = (day: string, months: number): string =>
  day && dayjs(day).add(months, 'month').format('YYYY-MM-DD')
