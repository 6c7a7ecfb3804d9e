import type { DetailResolver, DetailResult } from '@/navigation/way-to-record'

const PRECHECK_TIMEOUT_MS = 3_000

/**
 * Runs a look-up under a time limit, so that a click never hangs behind a long write. Answers nothing when the
 * limit is over; the look-up may then ask no more questions, and a late answer is dropped.
 */
export function resolveWithTimeout(
  resolver: DetailResolver,
  certNum: string,
): Promise<DetailResult | undefined> {
  return new Promise((resolve, reject) => {
    let isOver = false
    let timer: ReturnType<typeof setTimeout> | undefined
    const start = () => {
      timer = setTimeout(() => {
        isOver = true
        resolve(undefined)
      }, PRECHECK_TIMEOUT_MS)
    }
    const ask = async <T>(question: () => Promise<T>): Promise<T> => {
      if (isOver) throw new Error('The time for this look-up is over')
      clearTimeout(timer)
      try {
        return await question()
      } finally {
        start()
      }
    }
    start()
    resolver({ certNum, ask })
      .then(resolve, reject)
      .finally(() => clearTimeout(timer))
  })
}
