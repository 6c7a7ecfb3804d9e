/** The first page of a list of 200,000 visits: its statements alone, and as the list reads it. */
import { addModel, sqlModel } from '@/database/connection'
import { connection } from '@/database/operations'
import { platform, type SqlInput } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { type VisitFilters, visitFilters } from '@/visits/list/filters'
import { readVisits } from '@/visits/list/rows'
import { middle } from './middle'

const RESIDENTS = 5_000
const VISITS = 40
const CHUNK = 500
const QUARTER_MS = 91 * 86_400_000
const ROUNDS = 7

async function fillVisits(): Promise<void> {
  await platform.sqlite.run(connection.name, 'DELETE FROM followUp')
  const now = Date.now()
  for (let visit = VISITS; visit > 0; visit--) {
    for (let first = 0; first < RESIDENTS; first += CHUNK) {
      const rows = Array.from({ length: CHUNK }, (_, row) => {
        const resident = first + row
        // Spread over a quarter, so that some have had their visit of the current one.
        const followupDate = now - visit * QUARTER_MS + Math.floor((resident / RESIDENTS) * QUARTER_MS)
        return {
          residentName: `王秀英${resident}`,
          certNumId: `330106195203${String(resident).padStart(6, '0')}`,
          followupDate,
          nextFlupDate: followupDate + QUARTER_MS,
          lastTime: followupDate,
          compeleteRate: '100',
          uploadStatus: '已上传',
          is_deleted: 0,
          type: 1,
          data: JSON.stringify({ specPopClass: '05', text: '一般情况良好，按时服药。'.repeat(60) }),
        }
      })
      await addModel('followUp', rows)
    }
  }
}

/** Without a write in between, the list would answer from memory. */
const touch = () =>
  platform.sqlite.run(
    connection.name,
    'UPDATE followUp SET reason = NULL WHERE id = (SELECT min(id) FROM followUp)',
  )

const readFirstPage = (filters: VisitFilters) =>
  readVisits(recordKinds.hypertension, filters, { number: 1, size: 20 })

/** What the list asks the database for. */
async function recordStatements(
  filters: VisitFilters,
): Promise<[sql: string, values: readonly SqlInput[]][]> {
  const { sqlite } = platform
  const { query } = sqlite
  const statements: [string, readonly SqlInput[]][] = []
  sqlite.query = (name, sql, values = []) => {
    if (sql.includes('followUp')) statements.push([sql, values])
    return query(name, sql, values)
  }
  await touch()
  await readFirstPage(filters)
  sqlite.query = query
  return statements
}

async function time(work: () => Promise<unknown>): Promise<number> {
  await touch()
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** In milliseconds, the middle one of several rounds in turn. */
async function measure(filters: VisitFilters): Promise<{ bare: number; list: number }> {
  const statements = await recordStatements(filters)
  const bare: number[] = []
  const list: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    bare.push(await time(() => Promise.all(statements.map(([sql, values]) => sqlModel(sql, values)))))
    list.push(await time(() => readFirstPage(filters)))
  }
  return { bare: middle(bare), list: middle(list) }
}

const asked = {
  'no filter': {},
  '未随访-本季度': { quarterComplete: '2' },
  'part of an ID number': { searchText: '3301061952' },
} satisfies Record<string, Partial<VisitFilters>>

export async function measureFirstPages(): Promise<Record<string, { bare: number; list: number }>> {
  await fillVisits()
  const times: Record<string, { bare: number; list: number }> = {}
  for (const [name, filters] of Object.entries(asked))
    times[name] = await measure({ ...visitFilters, ...filters })
  return times
}
