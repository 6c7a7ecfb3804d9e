/** Calls of a service that lives in a worker. They are answered one after the other, in the order they came. */

interface Call {
  id: number
  method: string
  args: unknown[]
}

interface Answer {
  id: number
  result?: unknown
  error?: unknown
}

interface Waiting {
  resolve(result: unknown): void
  reject(error: unknown): void
}

export function createWorkerCaller(worker: Worker) {
  const waiting = new Map<number, Waiting>()
  let lastId = 0
  let broken: Error | undefined

  worker.onmessage = ({ data }: MessageEvent<Answer>) => {
    const caller = waiting.get(data.id)
    waiting.delete(data.id)
    if (data.error) caller?.reject(data.error)
    else caller?.resolve(data.result)
  }
  worker.onerror = ({ message }) => {
    broken = new Error(`本机数据组件无法运行，请重新打开应用（${message || '未能加载'}）`)
    for (const caller of waiting.values()) caller.reject(broken)
    waiting.clear()
  }

  return <Result>(method: string, ...args: unknown[]) =>
    new Promise<Result>((resolve, reject) => {
      if (broken) throw broken
      const id = ++lastId
      worker.postMessage({ id, method, args } satisfies Call)
      waiting.set(id, { resolve: (result) => resolve(result as Result), reject })
    })
}

/** The worker's side. An error crosses over as an error with its message. */
export function serveWorkerCalls(service: object): void {
  const functions = new Map<string, (...args: unknown[]) => unknown>(Object.entries(service))

  async function answer({ id, method, args }: Call): Promise<void> {
    try {
      postMessage({ id, result: await functions.get(method)?.(...args) } satisfies Answer)
    } catch (error) {
      postMessage({ id, error } satisfies Answer)
    }
  }

  let lastAnswer = Promise.resolve()
  addEventListener('message', ({ data }: MessageEvent<Call>) => {
    lastAnswer = lastAnswer.then(() => answer(data))
  })
}
