/**
 * Knows what covers the screen, and takes away what nobody closes: the doctor would see a page that answers no tap.
 * Work that takes long renews its waiting box (`waitWhile` does), and a question waits for its answer.
 */
import { maskPersonalData } from '@/common/mask'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { getCurrentPagePath } from '@/navigation/page-stack'
import { type FeedbackService, getToastDuration, platform } from '@/platform'
import { type MethodWrapper, wrapMethod } from '@/platform/wrap'
import { repeatWhileVisible } from './while-shown'

const TAG = 'OVERLAY-GUARD'
const HARD_TIMEOUT_MS = 30_000
const TOAST_GRACE_MS = 3_000
const CHECK_INTERVAL_MS = 5_000

const FORGOTTEN = {
  waiting: '遮罩超时未关闭，已自动关闭恢复界面',
  modal: '',
  toast: '带 mask 的 toast 超时未消失，已兜底隐藏',
}
type Kind = keyof typeof FORGOTTEN

interface Overlay {
  kind: Kind
  title: string
  since: number
  renewedAt: number
  /** How long it may stand without a sign of life. */
  limitMs: number
  close(): void
}

const overlays = new Set<Overlay>()
const closedCounts = { waiting: 0, modal: 0, toast: 0 }

const isForgotten = ({ renewedAt, limitMs }: Overlay, now: number): boolean => now - renewedAt >= limitMs

function add(kind: Kind, title: string, limitMs: number, close = () => {}): Overlay {
  const now = performance.now()
  const overlay = { kind, title, since: now, renewedAt: now, limitMs, close }
  overlays.add(overlay)
  return overlay
}

const watchWaiting: MethodWrapper<FeedbackService['wait']> = (wait, title) => {
  const box = wait(title)
  const overlay = add('waiting', title, HARD_TIMEOUT_MS, () => box.close())
  return {
    title(text) {
      overlay.title = text
      overlay.renewedAt = performance.now()
      box.title(text)
    },
    close() {
      overlays.delete(overlay)
      box.close()
    },
  }
}

async function untilAnswered<Answer>(title: string, answer: Promise<Answer>): Promise<Answer> {
  const overlay = add('modal', title, Number.POSITIVE_INFINITY)
  return answer.finally(() => overlays.delete(overlay))
}

function forgetToast(): void {
  for (const overlay of overlays) if (overlay.kind === 'toast') overlays.delete(overlay)
}

const watchToast: MethodWrapper<FeedbackService['toast']> = (toast, options) => {
  // It takes the place of the one before.
  forgetToast()
  toast(options)
  if (!options.mask) return
  add('toast', options.text, getToastDuration(options) + TOAST_GRACE_MS, () => platform.feedback.closeToast())
}

const watchToastEnd: MethodWrapper<FeedbackService['closeToast']> = (closeToast) => {
  forgetToast()
  closeToast()
}

export const getOpenOverlays = () =>
  [...overlays].map(({ kind, title, since }) => ({
    kind,
    title: maskPersonalData(title),
    heldMs: Math.round(performance.now() - since),
  }))

function closeByForce(overlay: Overlay, kind: Kind | 'manual' = overlay.kind): void {
  overlays.delete(overlay)
  overlay.close()
  closedCounts[overlay.kind]++
  const heldMs = Math.round(performance.now() - overlay.since)
  const details = { kind, title: maskPersonalData(overlay.title), heldMs, page: getCurrentPagePath() }
  fileLogger.error(TAG, FORGOTTEN[overlay.kind], details)
}

function check(lateMs: number): void {
  for (const overlay of [...overlays]) {
    // While the thread was busy, nobody could renew anything.
    overlay.renewedAt += Math.max(0, lateMs)
    if (isForgotten(overlay, performance.now())) closeByForce(overlay)
  }
}

/** For whoever can't wait. Questions stay: only an answer ends them. */
export function forceCloseOverlays() {
  const open = getOpenOverlays()
  const waiting = open.findLast(({ kind }) => kind === 'waiting')
  for (const overlay of [...overlays]) if (overlay.kind !== 'modal') closeByForce(overlay, 'manual')
  return {
    closed: waiting !== undefined,
    title: waiting?.title ?? '',
    heldMs: waiting?.heldMs ?? 0,
    toast: open.some(({ kind }) => kind === 'toast'),
  }
}

export function getOverlayGuardState() {
  const open = getOpenOverlays()
  const top = open.findLast(({ kind }) => kind !== 'toast')
  const toast = open.find(({ kind }) => kind === 'toast')
  return {
    active: top !== undefined,
    kind: top?.kind ?? '',
    title: top?.title ?? '',
    heldMs: top?.heldMs ?? 0,
    autoClosed: closedCounts.waiting,
    hardTimeoutMs: HARD_TIMEOUT_MS,
    toast: {
      active: toast !== undefined,
      title: toast?.title ?? '',
      heldMs: toast?.heldMs ?? 0,
      autoHidden: closedCounts.toast,
    },
    覆盖盲区: ['页面自己画的弹窗和选择框', '浏览器自己的窗口（选择文件、选择蓝牙设备）'],
  }
}

export function installOverlayGuard(): void {
  const { feedback, runtime } = platform
  wrapMethod(feedback, 'wait', watchWaiting)
  wrapMethod(feedback, 'ask', (ask, question) => untilAnswered(question.title, ask(question)))
  wrapMethod(feedback, 'choose', (choose, items, title = '') => untilAnswered(title, choose(items, title)))
  wrapMethod(feedback, 'decide', (decide, decision) => untilAnswered(decision.title, decide(decision)))
  wrapMethod(feedback, 'toast', watchToast)
  wrapMethod(feedback, 'closeToast', watchToastEnd)
  repeatWhileVisible(CHECK_INTERVAL_MS, check)
  runtime.onShow(() => {
    for (const overlay of overlays) overlay.renewedAt = performance.now()
  })
  exposeToConsole({ __forceCloseOverlays: forceCloseOverlays, __overlayGuard: getOverlayGuardState })
}
