export const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

/** Throws an error with `message` if the work takes longer. The work itself goes on. */
export async function withTimeout<Result>(
  ms: number,
  work: Promise<Result>,
  message: string,
): Promise<Result> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const whenTimedOut = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), ms)
  })
  try {
    return await Promise.race([work, whenTimedOut])
  } finally {
    clearTimeout(timer)
  }
}
