/** What a download has shown of the server's records. */
import { parseTime, today } from '@/common/dates'
import { isBlank, toText } from '@/common/values'
import { businessTables } from '@/database/business-tables'
import { platform } from '@/platform'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { getLookupKeys, isAboutOtherResidents } from './keys'
import type { ServerRow, SyncedTable } from './types'

/**
 * Whether the server has given up a record; nothing while nobody can tell. It shows each doctor their own villages, so
 * only what belongs to a grid that came can be missing.
 */
export type IsDeletedOnServer = (row: Columns) => boolean | undefined

type Columns = Readonly<Partial<Record<'itemId' | 'divisionId' | 'serverData', unknown>>>

/** Where the server has it. A grid that was typed here reaches the server only with the next upload. */
const gridOf = ({ divisionId, serverData }: Columns) =>
  toText(parseRecord(serverData)?.divisionId) || toText(divisionId)

/** The same of a row, in SQL. Some servers send it as a number. */
export const SERVER_GRID_SQL = `CAST(coalesce(nullif(iif(json_valid(serverData), serverData ->> '$.divisionId', ''), ''), divisionId, '') AS TEXT)`

/**
 * To whom a grid came last on this device, whether it was left out for them since, and the day of that download. Several
 * may look after one grid: `all` are those to whom it ever came.
 */
type Doctors = Record<string, { account: string; isOver?: boolean; day?: string; all?: string[] }>

const keyOfDoctors = (table: string) => `doctorsOfGrids_${table}`
const doctorsOf = (table: string) => ({
  ...(platform.storage.get(keyOfDoctors(table)) as Doctors | undefined),
})

/**
 * Notes to whom these grids came. Grids change hands: answers those that came to this doctor before, and to nobody on this
 * device since.
 */
export function saveGridOwners(table: string, account: string, grids: Iterable<string>): string[] {
  const doctors = doctorsOf(table)
  const own = Object.keys(doctors).filter((grid) => doctors[grid]!.account === account)
  const day = today()
  for (const grid of own) doctors[grid] = { ...doctors[grid], account, isOver: true, day }
  for (const grid of grids) {
    const all = new Set([...(doctors[grid]?.all ?? []), account])
    doctors[grid] = { account, day, all: [...all] }
  }
  platform.storage.set(keyOfDoctors(table), doctors)
  return own.filter((grid) => doctors[grid]!.isOver)
}

/** Whether somebody synchronises this device with an own account: no other one has brought all their villages since. */
export const hasDownloadedGrids = (account: string): boolean =>
  Object.keys(businessTables).some((table) =>
    Object.values(doctorsOf(table)).some((grid) => grid.account === account),
  )

/** Whether a colleague looks after a grid by now; nothing while nobody can tell. */
export function isHandedOver(table: string, grid: string): boolean | undefined {
  const own = doctorsOf(table)[grid]
  if (!own?.isOver) return false
  // Of a quiet village some servers list no visit any more, but still the archives.
  const archives = doctorsOf('profile')[grid]
  if (toText(archives?.day) < toText(own.day)) return undefined
  return archives?.account !== own.account || !!archives.isOver
}

/**
 * Of these grids, those whose archives come to this doctor, as far as anybody can tell. Visits without a grid get that of
 * their resident, who may have moved to a colleague.
 */
export function findOwnGrids(account: string, grids: Iterable<string>): Set<string> {
  const doctors = doctorsOf('profile')
  const isOwn = (grid: string) => doctors[grid]?.all?.includes(account)
  const isKnown = Object.keys(doctors).some(isOwn)
  return new Set([...grids].filter((grid) => !grid || !isKnown || isOwn(grid)))
}

export function trackSeenRecords(entry: SyncedTable) {
  const ids = new Set<string>()
  /** How much came of each. */
  const grids = new Map<string, number>()
  /** Whose the record with a key is. */
  const residents = new Map<string, Pick<ServerRow, 'certNumId' | 'residentName'>>()
  const keyOf = (record: ServerRow) => getLookupKeys(entry, record)[0]!.key
  const { day = '' } = entry.linkKey ?? {}
  let oldest = Number.POSITIVE_INFINITY
  let isOver = false
  let isComplete = false
  const isGone: IsDeletedOnServer = (row) => {
    if (ids.has(String(row.itemId))) return false
    return isOver ? isComplete && grids.has(gridOf(row)) : undefined
  }
  return {
    /** The server's identifiers. */
    ids: ids as ReadonlySet<string>,
    grids: grids as ReadonlyMap<string, number>,
    isGone,
    /** Answers whether any of the records came for the first time. */
    add(records: readonly ServerRow[]): boolean {
      const known = residents.size
      for (const record of records) {
        const { certNumId, residentName } = record
        const key = keyOf(record)
        if (!residents.has(key)) residents.set(key, { certNumId, residentName })
        if (!isBlank(record.itemId)) ids.add(String(record.itemId))
        const grid = toText(record.divisionId)
        grids.set(grid, (grids.get(grid) ?? 0) + 1)
        oldest = Math.min(oldest, Number(record[day]) || oldest)
      }
      return residents.size > known
    },
    /** Some servers list only the latest visits, and say nothing about those from before the oldest that came. */
    withoutEarlier: (condition: string): string =>
      Number.isFinite(oldest) ? `${condition} AND ${day} >= ${oldest}` : condition,
    /** The same of a record that was sent. */
    isEarlier: (sent: StoredRecord): boolean => (parseTime(sent[day], 'utc') ?? oldest) < oldest,
    /** Whether the record has the identifier under which another resident's came before, whose place it would take. */
    isMixedUp: (record: ServerRow): boolean =>
      isAboutOtherResidents(residents.get(keyOf(record)) ?? {}, record),
    /**
     * Only a download from the first page on can tell what is missing on the server, and of a grid of which more is
     * missing than came it tells nothing: whoever has moved may bring earlier visits along from a colleague's village.
     */
    end(fromFirstPage: boolean, missing: ReadonlyMap<string, number> = new Map()): void {
      for (const [grid, count] of grids) if ((missing.get(grid) ?? 0) > count) grids.delete(grid)
      isOver = true
      isComplete = fromFirstPage
    },
  }
}
