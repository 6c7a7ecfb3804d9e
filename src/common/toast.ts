import { platform } from '@/platform'

const TOAST_DEDUP_INTERVAL = 2000

let lastToastTime = 0

/**
 * Shows a message, unless the same one appeared within the last two seconds and is still visible. Two parts of the
 * application can report the same error at once.
 */
export function $toast(text: string, kind: 'default' | 'warning' = 'default'): void {
  const now = Date.now()
  // `Math.abs`, because a clock that was set back would suppress the message for hours.
  if (text === platform.feedback.shownToast() && Math.abs(now - lastToastTime) < TOAST_DEDUP_INTERVAL) return
  lastToastTime = now
  platform.feedback.closeToast()
  platform.feedback.toast({ text, tone: kind })
}
