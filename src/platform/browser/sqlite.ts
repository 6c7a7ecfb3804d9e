/*
 * Forwards each database call by name to a worker, whose reply settles the caller's promise.
 */
import type { SqliteService } from '../index'
import { createWorkerCaller } from './worker-calls'

/** Runs the database in a worker, because browsers let only workers change files in place. */
export function createSqlite(): SqliteService {
  // Each call of createSqlite starts another worker with its own map of open databases, so a name
  // opened through one service is unknown to another.
  const callWorker = createWorkerCaller(
    new Worker(new URL('./sqlite-worker.ts', import.meta.url), { type: 'module' }),
  )
  // The worker looks methods up by these texts. A name that its service lacks would resolve with
  // undefined instead of failing.
  return {
    open: (name, path) => callWorker('open', name, path),
    close: (name) => callWorker('close', name),
    query: (name, sql, values) => callWorker('query', name, sql, values),
    run: (name, sql, values) => callWorker('run', name, sql, values),
    runMany: (name, sql, valueLists) => callWorker('runMany', name, sql, valueLists),
    exists: (path) => callWorker('exists', path),
    copy: (fromPath, toPath) => callWorker('copy', fromPath, toPath),
    salvage: (fromPath, toPath, structure) => callWorker('salvage', fromPath, toPath, structure),
    remove: (path) => callWorker('remove', path),
    saveToDocuments: (path, documentPath) => callWorker('saveToDocuments', path, documentPath),
  }
}
