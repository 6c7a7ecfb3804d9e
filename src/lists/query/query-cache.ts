/*
 * Keeps the rows of recent queries in memory, by SQL and values. Before each lookup, the
 * database's version is read again, and a new version empties the cache. Callers with the same
 * query share one array, so they mustn't change it.
 */
import { sqlModel } from '@/database/connection'
import { getDataVersion } from '@/database/data-version'
import type { SqlParameters } from '@/database/operations'
import { waitForSqliteReady } from '@/database/ready'
import type { SqlRow } from '@/platform'

const CACHED_QUERY_LIMIT = 50

const cachedRowsByQuery = new Map<string, unknown[]>()
let cachedDatabaseVersion = ''

async function readDatabaseVersion(): Promise<string> {
  const [row] = await sqlModel<{ changes: number }>('SELECT total_changes() AS changes')
  return `${getDataVersion()} ${row?.changes}`
}

/** Runs a query, and caches its rows until anything is written to the database. */
export async function queryWithCache<T = SqlRow>(sql: string, values: SqlParameters = []): Promise<T[]> {
  await waitForSqliteReady()
  const version = await readDatabaseVersion()
  // The size is checked before adding, so the map can reach 51 entries before the next call
  // empties it.
  if (version !== cachedDatabaseVersion || cachedRowsByQuery.size > CACHED_QUERY_LIMIT)
    cachedRowsByQuery.clear()
  cachedDatabaseVersion = version
  const key = JSON.stringify([sql, values])
  const cachedResult = cachedRowsByQuery.get(key)
  if (cachedResult) return cachedResult as T[]
  const rows = await sqlModel<T>(sql, values)
  // Another call may have found a newer version meanwhile. These rows may then be outdated, so
  // they aren't cached.
  if (cachedDatabaseVersion === version) cachedRowsByQuery.set(key, rows)
  return rows
}
