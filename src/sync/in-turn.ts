/**
 * Uploads and synchronisations run one after the other, also when the doctor has left the page that started them. A
 * record could be sent a second time before the server has said what it calls it, and a page that was fetched before an
 * upload would bring back what was corrected.
 */
let latest: Promise<unknown> = Promise.resolve()
let underWay = 0

export const isTaskRunning = (): boolean => underWay > 0

export function runExclusive<Result>(work: () => Promise<Result>): Promise<Result> {
  underWay++
  const done = latest.then(work).finally(() => {
    underWay--
  })
  latest = done.catch(() => {})
  return done
}
