/**
 * The folder of log files, with one file per day for each prefix. A full file is renamed from `app-2026-05-01.log` to
 * `app-2026-05-01.1.log`, and older ones get higher numbers.
 */
import dayjs from 'dayjs'
import { platform } from '@/platform'

const LOG_DIR = 'applog'
const LOG_EXT = '.log'
const MAX_FILE_SIZE = 1_048_576
/** Files per day and prefix, including the current one. */
const MAX_ROLLS = 5
const RETENTION_DAYS = 30
const APPEND_TIMEOUT_MS = 5_000

export interface DateRange {
  /** "YYYY-MM-DD", both included. The range is open if a day is missing or empty. */
  startDate?: string
  endDate?: string
}

interface LogFile {
  name: string
  prefix: string
  date: string
  roll: number
}

const getDay = (daysAgo = 0) => dayjs().subtract(daysAgo, 'day').format('YYYY-MM-DD')

export const getLogPath = (name: string) => `${LOG_DIR}/${name}`

export const getLogFileName = (prefix: string, roll = 0) =>
  `${prefix}${getDay()}${roll ? `.${roll}` : ''}${LOG_EXT}`

function parseLogFileName(name: string): LogFile | undefined {
  const [, prefix, date, roll] = /^([A-Za-z][\w-]*-)(\d{4}-\d\d-\d\d)(?:\.(\d+))?\.log$/.exec(name) ?? []
  return prefix && date ? { name, prefix, date, roll: Number(roll ?? 0) } : undefined
}

const utf8Encoder = new TextEncoder()
export const getByteLength = (text: string) => utf8Encoder.encode(text).length

/**
 * Renames the day's files to make room for a new one, and deletes the oldest. Stops at the first file that can't be
 * moved, because the next one would overwrite it.
 */
async function rotateLogFiles(prefix: string): Promise<void> {
  const getPath = (number: number) => getLogPath(getLogFileName(prefix, number))
  await platform.files.remove(getPath(MAX_ROLLS - 1))
  for (let number = MAX_ROLLS - 2; number >= 0; number--) {
    const exists = (await platform.files.size(getPath(number))) !== undefined
    if (exists) await platform.files.move(getPath(number), getPath(number + 1))
  }
}

/** Fails if the device doesn't respond, so that one lost response doesn't block all later lines. */
async function withTimeout(work: Promise<void>): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const whenTimedOut = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('写入日志文件超时（原生未回调）')), APPEND_TIMEOUT_MS)
  })
  await Promise.race([work, whenTimedOut]).finally(() => clearTimeout(timer))
}

export async function appendToLog(prefix: string, text: string): Promise<void> {
  const path = getLogPath(getLogFileName(prefix))
  const size = await platform.files.size(path)
  // If the full file can't be moved, new lines are still appended to it.
  if (size !== undefined && size + getByteLength(text) >= MAX_FILE_SIZE)
    await rotateLogFiles(prefix).catch(() => {})
  await withTimeout(platform.files.append(path, text))
}

/** Returns the texts of a prefix's files, ordered by day and with the newest file of each day first. */
export async function readLogFiles(range: DateRange | number, prefix: string): Promise<string> {
  const { startDate, endDate }: DateRange =
    typeof range === 'number' ? { startDate: getDay(range || 7) } : range
  const files = (await platform.files.list(LOG_DIR))
    .flatMap(({ name }) => parseLogFileName(name) ?? [])
    .filter(({ date }) => (!startDate || date >= startDate) && (!endDate || date <= endDate))
    .filter((file) => file.prefix === prefix)
    .sort((a, b) => a.date.localeCompare(b.date) || a.roll - b.roll)
  const fileTexts: string[] = []
  for (const { name } of files) {
    try {
      fileTexts.push(await platform.files.readText(getLogPath(name)))
    } catch (error) {
      console.warn('[FileLogger] 读取日志文件失败:', name, error)
    }
  }
  return fileTexts.filter(Boolean).join('\n')
}

async function deleteMatchingLogs(shouldDelete: (name: string) => boolean): Promise<void> {
  for (const { name } of await platform.files.list(LOG_DIR)) {
    if (shouldDelete(name)) await platform.files.remove(getLogPath(name))
  }
}

export function deleteExpiredLogs(now: number): Promise<void> {
  const oldestKeptDay = dayjs(now).subtract(RETENTION_DAYS, 'day').format('YYYY-MM-DD')
  return deleteMatchingLogs((name) => (parseLogFileName(name)?.date ?? oldestKeptDay) < oldestKeptDay)
}

export const deleteLogsWithPrefixes = (prefixes: readonly string[]) =>
  deleteMatchingLogs((name) => prefixes.some((prefix) => name.startsWith(prefix)))
