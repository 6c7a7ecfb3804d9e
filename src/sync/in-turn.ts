/**
 * Runs uploads and synchronisations one after the other, even if the doctor has left the page that started them. In
 * parallel, a record could be sent twice before its server identifier is stored, and a page downloaded before an upload
 * could undo what it has corrected.
 */
let lastTask: Promise<unknown> = Promise.resolve()
let taskCount = 0

export const isTaskRunning = (): boolean => taskCount > 0

export function runExclusive<Result>(work: () => Promise<Result>): Promise<Result> {
  taskCount++
  const task = lastTask.then(work).finally(() => {
    taskCount--
  })
  lastTask = task.catch(() => {})
  return task
}
