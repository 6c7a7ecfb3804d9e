/** 10,000 downloaded archives in pages of 100: inserted with the bare statement, and merged into the stored ones. */
import { businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { currentDatabase } from '@/database/operations'
import { platform, type SqlInput } from '@/platform'
import { toProfile } from '@/sync/download/to-rows'
import { mergeSyncRows } from '@/sync/merge/merge-rows'
import type { ServerRow } from '@/sync/merge/types'
import { median } from './middle'

const ROUNDS = 5

const answers = Object.fromEntries(Array.from({ length: 90 }, (_, field) => [`answer${field}`, '无特殊情况']))

/** The archives as the server had them at a time. */
const download = (updateTime: string): ServerRow[][] =>
  Array.from({ length: 100 }, (_, page) =>
    Array.from({ length: 100 }, (_, row) => {
      const number = String(page * 100 + row).padStart(6, '0')
      const certNumId = `330106195203${number}`
      const id = `1734567890123${number}`
      return toProfile({ id, certNumId, residentName: '王秀英', updateTime, ...answers })
    }),
  )

const before = download('2026-05-01 08:00:00')
const after = download('2026-05-02 08:00:00')

async function insertBare(pages: ServerRow[][]): Promise<void> {
  const columns = Object.keys(pages[0]![0]!)
  const insert = `INSERT INTO profile (${columns.join()}) VALUES (${columns.map(() => '?').join()})`
  for (const page of pages) {
    await platform.sqlite.run(currentDatabase.name, 'BEGIN')
    await platform.sqlite.runMany(currentDatabase.name, insert, page.map(Object.values) as SqlInput[][])
    await platform.sqlite.run(currentDatabase.name, 'COMMIT')
  }
}

async function merge(pages: ServerRow[][]): Promise<void> {
  for (const page of pages) await mergeSyncRows(businessTables.profile, page)
}

async function time(write: () => Promise<void>): Promise<number> {
  const start = performance.now()
  await write()
  const elapsed = performance.now() - start
  const [found] = await sqlModel<{ rows: number }>('SELECT count(*) AS rows FROM profile')
  if (found?.rows !== 10_000) throw new Error(`${found?.rows} rows instead of 10,000`)
  return elapsed
}

/** In milliseconds, the middle one of several rounds in turn. Every archive has changed, or none. */
export async function measureMerges(): Promise<{ bare: number; changed: number; unchanged: number }> {
  const bare: number[] = []
  const changed: number[] = []
  const unchanged: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await platform.sqlite.run(currentDatabase.name, 'DELETE FROM profile')
    bare.push(await time(() => insertBare(before)))
    changed.push(await time(() => merge(after)))
    unchanged.push(await time(() => merge(after)))
  }
  await platform.sqlite.run(currentDatabase.name, 'DELETE FROM profile')
  return { bare: median(bare), changed: median(changed), unchanged: median(unchanged) }
}
