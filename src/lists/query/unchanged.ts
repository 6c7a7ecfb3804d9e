import { sqlModel } from '@/database/connection'
import { getDataVersion } from '@/database/data-version'
import type { SqlParameters } from '@/database/operations'
import { waitForSqliteReady } from '@/database/ready'
import type { SqlRow } from '@/platform'

const MOST_ANSWERS = 50

const answers = new Map<string, unknown[]>()
let state = ''

async function readState(): Promise<string> {
  const [row] = await sqlModel<{ changes: number }>('SELECT total_changes() AS changes')
  return `${getDataVersion()} ${row?.changes}`
}

/**
 * Reads from the database, or answers what the same statement gave before: that is still right as long as nothing
 * at all was written since.
 */
export async function queryWithCache<T = SqlRow>(sql: string, values: SqlParameters = []): Promise<T[]> {
  await waitForSqliteReady()
  const current = await readState()
  if (current !== state || answers.size > MOST_ANSWERS) answers.clear()
  state = current
  const key = JSON.stringify([sql, values])
  const known = answers.get(key)
  if (known) return known as T[]
  const rows = await sqlModel<T>(sql, values)
  if (state === current) answers.set(key, rows)
  return rows
}
