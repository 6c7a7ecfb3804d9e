import { platform } from '@/platform'

/** Shows the result of a tap. Further taps are ignored until the message disappears. */
export const showBlockingToast = (text: string): void =>
  platform.feedback.toast({ text, duration: 1500, mask: true })
