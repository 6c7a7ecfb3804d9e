import type { DetailAnswer, DetailResolver } from './types'

const PRECHECK_TIMEOUT_MS = 3_000

/**
 * Runs a look-up under a time limit, so that a click never hangs behind a long write. Answers nothing when the
 * limit is over; a late answer is dropped.
 */
export function resolveInTime(resolver: DetailResolver, certNum: string): Promise<DetailAnswer | undefined> {
  return new Promise((resolve, reject) => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const start = () => {
      timer = setTimeout(() => resolve(undefined), PRECHECK_TIMEOUT_MS)
    }
    const stop = () => clearTimeout(timer)
    const asking = async <T>(question: Promise<T>): Promise<T> => {
      stop()
      try {
        return await question
      } finally {
        start()
      }
    }
    start()
    resolver({ certNum, asking }).then(resolve, reject).finally(stop)
  })
}
