/**
 * If the memory usage keeps growing, the application finally freezes, or the browser closes it with unsaved changes.
 * Before that, this guard asks the doctor to save and restart, but at most twice.
 */
import { createRingBuffer } from '@/common/ring-buffer'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { getCurrentPagePath } from '@/navigation/page-stack'
import { platform } from '@/platform'
import { isAppBusy } from '../app-busy'
import { readJsHeapInfo, toMB } from '../readings'
import { repeatWhileVisible } from '../repeat-while-visible'
import { restartApp } from '../restart'
import {
  evaluateAppMemoryPressure,
  evaluateMemoryTrend,
  getCeilingLimits,
  type MemoryPressureEvaluation,
  type MemoryTrendEntry,
  memoryThresholds,
} from './pressure'

const LOG_TAG = 'MEMORY-GUARD'
const SAMPLE_INTERVAL_MS = 30_000
/**
 * With a sample every 30 seconds, a single peak doesn't lead to a question. The second sample in a
 * row at the same level does.
 */
const REQUIRED_STREAK = 2
const ALERT_COOLDOWN_MS = 600_000
const MAX_ALERTS_PER_RUN = 2
/**
 * At one sample every 30 seconds, 240 entries cover two hours, well above the 45 minutes that
 * `evaluateMemoryTrend` needs for a comparison.
 */
const TREND_MAX = 240
const LEAK_REPORT_COOLDOWN_MS = 7_200_000

const MEMORY_CEILING_KEY = 'appMemoryCeilingMegabytes'
/**
 * Checks both new and stored values. The limits themselves are valid, and NaN fails both
 * comparisons.
 */
const isValidCeiling = (value: unknown): value is number =>
  typeof value === 'number' && value >= 128 && value <= 8_192

type AlertLevel = 'warn' | 'critical'

interface MemorySample extends MemoryPressureEvaluation {
  at: number
  usedMB: number
  limitMB: number
  memoryCeilingMB: number | undefined
  page: string
  alerts: number
}

/**
 * Shared by all functions of this module. `alertedLevels` and `alerts` are never reset, so each
 * level leads to at most one question until the page is loaded again. The two `last…At` times come
 * from `performance.now()`, whereas `last.at` comes from `Date.now()`. A `ceilingMB` of 0 means
 * that there is no ceiling.
 */
const memoryGuardState = {
  ceilingMB: 0,
  samples: 0,
  alerts: 0,
  leakSuspects: 0,
  lastAlertAt: Number.NEGATIVE_INFINITY,
  lastLeakReportAt: Number.NEGATIVE_INFINITY,
  alertedLevels: { warn: false, critical: false },
  streak: { warn: 0, critical: 0 },
  last: undefined as MemorySample | undefined,
}
const memoryTrend = createRingBuffer<MemoryTrendEntry>(TREND_MAX)

/**
 * Without heap data, the level is "unknown" and `usedMB` is 0, so the level has to be checked
 * before the number is used. `alerts` is the count before this sample leads to a question.
 */
function readMemorySample(): MemorySample {
  const heap = readJsHeapInfo()
  return {
    ...evaluateAppMemoryPressure(heap?.usedBytes, memoryGuardState.ceilingMB),
    at: Date.now(),
    usedMB: toMB(heap?.usedBytes ?? 0),
    limitMB: toMB(heap?.limitBytes ?? 0),
    memoryCeilingMB: memoryGuardState.ceilingMB || undefined,
    page: getCurrentPagePath(),
    alerts: memoryGuardState.alerts,
  }
}

const ALERT_TEXTS: Record<AlertLevel, { log: string; title: string; content: (usedMB: number) => string }> = {
  critical: {
    log: '内存告急，已提醒用户重启',
    title: '内存不足，请重启 App',
    content: (usedMB) =>
      `检测到内存即将耗尽${getCeilingNote()}（当前占用约 ${usedMB}MB）。继续使用随时可能卡死或闪退。\n请先保存正在编辑的内容，然后立即重启。`,
  },
  warn: {
    log: '内存占用偏高，已提醒用户重启',
    title: '建议重启 App',
    content: (usedMB) =>
      `检测到应用内存占用偏高${getCeilingNote()}（约 ${usedMB}MB）。长时间使用可能出现卡顿，建议保存当前编辑内容后重启 App。`,
  },
}
/**
 * Called only when a question is built, so the text names the ceiling that applies at that moment.
 */
const getCeilingNote = () =>
  memoryGuardState.ceilingMB ? `（本机按 ${memoryGuardState.ceilingMB}MB 上限判定）` : ''

/**
 * Updates the state before the first `await`. Samples continue while the question is open, and
 * they would otherwise ask it again.
 */
async function suggestRestart(level: AlertLevel, sample: MemorySample): Promise<void> {
  memoryGuardState.alerts++
  memoryGuardState.lastAlertAt = performance.now()
  memoryGuardState.alertedLevels[level] = true
  const { log, title, content } = ALERT_TEXTS[level]
  fileLogger.error(LOG_TAG, log, { alertIndex: memoryGuardState.alerts, ...sample })
  const question = { title, content: content(sample.usedMB), confirm: '立即重启', cancel: '稍后' }
  // The level counts as asked whatever the answer is, and also if `restartApp` returns false
  // because of unsaved changes or full storage.
  if (await platform.feedback.ask(question)) await restartApp(sample)
  else fileLogger.warn(LOG_TAG, '用户选择了稍后重启', { level, usedMB: sample.usedMB })
}

/** Returns why the doctor isn't asked now, or undefined if it is time to ask. */
function getReasonToWait(level: AlertLevel): string | undefined {
  // The first reason that applies is the one that gets logged, so the order of these checks
  // decides what the log says.
  if (memoryGuardState.streak[level] < REQUIRED_STREAK) return '内存压力命中（等待连续采样确认）'
  if (memoryGuardState.alerts >= MAX_ALERTS_PER_RUN) return '内存压力持续，但已达本轮提醒上限（不再打扰用户）'
  if (memoryGuardState.alertedLevels[level]) return '内存压力持续，该等级已提醒过'
  // The cooldown is shared by both levels. If "warn" was asked at minute 5, "critical" can't be
  // asked before minute 15, even if its streak is complete.
  if (performance.now() - memoryGuardState.lastAlertAt < ALERT_COOLDOWN_MS)
    return '内存压力持续，冷却期内不再打扰'
  // The streak keeps growing while the application is busy, so the first high sample after the
  // work can ask at once.
  if (isAppBusy()) return '内存压力持续，正在同步、上传或保存，完成后再提醒'
  return undefined
}

function checkMemoryPressure(sample: MemorySample): void {
  const { level } = sample
  // Leaves both streaks as they are. Together with the check for "ok" below, it also narrows the
  // type to the levels that have a streak.
  if (level === 'unknown') return
  // Only the streak of the current level grows, and the other starts again. After warn, warn,
  // critical, the streaks are 0 and 1, so "critical" still needs another sample. An "ok" sample
  // resets both.
  for (const alertLevel of ['warn', 'critical'] as const)
    memoryGuardState.streak[alertLevel] = alertLevel === level ? memoryGuardState.streak[alertLevel] + 1 : 0
  if (level === 'ok') return
  const reasonToPostponeQuestion = getReasonToWait(level)
  if (reasonToPostponeQuestion) fileLogger.warn(LOG_TAG, reasonToPostponeQuestion, sample)
  else void suggestRestart(level, sample)
}

function checkMemoryTrend(sample: MemorySample): void {
  const suspectedLeak = evaluateMemoryTrend(memoryTrend.last(), sample.at)
  // A leak keeps matching with each new sample, so it is logged at most once in two hours.
  if (!suspectedLeak || performance.now() - memoryGuardState.lastLeakReportAt <= LEAK_REPORT_COOLDOWN_MS)
    return
  memoryGuardState.lastLeakReportAt = performance.now()
  memoryGuardState.leakSuspects++
  const details = { kind: 'leak-suspect', ...suspectedLeak, ...sample }
  fileLogger.warn(LOG_TAG, '疑似内存泄漏：占用持续上涨未回落（建议尽早保存并重启）', details)
}

function takeMemorySample(): void {
  const sample = readMemorySample()
  // Compares the count before it is increased, so that missing memory data is logged once and not
  // every 30 seconds.
  const isFirstSample = memoryGuardState.samples++ === 0
  memoryGuardState.last = sample
  if (sample.level === 'unknown') {
    if (isFirstSample) fileLogger.warn(LOG_TAG, '本机读不到内存信息，内存提醒不可用', sample)
    // Keeps the 0 MB of an unreadable sample out of the trend, where the next real value would
    // look like a huge growth.
    return
  }
  checkMemoryPressure(sample)
  // Has to come before `checkMemoryTrend`, which takes the last entry as the current usage.
  memoryTrend.add({ at: sample.at, usedMB: sample.usedMB, page: sample.page })
  checkMemoryTrend(sample)
}

export function getAppMemoryPressureState() {
  // Copies the state, including its nested objects, so that changes to the result don't reach the
  // guard.
  const { last, ceilingMB, ...counts } = structuredClone(memoryGuardState)
  return {
    ...counts,
    lastLevel: last?.level ?? 'unknown',
    lastDetail: last,
    warnThreshold: memoryThresholds.warn,
    criticalThreshold: memoryThresholds.critical,
    memoryTrend: memoryTrend.last(),
    memoryCeilingMB: ceilingMB,
  }
}

export function getAppMemoryPressureText(): string {
  const { samples, alerts, leakSuspects, last, ceilingMB } = memoryGuardState
  const ceilingText = ceilingMB ? `（按自设上限 ${ceilingMB}MB 判定）` : ''
  const usedText = last?.usedMB || '?'
  return [
    `内存压力守卫：采样 ${samples} 次，提醒 ${alerts} 次，泄漏嫌疑 ${leakSuspects} 次，当前判定 ${last?.level ?? 'unknown'}${ceilingText}`,
    `最近一次：占用 ${usedText}MB(jsHeap) / 设备总量 ?MB(未知) / 剩余 ?MB / JS堆 ${usedText}MB / lowMemory=未知`,
    `命中原因：${last?.reasons.join('；') || '无'}`,
  ].join('\n')
}

/**
 * Takes no new sample, so the returned `lastLevel` may still be based on the removed ceiling until
 * the next one.
 */
function clearMemoryCeiling() {
  memoryGuardState.ceilingMB = 0
  platform.storage.remove(MEMORY_CEILING_KEY)
  fileLogger.warn(LOG_TAG, '已清除自设内存上限（改回按设备真值判定）')
  return getAppMemoryPressureState()
}

/** Makes the warnings appear earlier, for devices that freeze earlier than others. 0 removes the ceiling. */
export function setMemoryCeiling(value: unknown) {
  // Accepts text as well, so "300" from the console becomes 300.
  const requestedCeilingMB = Number(value) || 0
  if (!requestedCeilingMB) return clearMemoryCeiling()
  // A value out of range keeps the previous ceiling, both in the state and in the storage.
  if (!isValidCeiling(requestedCeilingMB)) {
    fileLogger.warn(LOG_TAG, '自设内存上限数值不合理，已忽略', { megabytes: value })
    return getAppMemoryPressureState()
  }
  memoryGuardState.ceilingMB = requestedCeilingMB
  platform.storage.set(MEMORY_CEILING_KEY, requestedCeilingMB)
  const limits = { memoryCeilingMB: requestedCeilingMB, ...getCeilingLimits(requestedCeilingMB) }
  fileLogger.warn(LOG_TAG, '已设置自设内存上限（软上限，仅影响判定与提醒）', limits)
  // Makes the returned state reflect the new ceiling at once. It is a full sample, so it also
  // counts for the streak and the trend, and may ask the question.
  takeMemorySample()
  return getAppMemoryPressureState()
}

export function installAppMemoryPressureGuard(): void {
  const storedCeiling = platform.storage.get(MEMORY_CEILING_KEY)
  // A stored value out of range is ignored but stays in the storage.
  memoryGuardState.ceilingMB = isValidCeiling(storedCeiling) ? storedCeiling : 0
  // The first sample comes after 30 seconds, not at once. The function that stops the sampling
  // isn't kept, so only hiding the application pauses it.
  repeatWhileVisible(SAMPLE_INTERVAL_MS, takeMemorySample)
  exposeToConsole({
    __memoryGuard: getAppMemoryPressureState,
    __memoryGuardText: getAppMemoryPressureText,
    // The wrapper keeps console arguments from being passed on as the reason.
    __memoryGuardRestart: () => restartApp(),
    __memoryGuardSetCeilingMB: setMemoryCeiling,
    __memoryGuardClearCeiling: clearMemoryCeiling,
  })
}
