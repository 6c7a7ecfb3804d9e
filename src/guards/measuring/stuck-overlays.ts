/**
 * Reports why a page scrolls but doesn't respond to taps: an overlay has covered it for too long, or storage accesses
 * have blocked the thread. `overlays.ts` later closes a forgotten loading mask, but never a question.
 */
import { exposeToConsole } from '@/logging/debug-hooks'
import { getOpenOverlays } from '../overlays'
import { getStorageStats, rollStorageWindow } from './storage-load'

const STUCK_LOADING_MS = 10_000
const REPORT_COOLDOWN_MS = 30_000

/**
 * Minus infinity lets the first report pass the cooldown, even while `performance.now()` is still
 * below 30,000.
 */
const NEVER_REPORTED = Number.NEGATIVE_INFINITY

/**
 * Each kind has its own limit, cooldown and count, so reporting a question doesn't delay the
 * report of a loading mask.
 */
const overlayChecks = {
  waiting: {
    stuckAfterMs: STUCK_LOADING_MS,
    reportedAt: NEVER_REPORTED,
    reports: 0,
    complaint: (seconds: number, title: string) =>
      `[Freeze] loading 遮罩已持续 ${seconds}s 未关闭（遮罩挡住点击，但挡不住滚动，表现为“能滑不能点”） title="${title}"。排查：1. 调用方的每条路径是否都关闭了遮罩；2. 是否有长时间的同步任务占用脚本线程，使关闭无法执行`,
  },
  modal: {
    stuckAfterMs: 6 * STUCK_LOADING_MS,
    reportedAt: NEVER_REPORTED,
    reports: 0,
    complaint: (seconds: number, title: string) =>
      `[Freeze] 原生弹窗已存在 ${seconds}s，确认回调可能未触发 title="${title}"`,
  },
}
/**
 * A `Date.now()` time, unlike the `performance.now()` times in this module. 0 means that no touch
 * has been recorded.
 */
let lastTouchAt = 0

/**
 * Finds the oldest open overlay of the kind, because `getOpenOverlays` keeps the order of opening.
 */
const findOpenOverlay = (kind: keyof typeof overlayChecks) =>
  getOpenOverlays().find((overlay) => overlay.kind === kind)

export function checkStuckOverlays(): void {
  const now = performance.now()
  for (const kind of ['waiting', 'modal'] as const) {
    const check = overlayChecks[kind]
    const overlay = findOpenOverlay(kind)
    // Once a check finds no overlay of the kind, its cooldown ends. The next overlay is then
    // reported after its own 10 or 60 seconds, even if the last report was more recent than 30
    // seconds.
    if (!overlay) check.reportedAt = NEVER_REPORTED
    else if (overlay.heldMs >= check.stuckAfterMs && now - check.reportedAt > REPORT_COOLDOWN_MS) {
      check.reportedAt = now
      check.reports++
      // `heldMs` counts from the opening, not from the last renewal, so a mask that long work
      // keeps renewing is reported too.
      const seconds = Math.floor(overlay.heldMs / 1_000)
      console.error(check.complaint(seconds, overlay.title), { stuckCount: check.reports })
    }
  }
}

export function getDiagnostics() {
  rollStorageWindow()
  const loadingOverlay = findOpenOverlay('waiting')
  const dialogOverlay = findOpenOverlay('modal')
  return {
    结论提示:
      loadingOverlay || dialogOverlay
        ? '当前存在遮罩/弹窗：若此时点不动，属于 B 类（事件被挡住），与主线程和日志无关'
        : '当前无遮罩残留。若仍点不动，看 __stall()：有记录=A类(主线程忙)，无记录=查遮罩/原生/webview',
    最近一次触摸: lastTouchAt ? `${Math.round((Date.now() - lastTouchAt) / 1_000)}s 前` : '未记录',
    遮罩: { loading: loadingOverlay ?? '未开启', modal: dialogOverlay ?? '未开启' },
    同步存储: getStorageStats(),
    累计告警: {
      stuckLoadingReports: overlayChecks.waiting.reports,
      stuckModalReports: overlayChecks.modal.reports,
    },
    说明: '长时间高于每秒 50ms，说明除日志外还有大的数据在同步读写（A 类停顿的来源之一）。判断时看“上次压力告警”，它是那一秒的排名；累计排名含启动时的一次性读取，不代表当前负载。',
  }
}

/** Returns the function that stops the tracking. */
export function trackLastTouch(): () => void {
  const updateLastTouch = () => {
    lastTouchAt = Date.now()
  }
  // Capturing on the window records the touch even if an element below stops the event.
  addEventListener('pointerdown', updateLastTouch, { capture: true, passive: true })
  // The browser finds a listener by its type, function and `capture` flag, so without the flag
  // this one would stay.
  return () => removeEventListener('pointerdown', updateLastTouch, { capture: true })
}

exposeToConsole({
  __diag() {
    const diagnostics = getDiagnostics()
    console.log(diagnostics)
    return diagnostics
  },
})
