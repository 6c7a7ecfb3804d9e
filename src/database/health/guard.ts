/**
 * Stands between the application and the database service: a call that never answers fails after a while instead of
 * leaving a page in its loading state, and errors that mean a damaged file are recorded and announced once.
 */
import { errorText } from '@/common/errors'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { type Platform, platform } from '@/platform'
import { wrapMethod } from '@/platform/wrap'
import { currentDatabase } from '../operations'

const DEFAULT_TIMEOUT_MS = 20_000
/** A timer that runs later than this one comes from a device that slept, or from a thread that was busy. */
const LATE_MS = 1_000
/** These take as long as the file is large. */
const NO_TIMEOUT_SQL_PATTERN = /^\s*(VACUUM|PRAGMA|CREATE INDEX)\b/i
const CORRUPTION_ERROR_PATTERN = /malformed|not\s+a\s+database|disk\s+(io|i\/o|image)/i
const DB_CORRUPTION_MARKER_KEY = '__db_corruption_detected__'
const MAX_SAMPLES = 5

const STATEMENTS = ['query', 'run', 'runMany'] as const
const OPERATIONS = [...STATEMENTS, 'open', 'close'] as const
type Operation = (typeof OPERATIONS)[number]
type Call = (name: string, ...args: never[]) => Promise<unknown>

interface CorruptionMarker {
  firstAt: number
  lastAt: number
  /** Over all runs of the application. */
  count: number
  samples: { at: number; method: Operation; sqlHead: string; message: string }[]
}

interface LastTimeout {
  at: string
  method: Operation
  ms: number
  sqlHead: string
}

const state = {
  installed: false,
  timeoutMs: DEFAULT_TIMEOUT_MS,
  totalCalls: 0,
  timeoutCount: 0,
  lastTimeout: undefined as LastTimeout | undefined,
  byMethod: {} as Partial<Record<Operation, number>>,
}
let guardedPlatform: Partial<Platform> | undefined
let noticeShown = false
let occupiedUntil = 0

/** For work that occupies the database for as long as its file is large: a list is late then, but nothing is wrong. */
export async function runWithoutTimeouts<T>(work: () => Promise<T>): Promise<T> {
  occupiedUntil = Infinity
  try {
    return await work()
  } finally {
    occupiedUntil = Date.now()
  }
}

export const isCorruption = (error: unknown) => CORRUPTION_ERROR_PATTERN.test(errorText(error))

export function readDatabaseCorruptionMarker(): CorruptionMarker | undefined {
  try {
    return JSON.parse(String(platform.storage.get(DB_CORRUPTION_MARKER_KEY)))
  } catch {
    return undefined
  }
}

export const clearDatabaseCorruptionMarker = (): void => platform.storage.remove(DB_CORRUPTION_MARKER_KEY)

function recordCorruption(method: Operation, sql: string, message: string): void {
  const now = Date.now()
  const marker = readDatabaseCorruptionMarker() ?? { firstAt: now, lastAt: now, count: 0, samples: [] }
  marker.lastAt = now
  marker.count++
  if (marker.samples.length < MAX_SAMPLES) {
    marker.samples.push({ at: now, method, sqlHead: sql.slice(0, 120), message: message.slice(0, 160) })
  }
  platform.storage.set(DB_CORRUPTION_MARKER_KEY, JSON.stringify(marker))
  console.error('[DB-CORRUPT]', method, marker.count)
  fileLogger.error('DB-CORRUPT', 'SQLite 返回损坏类错误', {
    method,
    message: message.slice(0, 200),
    totalCount: marker.count,
  })
  if (noticeShown) return
  noticeShown = true
  void platform.feedback.ask({
    title: '数据文件异常',
    content:
      '检测到本地数据文件可能已损坏（部分数据读取失败）。\n请完全退出并重新打开应用：应用会自动保留原数据文件并重建数据库，已上传的数据请在登录页重新同步。如需找回未上传的数据，请联系管理员。',
    confirm: '知道了',
    cancel: false,
  })
}

function timeOut(method: Operation, sql: string, startedAt: number): Error {
  const sqlHead = sql.slice(0, 200)
  const message = `SQLite ${method} 超过 ${state.timeoutMs}ms 未返回（已主动失败，避免页面永久卡在加载中）`
  state.timeoutCount++
  state.lastTimeout = { at: new Date().toISOString(), method, ms: Date.now() - startedAt, sqlHead }
  console.error('[SQL-TIMEOUT]', message)
  console.error('[SQL-TIMEOUT]', sqlHead)
  return Object.assign(new Error(message), { __sqliteTimeout: true, sql: sqlHead })
}

async function reportingCorruption<T>(method: Operation, sql: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    if (isCorruption(error)) recordCorruption(method, sql, errorText(error))
    throw error
  }
}

/** The first of success, failure and time-out reaches the caller; what comes later is dropped. */
const guard =
  (method: Operation) =>
  (operation: Call, name: string, ...args: never[]): Promise<unknown> => {
    // Other files are opened only to be examined and mended, which takes its time and finds damage by design.
    if (name !== currentDatabase.name) return operation(name, ...args)
    const sql = STATEMENTS.some((statement) => statement === method) ? String(args[0]) : ''
    const startedAt = Date.now()
    state.totalCalls++
    state.byMethod[method] = (state.byMethod[method] ?? 0) + 1
    return new Promise((resolve, reject) => {
      let timer: ReturnType<typeof setTimeout> | undefined
      function limit(since: number) {
        timer = setTimeout(() => {
          // The answer may have come long ago and only wait for its turn: a stored record would count as lost.
          if (occupiedUntil > since || Date.now() - since > state.timeoutMs + LATE_MS) limit(Date.now())
          else reject(timeOut(method, sql, startedAt))
        }, state.timeoutMs)
      }
      if (state.timeoutMs > 0 && !NO_TIMEOUT_SQL_PATTERN.test(sql)) limit(startedAt)
      reportingCorruption(method, sql, () => operation(name, ...args))
        .then(resolve, reject)
        .finally(() => clearTimeout(timer))
    })
  }

const guards = OPERATIONS.map((method) => ({ method, around: guard(method) }))

export const getSqliteGuardStats = () => ({
  installed: state.installed,
  timeoutMs: state.timeoutMs,
  totalCalls: state.totalCalls,
  timeoutCount: state.timeoutCount,
  byMethod: { ...state.byMethod },
  lastTimeout: state.lastTimeout,
})

interface GuardOptions {
  platform?: Partial<Platform>
  /** 0 lets every call take as long as it likes. */
  timeoutMs?: number
}

/** Before the first call to the database. */
export function installSqliteGuard({ platform: target = platform, timeoutMs }: GuardOptions = {}) {
  if (timeoutMs !== undefined && timeoutMs >= 0) state.timeoutMs = timeoutMs
  const service: Record<Operation, Call> | undefined = target.sqlite
  if (!service) return { installed: false, reason: 'SQLite 服务不存在' }
  if (guardedPlatform === target) {
    return { installed: true, alreadyInstalled: true, timeoutMs: state.timeoutMs }
  }
  const patched = guards
    .filter(({ method, around }) => wrapMethod(service, method, around))
    .map(({ method }) => method)
  guardedPlatform = target
  state.installed = true
  exposeToConsole({ __sqliteGuard: getSqliteGuardStats })
  console.info('[SQLite] 已安装调用保护', patched, state.timeoutMs)
  return { installed: true, patched, timeoutMs: state.timeoutMs }
}
