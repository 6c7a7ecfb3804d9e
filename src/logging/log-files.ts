/**
 * The folder of log files: one file a day for each prefix, rolled when it grows large
 * (`app-2026-05-01.log`, then `app-2026-05-01.1.log` and so on, the higher the older).
 */
import dayjs from 'dayjs'
import { platform } from '@/platform'

const LOG_DIR = 'applog'
const LOG_EXT = '.log'
const MAX_FILE_SIZE = 1_048_576
const MAX_ROLLS = 5
const RETENTION_DAYS = 30
const APPEND_TIMEOUT_MS = 5_000

export interface DateRange {
  /** As "YYYY-MM-DD", both inclusive; left out or empty means open. */
  startDate?: string
  endDate?: string
}

interface LogFile {
  name: string
  prefix: string
  date: string
  roll: number
}

const day = (daysAgo = 0) => dayjs().subtract(daysAgo, 'day').format('YYYY-MM-DD')

export const logPath = (name: string) => `${LOG_DIR}/${name}`

export const logFileName = (prefix: string, roll = 0) =>
  `${prefix}${day()}${roll ? `.${roll}` : ''}${LOG_EXT}`

function parseName(name: string): LogFile | undefined {
  const [, prefix, date, roll] = /^([A-Za-z][\w-]*-)(\d{4}-\d\d-\d\d)(?:\.(\d+))?\.log$/.exec(name) ?? []
  return prefix && date ? { name, prefix, date, roll: Number(roll ?? 0) } : undefined
}

const utf8 = new TextEncoder()
export const byteLength = (text: string) => utf8.encode(text).length

/** Ends at the first file that can't be moved: the next one would take its place. */
async function roll(prefix: string): Promise<void> {
  const path = (number: number) => logPath(logFileName(prefix, number))
  await platform.files.remove(path(MAX_ROLLS - 1))
  for (let number = MAX_ROLLS - 2; number >= 0; number--) {
    const isThere = (await platform.files.size(path(number))) !== undefined
    if (isThere) await platform.files.move(path(number), path(number + 1))
  }
}

/** Fails when the device doesn't answer, so that one lost answer can't hold up all later lines. */
async function withTimeout(work: Promise<void>): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('写入日志文件超时（原生未回调）')), APPEND_TIMEOUT_MS)
  })
  await Promise.race([work, timeout]).finally(() => clearTimeout(timer))
}

export async function appendToLog(prefix: string, text: string): Promise<void> {
  const path = logPath(logFileName(prefix))
  const size = await platform.files.size(path)
  // A file that stays where it is must not keep new lines from being written.
  if (size !== undefined && size + byteLength(text) >= MAX_FILE_SIZE) await roll(prefix).catch(() => {})
  await withTimeout(platform.files.append(path, text))
}

/** The texts of one prefix's files: days in order, within a day the newest file first. */
export async function readLogFiles(range: DateRange | number, prefix: string): Promise<string> {
  const { startDate, endDate }: DateRange = typeof range === 'number' ? { startDate: day(range || 7) } : range
  const files = (await platform.files.list(LOG_DIR))
    .flatMap(({ name }) => parseName(name) ?? [])
    .filter(({ date }) => (!startDate || date >= startDate) && (!endDate || date <= endDate))
    .filter((file) => file.prefix === prefix)
    .sort((a, b) => a.date.localeCompare(b.date) || a.roll - b.roll)
  const texts: string[] = []
  for (const { name } of files) {
    try {
      texts.push(await platform.files.readText(logPath(name)))
    } catch (error) {
      console.warn('[FileLogger] 读取日志文件失败:', name, error)
    }
  }
  return texts.filter(Boolean).join('\n')
}

async function removeLogs(isUnwanted: (name: string) => boolean): Promise<void> {
  for (const { name } of await platform.files.list(LOG_DIR)) {
    if (isUnwanted(name)) await platform.files.remove(logPath(name))
  }
}

export function deleteExpiredLogs(now: number): Promise<void> {
  const oldest = dayjs(now).subtract(RETENTION_DAYS, 'day').format('YYYY-MM-DD')
  return removeLogs((name) => (parseName(name)?.date ?? oldest) < oldest)
}

export const deleteLogs = (prefixes: readonly string[]) =>
  removeLogs((name) => prefixes.some((prefix) => name.startsWith(prefix)))
