/**
 * Lets a page call the functions of a service that runs in a worker. The worker runs the calls in order, one at a time.
 */

interface WorkerCall {
  id: number
  method: string
  args: unknown[]
}

interface CallResult {
  id: number
  result?: unknown
  error?: unknown
}

interface PendingCall {
  resolve(result: unknown): void
  reject(error: unknown): void
}

export function createWorkerCaller(worker: Worker) {
  const pendingCalls = new Map<number, PendingCall>()
  let lastCallId = 0
  let workerError: Error | undefined

  worker.onmessage = ({ data }: MessageEvent<CallResult>) => {
    const pendingCall = pendingCalls.get(data.id)
    pendingCalls.delete(data.id)
    if (data.error) pendingCall?.reject(data.error)
    else pendingCall?.resolve(data.result)
  }
  worker.onerror = ({ message }) => {
    workerError = new Error(`本机数据组件无法运行，请重新打开应用（${message || '未能加载'}）`)
    for (const pendingCall of pendingCalls.values()) pendingCall.reject(workerError)
    pendingCalls.clear()
  }

  return <Result>(method: string, ...args: unknown[]) =>
    new Promise<Result>((resolve, reject) => {
      if (workerError) throw workerError
      const id = ++lastCallId
      worker.postMessage({ id, method, args } satisfies WorkerCall)
      pendingCalls.set(id, { resolve: (result) => resolve(result as Result), reject })
    })
}

/** Runs in the worker, and returns results and errors to the page. */
export function serveWorkerCalls(service: object): void {
  const methods = new Map<string, (...args: unknown[]) => unknown>(Object.entries(service))

  async function runCall({ id, method, args }: WorkerCall): Promise<void> {
    try {
      postMessage({ id, result: await methods.get(method)?.(...args) } satisfies CallResult)
    } catch (error) {
      postMessage({ id, error } satisfies CallResult)
    }
  }

  let lastCall = Promise.resolve()
  addEventListener('message', ({ data }: MessageEvent<WorkerCall>) => {
    lastCall = lastCall.then(() => runCall(data))
  })
}
