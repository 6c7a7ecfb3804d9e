import { type LoadingMask, platform } from '@/platform'

/** The overlay guard closes a loading mask that isn't renewed for 30 seconds. */
const RENEWAL_INTERVAL_MS = 10_000
/** Ten minutes. Work that takes longer for one step is considered stuck, and the overlay guard closes its mask. */
const MAX_RENEWALS_PER_STEP = 60

/** Covers the page with a loading mask until the work ends or fails. The work can update the title at each step. */
export async function withLoadingMask<Result>(
  title: string,
  work: (mask: Pick<LoadingMask, 'title'>) => Promise<Result>,
): Promise<Result> {
  let currentTitle = title
  let renewalCount = 0
  const mask = platform.feedback.wait(title)
  const renewalTimer = setInterval(() => {
    if (renewalCount++ < MAX_RENEWALS_PER_STEP) mask.title(currentTitle)
  }, RENEWAL_INTERVAL_MS)
  try {
    return await work({
      title(text) {
        currentTitle = text
        renewalCount = 0
        mask.title(text)
      },
    })
  } finally {
    clearInterval(renewalTimer)
    mask.close()
  }
}
