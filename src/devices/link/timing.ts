export const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

/** Fails with these words when the work takes longer; what it still does then is up to the work. */
export async function withTimeout<Result>(ms: number, work: Promise<Result>, words: string): Promise<Result> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(words)), ms)
  })
  try {
    return await Promise.race([work, late])
  } finally {
    clearTimeout(timer)
  }
}
