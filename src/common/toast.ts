import { platform } from '@/platform'

const TOAST_DEDUP_INTERVAL = 2000

let lastTime = 0

/** The application's own message. Two parts that report the same thing at once give one message. */
export function $toast(text: string, kind: 'default' | 'warning' = 'default'): void {
  const now = Date.now()
  // A clock that was set back must not keep a message from the doctor for hours.
  if (text === platform.feedback.shownToast() && Math.abs(now - lastTime) < TOAST_DEDUP_INTERVAL) return
  lastTime = now
  platform.feedback.closeToast()
  platform.feedback.toast({ text, tone: kind })
}
