/**
 * Guards the calls to the database service. A call that never returns fails after a timeout, so that its page doesn't
 * stay in the loading state. Errors that mean a damaged file are recorded, and reported to the doctor once.
 */
import { errorText } from '@/common/errors'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { type Platform, platform } from '@/platform'
import { wrapMethod } from '@/platform/wrap-method'
import { currentDatabase } from '../operations'

const DEFAULT_TIMEOUT_MS = 20_000
/** If a timer is late by more than this, the device was asleep or the thread was busy. */
const MAX_TIMER_DELAY_MS = 1_000
/** Statements without a timeout, because they take longer the larger the file is. */
const NO_TIMEOUT_SQL_PATTERN = /^\s*(VACUUM|PRAGMA|CREATE INDEX)\b/i
const CORRUPTION_ERROR_PATTERN = /malformed|not\s+a\s+database|disk\s+(io|i\/o|image)/i
const DB_CORRUPTION_MARKER_KEY = '__db_corruption_detected__'
const MAX_ERROR_SAMPLES = 5

const STATEMENT_METHODS = ['query', 'run', 'runMany'] as const
const GUARDED_METHODS = [...STATEMENT_METHODS, 'open', 'close'] as const
type GuardedMethod = (typeof GUARDED_METHODS)[number]
type DatabaseMethod = (name: string, ...args: never[]) => Promise<unknown>

interface CorruptionMarker {
  firstAt: number
  lastAt: number
  /** Number of errors since the file was last checked. */
  count: number
  samples: { at: number; method: GuardedMethod; sqlHead: string; message: string }[]
}

interface LastTimeout {
  at: string
  method: GuardedMethod
  ms: number
  sqlHead: string
}

const guardState = {
  installed: false,
  timeoutMs: DEFAULT_TIMEOUT_MS,
  totalCalls: 0,
  timeoutCount: 0,
  lastTimeout: undefined as LastTimeout | undefined,
  byMethod: {} as Partial<Record<GuardedMethod, number>>,
}
let guardedPlatform: Partial<Platform> | undefined
let wasCorruptionReported = false
let databaseBusyUntil = 0

/** Suspends the timeouts of all calls while `work` blocks the database, for example to compact it. */
export async function runWithoutTimeouts<T>(work: () => Promise<T>): Promise<T> {
  databaseBusyUntil = Infinity
  try {
    return await work()
  } finally {
    databaseBusyUntil = Date.now()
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

function recordCorruption(method: GuardedMethod, sql: string, message: string): void {
  const now = Date.now()
  const marker = readDatabaseCorruptionMarker() ?? { firstAt: now, lastAt: now, count: 0, samples: [] }
  marker.lastAt = now
  marker.count++
  if (marker.samples.length < MAX_ERROR_SAMPLES) {
    marker.samples.push({ at: now, method, sqlHead: sql.slice(0, 120), message: message.slice(0, 160) })
  }
  platform.storage.set(DB_CORRUPTION_MARKER_KEY, JSON.stringify(marker))
  console.error('[DB-CORRUPT]', method, marker.count)
  fileLogger.error('DB-CORRUPT', 'SQLite 返回损坏类错误', {
    method,
    message: message.slice(0, 200),
    totalCount: marker.count,
  })
  if (wasCorruptionReported) return
  wasCorruptionReported = true
  void platform.feedback.ask({
    title: '数据文件异常',
    content:
      '检测到本地数据文件可能已损坏（部分数据读取失败）。\n请完全退出并重新打开应用：应用会自动保留原数据文件并重建数据库，已上传的数据请在登录页重新同步。如需找回未上传的数据，请联系管理员。',
    confirm: '知道了',
    cancel: false,
  })
}

function createTimeoutError(method: GuardedMethod, sql: string, startedAt: number): Error {
  const sqlHead = sql.slice(0, 200)
  const message = `SQLite ${method} 超过 ${guardState.timeoutMs}ms 未返回（已主动失败，避免页面永久卡在加载中）`
  guardState.timeoutCount++
  guardState.lastTimeout = { at: new Date().toISOString(), method, ms: Date.now() - startedAt, sqlHead }
  console.error('[SQL-TIMEOUT]', message)
  console.error('[SQL-TIMEOUT]', sqlHead)
  return Object.assign(new Error(message), { __sqliteTimeout: true, sql: sqlHead })
}

async function withCorruptionReport<T>(
  method: GuardedMethod,
  sql: string,
  work: () => Promise<T>,
): Promise<T> {
  try {
    return await work()
  } catch (error) {
    if (isCorruption(error)) recordCorruption(method, sql, errorText(error))
    throw error
  }
}

/** Creates the wrapper of a method. It passes on the result, the error or the timeout, whichever comes first. */
const createGuardWrapper =
  (method: GuardedMethod) =>
  (originalMethod: DatabaseMethod, databaseName: string, ...args: never[]): Promise<unknown> => {
    // Doesn't guard other files. These are only opened for examination and repair, which take long and expect damage.
    if (databaseName !== currentDatabase.name) return originalMethod(databaseName, ...args)
    const sql = STATEMENT_METHODS.some((statement) => statement === method) ? String(args[0]) : ''
    const startedAt = Date.now()
    guardState.totalCalls++
    guardState.byMethod[method] = (guardState.byMethod[method] ?? 0) + 1
    return new Promise((resolve, reject) => {
      let timer: ReturnType<typeof setTimeout> | undefined
      function startTimer(since: number) {
        timer = setTimeout(() => {
          // Waits again if the database or the thread was busy: the result may be there already, and failing would
          // report a stored record as lost.
          if (databaseBusyUntil > since || Date.now() - since > guardState.timeoutMs + MAX_TIMER_DELAY_MS)
            startTimer(Date.now())
          else reject(createTimeoutError(method, sql, startedAt))
        }, guardState.timeoutMs)
      }
      if (guardState.timeoutMs > 0 && !NO_TIMEOUT_SQL_PATTERN.test(sql)) startTimer(startedAt)
      withCorruptionReport(method, sql, () => originalMethod(databaseName, ...args))
        .then(resolve, reject)
        .finally(() => clearTimeout(timer))
    })
  }

const guardWrappers = GUARDED_METHODS.map((method) => ({ method, wrapper: createGuardWrapper(method) }))

export const getSqliteGuardStats = () => ({
  installed: guardState.installed,
  timeoutMs: guardState.timeoutMs,
  totalCalls: guardState.totalCalls,
  timeoutCount: guardState.timeoutCount,
  byMethod: { ...guardState.byMethod },
  lastTimeout: guardState.lastTimeout,
})

interface GuardOptions {
  platform?: Partial<Platform>
  /** 0 switches the timeout off. */
  timeoutMs?: number
}

/** Call it before the first call to the database. */
export function installSqliteGuard({ platform: target = platform, timeoutMs }: GuardOptions = {}) {
  if (timeoutMs !== undefined && timeoutMs >= 0) guardState.timeoutMs = timeoutMs
  const sqliteService: Record<GuardedMethod, DatabaseMethod> | undefined = target.sqlite
  if (!sqliteService) return { installed: false, reason: 'SQLite 服务不存在' }
  if (guardedPlatform === target) {
    return { installed: true, alreadyInstalled: true, timeoutMs: guardState.timeoutMs }
  }
  const patchedMethods = guardWrappers
    .filter(({ method, wrapper }) => wrapMethod(sqliteService, method, wrapper))
    .map(({ method }) => method)
  guardedPlatform = target
  guardState.installed = true
  exposeToConsole({ __sqliteGuard: getSqliteGuardStats })
  console.info('[SQLite] 已安装调用保护', patchedMethods, guardState.timeoutMs)
  return { installed: true, patched: patchedMethods, timeoutMs: guardState.timeoutMs }
}
