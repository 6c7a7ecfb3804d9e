import type { DetailResolver, DetailResult } from '@/navigation/detail-resolver'

const PRECHECK_TIMEOUT_MS = 3_000

/**
 * Searches for a record with a time limit, because a long write may block the database. When the time is over, returns
 * undefined, and the search can't ask the doctor any more questions.
 */
export function resolveWithTimeout(
  resolver: DetailResolver,
  certNum: string,
): Promise<DetailResult | undefined> {
  return new Promise((resolve, reject) => {
    let hasTimedOut = false
    let timer: ReturnType<typeof setTimeout> | undefined
    const startTimer = () => {
      timer = setTimeout(() => {
        hasTimedOut = true
        resolve(undefined)
      }, PRECHECK_TIMEOUT_MS)
    }
    const askWithPausedTimeout = async <T>(askQuestion: () => Promise<T>): Promise<T> => {
      if (hasTimedOut) throw new Error('The time for this look-up is over')
      clearTimeout(timer)
      try {
        return await askQuestion()
      } finally {
        startTimer()
      }
    }
    startTimer()
    resolver({ certNum, ask: askWithPausedTimeout })
      .then(resolve, reject)
      .finally(() => clearTimeout(timer))
  })
}
