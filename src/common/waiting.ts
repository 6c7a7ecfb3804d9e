import { type LoadingMask, platform } from '@/platform'

/** Sooner than a waiting box is taken for one that was forgotten. */
const RENEWAL_MS = 10_000
/** For ten minutes. A request or a statement takes less; what takes longer will never end. */
const RENEWALS_FOR_A_STEP = 60

/**
 * Covers the screen for as long as the work takes, and no longer, however it ends. Work of many steps says each of them in
 * the title.
 */
export async function withLoadingMask<Result>(
  title: string,
  work: (box: Pick<LoadingMask, 'title'>) => Promise<Result>,
): Promise<Result> {
  let shown = title
  let renewals = 0
  const box = platform.feedback.wait(title)
  const renewal = setInterval(() => {
    if (renewals++ < RENEWALS_FOR_A_STEP) box.title(shown)
  }, RENEWAL_MS)
  try {
    return await work({
      title(text) {
        shown = text
        renewals = 0
        box.title(text)
      },
    })
  } finally {
    clearInterval(renewal)
    box.close()
  }
}
