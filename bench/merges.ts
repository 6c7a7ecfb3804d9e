/** 10,000 downloaded archives, in pages of 100: the bare insert of the same rows, and the merge into stored ones. */

import { businessTables } from '@/database/business-tables'
import { connection } from '@/database/operations'
import { platform } from '@/platform'
import { toProfile } from '@/sync/download/rows'
import { mergeSyncRows } from '@/sync/merge/merge-rows'
import type { ServerRow } from '@/sync/merge/types'

const ROUNDS = 5
const PAGES = 100
const PAGE_SIZE = 100

const answers = Object.fromEntries(Array.from({ length: 90 }, (_, field) => [`answer${field}`, '无特殊情况']))

/** The archives as they were at that time. */
const download = (updateTime: string): ServerRow[][] =>
  Array.from({ length: PAGES }, (_, page) =>
    Array.from({ length: PAGE_SIZE }, (_, row) => {
      const number = page * PAGE_SIZE + row
      const certNumId = `330106195203${String(number).padStart(6, '0')}`
      return toProfile(
        {
          id: `17345678901${10_000_000 + number}`,
          certNumId,
          residentName: '王秀英',
          updateTime,
          ...answers,
        },
        undefined,
      )
    }),
  )

const stored = download('2026-05-01 08:00:00')
const changed = download('2026-05-02 08:00:00')

async function insertBare(pages: ServerRow[][]): Promise<void> {
  const columns = Object.keys(pages[0]![0]!)
  const insert = `INSERT INTO profile (${columns.join()}) VALUES (${columns.map(() => '?').join()})`
  for (const page of pages) {
    await platform.sqlite.run(connection.name, 'BEGIN')
    await platform.sqlite.runMany(
      connection.name,
      insert,
      page.map((row) => columns.map((column) => row[column])),
    )
    await platform.sqlite.run(connection.name, 'COMMIT')
  }
}

async function merge(pages: ServerRow[][]): Promise<void> {
  for (const page of pages) await mergeSyncRows(businessTables.profile, page)
}

async function time(work: () => Promise<void>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

export async function measureMerges() {
  const result = { bare: [], first: [], changed: [], unchanged: [] } as Record<string, number[]>
  for (let round = 0; round < ROUNDS; round++) {
    await platform.sqlite.run(connection.name, 'DELETE FROM profile')
    result.bare!.push(await time(() => insertBare(stored)))
    await platform.sqlite.run(connection.name, 'DELETE FROM profile')
    result.first!.push(await time(() => merge(stored)))
    result.changed!.push(await time(() => merge(changed)))
    result.unchanged!.push(await time(() => merge(changed)))
  }
  return result
}
