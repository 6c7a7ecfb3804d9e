/**
 * Measures writing 10,000 downloaded archives in pages of 100: inserting them with the SQL statement alone, and merging
 * them into stored ones.
 */
import { businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { currentDatabase } from '@/database/operations'
import { platform, type SqlInput } from '@/platform'
import { toProfileRow } from '@/sync/download/to-rows'
import { mergeSyncRows } from '@/sync/merge/merge-rows'
import type { ServerRow } from '@/sync/merge/types'
import { median } from './median'

const MEASUREMENT_ROUNDS = 5

/**
 * Gives each archive 90 more answers, so that converting and comparing it costs more than a few
 * fields would.
 */
const fillerFields = Object.fromEntries(
  Array.from({ length: 90 }, (_, field) => [`answer${field}`, '无特殊情况']),
)

/** Creates the pages of a download, whose archives the server last changed at `updateTime`. */
const createDownloadPages = (updateTime: string): ServerRow[][] =>
  Array.from({ length: 100 }, (_, page) =>
    Array.from({ length: 100 }, (_, row) => {
      // Page 12, row 34 becomes 001234. The resulting `id` has 19 digits and stays a string,
      // because a JavaScript number couldn't hold it exactly.
      const number = String(page * 100 + row).padStart(6, '0')
      const certNumId = `330106195203${number}`
      const id = `1734567890123${number}`
      return toProfileRow({ id, certNumId, residentName: '王秀英', updateTime, ...fillerFields })
    }),
  )

/**
 * Both downloads contain the same IDs and answers and differ only in `updateTime`. They are
 * converted here, outside the timer.
 */
const originalPages = createDownloadPages('2026-05-01 08:00:00')
const updatedPages = createDownloadPages('2026-05-02 08:00:00')

/**
 * Takes the column names from the first row, so all rows need the same keys in the same order.
 */
async function insertWithSql(pages: ServerRow[][]): Promise<void> {
  const columns = Object.keys(pages[0]![0]!)
  const insertStatement = `INSERT INTO profile (${columns.join()}) VALUES (${columns.map(() => '?').join()})`
  for (const page of pages) {
    await platform.sqlite.run(currentDatabase.name, 'BEGIN')
    await platform.sqlite.runMany(
      currentDatabase.name,
      insertStatement,
      page.map(Object.values) as SqlInput[][],
    )
    await platform.sqlite.run(currentDatabase.name, 'COMMIT')
  }
}

/**
 * Merges one page after another, as each call is awaited.
 */
async function mergePages(pages: ServerRow[][]): Promise<void> {
  for (const page of pages) await mergeSyncRows(businessTables.profile, page)
}

/**
 * The expected count also holds after a merge: one that added the archives again instead of
 * updating them would leave more than 10,000 rows and fail here.
 */
async function measureWrite(write: () => Promise<void>): Promise<number> {
  const start = performance.now()
  await write()
  const elapsed = performance.now() - start
  const [countRow] = await sqlModel<{ rows: number }>('SELECT count(*) AS rows FROM profile')
  if (countRow?.rows !== 10_000) throw new Error(`${countRow?.rows} rows instead of 10,000`)
  return elapsed
}

/**
 * Returns the medians of several rounds, in milliseconds: for inserting, and for merging when all or none of the
 * archives have changed.
 */
export async function measureMerges(): Promise<{ sql: number; changed: number; unchanged: number }> {
  const sqlTimes: number[] = []
  const mergeChangedTimes: number[] = []
  const mergeUnchangedTimes: number[] = []
  // The three steps build on each other. The insert stores the older archives, the first merge
  // finds a newer version of each, and the second gets the same pages again and so finds nothing
  // new. In another order, the names of the results would be wrong.
  for (let round = 0; round < MEASUREMENT_ROUNDS; round++) {
    await platform.sqlite.run(currentDatabase.name, 'DELETE FROM profile')
    sqlTimes.push(await measureWrite(() => insertWithSql(originalPages)))
    mergeChangedTimes.push(await measureWrite(() => mergePages(updatedPages)))
    mergeUnchangedTimes.push(await measureWrite(() => mergePages(updatedPages)))
  }
  // Otherwise the last round's 10,000 archives would stay in the database.
  await platform.sqlite.run(currentDatabase.name, 'DELETE FROM profile')
  return {
    sql: median(sqlTimes),
    changed: median(mergeChangedTimes),
    unchanged: median(mergeUnchangedTimes),
  }
}
