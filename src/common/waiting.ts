import { platform, type WaitingBox } from '@/platform'

/** Sooner than a waiting box is taken for one that was forgotten. */
const RENEWAL_MS = 10_000

/** Covers the screen for as long as the work takes, and no longer, however it ends. */
export async function waitWhile<Result>(
  title: string,
  work: (box: Pick<WaitingBox, 'title'>) => Promise<Result>,
): Promise<Result> {
  let shown = title
  const box = platform.feedback.wait(title)
  const renewal = setInterval(() => box.title(shown), RENEWAL_MS)
  try {
    return await work({
      title(text) {
        shown = text
        box.title(text)
      },
    })
  } finally {
    clearInterval(renewal)
    box.close()
  }
}
