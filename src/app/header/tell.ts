import { platform } from '@/platform'

/** Says what came of a tap, and takes no other one for the moment. */
export const showBlockingToast = (text: string): void =>
  platform.feedback.toast({ text, duration: 1500, mask: true })
