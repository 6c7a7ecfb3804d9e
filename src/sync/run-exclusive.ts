/**
 * Runs uploads and synchronisations one after the other. In parallel, a record could be sent twice before its server
 * identifier is stored, and a synchronisation could overwrite uploaded changes with data that it downloaded before.
 */
let lastTask: Promise<unknown> = Promise.resolve()
let unfinishedTaskCount = 0

export const isExclusiveTaskRunning = (): boolean => unfinishedTaskCount > 0

export function runExclusive<Result>(work: () => Promise<Result>): Promise<Result> {
  unfinishedTaskCount++
  const task = lastTask.then(work).finally(() => {
    unfinishedTaskCount--
  })
  lastTask = task.catch(() => {})
  return task
}
