/**
 * Closes loading masks and messages that were forgotten, because the page below doesn't respond to taps. Long work has
 * to renew its mask, as `withLoadingMask` does. Questions stay open until they are answered.
 */
import { maskPersonalData } from '@/common/mask'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { getCurrentPagePath } from '@/navigation/page-stack'
import { type FeedbackService, getToastDuration, platform } from '@/platform'
import { type MethodWrapper, wrapMethod } from '@/platform/wrap-method'
import { repeatWhileVisible } from './repeat-while-visible'

const LOG_TAG = 'OVERLAY-GUARD'
const HARD_TIMEOUT_MS = 30_000
const TOAST_GRACE_MS = 3_000
/**
 * An overlay can stay up to five seconds beyond its limit, because the limit is only tested at
 * these intervals.
 */
const CHECK_INTERVAL_MS = 5_000

const TIMEOUT_MESSAGES = {
  waiting: '遮罩超时未关闭，已自动关闭恢复界面',
  modal: '',
  toast: '带 mask 的 toast 超时未消失，已兜底隐藏',
}
type OverlayKind = keyof typeof TIMEOUT_MESSAGES

/**
 * `since` never changes and tells how long the overlay has been open. Only `renewedAt` decides
 * about the timeout, and it moves forward with each new title, each late check and each return to
 * the application.
 */
interface Overlay {
  kind: OverlayKind
  title: string
  since: number
  renewedAt: number
  /** How long the overlay may stay open without being renewed. */
  limitMs: number
  close(): void
}

/**
 * Keeps the order of opening, so searches from the end find the newest overlay.
 */
const overlays = new Set<Overlay>()
/**
 * Counts closings after a timeout and closings on request alike.
 */
const forceClosedCounts = { waiting: 0, modal: 0, toast: 0 }

const hasTimedOut = ({ renewedAt, limitMs }: Overlay, now: number): boolean => now - renewedAt >= limitMs

/**
 * Returns the same object that is in the set, so that a caller can renew it by changing its
 * fields.
 */
function addOverlay(kind: OverlayKind, title: string, limitMs: number, close = () => {}): Overlay {
  const now = performance.now()
  const overlay = { kind, title, since: now, renewedAt: now, limitMs, close }
  overlays.add(overlay)
  return overlay
}

const trackLoadingMask: MethodWrapper<FeedbackService['wait']> = (wait, title) => {
  const mask = wait(title)
  const overlay = addOverlay('waiting', title, HARD_TIMEOUT_MS, () => mask.close())
  return {
    title(text) {
      // A new title is the sign that the work is still going on, so the 30 seconds start again.
      overlay.title = text
      overlay.renewedAt = performance.now()
      mask.title(text)
    },
    close() {
      // The guard may have closed this mask before. Removing it again then has no effect, but
      // `mask.close()` runs a second time.
      overlays.delete(overlay)
      mask.close()
    },
  }
}

/**
 * The infinite limit is never reached, so a dialog can't time out. `finally` removes it even if
 * the answer is rejected, and passes the result on unchanged.
 */
async function trackDialog<Answer>(title: string, answer: Promise<Answer>): Promise<Answer> {
  const overlay = addOverlay('modal', title, Number.POSITIVE_INFINITY)
  return answer.finally(() => overlays.delete(overlay))
}

function untrackToast(): void {
  for (const overlay of overlays) if (overlay.kind === 'toast') overlays.delete(overlay)
}

const trackToast: MethodWrapper<FeedbackService['toast']> = (toast, options) => {
  // The new message replaces the last one.
  untrackToast()
  toast(options)
  // A message without a mask lets taps through, so it isn't tracked. The previous one has been
  // removed from the set by then in any case.
  if (!options.mask) return
  addOverlay('toast', options.text, getToastDuration(options) + TOAST_GRACE_MS, () =>
    platform.feedback.closeToast(),
  )
}

const untrackAndCloseToast: MethodWrapper<FeedbackService['closeToast']> = (closeToast) => {
  untrackToast()
  closeToast()
}

/**
 * Returns copies with masked titles, oldest first. Changing them doesn't affect the tracked
 * overlays.
 */
export const getOpenOverlays = () =>
  [...overlays].map(({ kind, title, since }) => ({
    kind,
    title: maskPersonalData(title),
    heldMs: Math.round(performance.now() - since),
  }))

/**
 * `kind` only changes what the log details say. The count and the message depend on the kind of
 * the overlay itself.
 */
function forceClose(overlay: Overlay, kind: OverlayKind | 'manual' = overlay.kind): void {
  // Removed before closing, so the overlay is no longer listed even if `close` throws.
  overlays.delete(overlay)
  overlay.close()
  forceClosedCounts[overlay.kind]++
  const heldMs = Math.round(performance.now() - overlay.since)
  const details = { kind, title: maskPersonalData(overlay.title), heldMs, page: getCurrentPagePath() }
  fileLogger.error(LOG_TAG, TIMEOUT_MESSAGES[overlay.kind], details)
}

function closeTimedOutOverlays(lateMs: number): void {
  // Loops over a copy, because `forceClose` removes overlays from the set.
  for (const overlay of [...overlays]) {
    // While the thread is busy, masks can't be renewed, so that time doesn't count.
    overlay.renewedAt += Math.max(0, lateMs)
    // For example, a mask renewed at 20,000 ms is checked at 65,000 ms instead of 45,000 ms. The
    // 20,000 ms of delay move `renewedAt` to 40,000, so its age is 25,000 ms and it stays open.
    if (hasTimedOut(overlay, performance.now())) forceClose(overlay)
  }
}

/** Closes all loading masks and messages at once. Questions stay open, because only an answer can end them. */
export function forceCloseOverlays() {
  // Has to be read before the loop, which removes the overlays that the result describes.
  const openOverlays = getOpenOverlays()
  // If several loading masks are open, all are closed, but the result describes only the newest
  // one.
  const loadingMask = openOverlays.findLast(({ kind }) => kind === 'waiting')
  for (const overlay of [...overlays]) if (overlay.kind !== 'modal') forceClose(overlay, 'manual')
  return {
    closed: loadingMask !== undefined,
    title: loadingMask?.title ?? '',
    heldMs: loadingMask?.heldMs ?? 0,
    toast: openOverlays.some(({ kind }) => kind === 'toast'),
  }
}

export function getOverlayGuardState() {
  const openOverlays = getOpenOverlays()
  // The newest loading mask or question. Toasts are left out here because the result lists them
  // separately.
  const topOverlay = openOverlays.findLast(({ kind }) => kind !== 'toast')
  const toast = openOverlays.find(({ kind }) => kind === 'toast')
  return {
    active: topOverlay !== undefined,
    kind: topOverlay?.kind ?? '',
    title: topOverlay?.title ?? '',
    heldMs: topOverlay?.heldMs ?? 0,
    autoClosed: forceClosedCounts.waiting,
    hardTimeoutMs: HARD_TIMEOUT_MS,
    toast: {
      active: toast !== undefined,
      title: toast?.title ?? '',
      heldMs: toast?.heldMs ?? 0,
      autoHidden: forceClosedCounts.toast,
    },
    覆盖盲区: ['页面自己画的弹窗和选择框', '浏览器自己的窗口（选择文件、选择蓝牙设备）'],
  }
}

/**
 * Has to run after `platform.feedback` is set and before the first overlay opens, because it wraps
 * the methods of the current service and can't see earlier calls.
 */
export function installOverlayGuard(): void {
  const { feedback, runtime } = platform
  wrapMethod(feedback, 'wait', trackLoadingMask)
  wrapMethod(feedback, 'ask', (ask, question) => trackDialog(question.title, ask(question)))
  // Passes on the default title too, so the tracked title and the one given to `choose` are the
  // same.
  wrapMethod(feedback, 'choose', (choose, items, title = '') => trackDialog(title, choose(items, title)))
  wrapMethod(feedback, 'decide', (decide, decision) => trackDialog(decision.title, decide(decision)))
  wrapMethod(feedback, 'toast', trackToast)
  wrapMethod(feedback, 'closeToast', untrackAndCloseToast)
  repeatWhileVisible(CHECK_INTERVAL_MS, closeTimedOutOverlays)
  runtime.onShow(() => {
    // Checks are paused while the application is hidden, and work may not have been able to renew
    // its mask. Each overlay therefore gets its full time again on return.
    for (const overlay of overlays) overlay.renewedAt = performance.now()
  })
  exposeToConsole({ __forceCloseOverlays: forceCloseOverlays, __overlayGuard: getOverlayGuardState })
}
