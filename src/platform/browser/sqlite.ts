import type { SqliteService } from '../index'
import { createWorkerCaller } from './worker-calls'

/** The database lives in a worker, the only place where a browser hands out files that can be written in place. */
export function createSqlite(): SqliteService {
  const call = createWorkerCaller(
    new Worker(new URL('./sqlite-worker.ts', import.meta.url), { type: 'module' }),
  )
  return {
    open: (name, path) => call('open', name, path),
    close: (name) => call('close', name),
    query: (name, sql, values) => call('query', name, sql, values),
    run: (name, sql, values) => call('run', name, sql, values),
    runMany: (name, sql, valueLists) => call('runMany', name, sql, valueLists),
    exists: (path) => call('exists', path),
    copy: (fromPath, toPath) => call('copy', fromPath, toPath),
    salvage: (fromPath, toPath, structure) => call('salvage', fromPath, toPath, structure),
    remove: (path) => call('remove', path),
    saveToDocuments: (path, documentPath) => call('saveToDocuments', path, documentPath),
  }
}
