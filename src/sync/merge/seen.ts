/** Keeps track of what a download returns, and of the accounts that receive each grid. */
import { parseTime, today } from '@/common/dates'
import { isBlank, toText } from '@/common/values'
import { businessTables } from '@/database/business-tables'
import { platform } from '@/platform'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { getLookupKeys, isAboutOtherResidents } from './keys'
import type { ServerRow, SyncedTable } from './types'

/**
 * Whether the server has deleted a record, or undefined before the last page. The server only returns the doctor's own
 * grids, so records in other grids never count as deleted.
 */
export type IsDeletedOnServer = (row: GridColumns) => boolean | undefined

type GridColumns = Readonly<Partial<Record<'itemId' | 'divisionId' | 'serverData', unknown>>>

/** Returns the grid that the server has for a row, without unsent changes. */
const getServerGrid = ({ divisionId, serverData }: GridColumns) =>
  toText(parseRecord(serverData)?.divisionId) || toText(divisionId)

/** SQL version of `getServerGrid`. Some servers send the grid as a number. */
export const SERVER_GRID_SQL = `CAST(coalesce(nullif(iif(json_valid(serverData), serverData ->> '$.divisionId', ''), ''), divisionId, '') AS TEXT)`

/**
 * The account that received each grid last on this device, and the day of its last download. `isOver` is set if that
 * download left out the grid. `all` lists every account that has ever received it.
 */
type GridOwners = Record<string, { account: string; isOver?: boolean; day?: string; all?: string[] }>

const getStorageKey = (table: string) => `doctorsOfGrids_${table}`
const readGridOwners = (table: string) => ({
  ...(platform.storage.get(getStorageKey(table)) as GridOwners | undefined),
})

/**
 * Saves that an account has received these grids. Returns the grids that it was the last to receive, but that are
 * missing now: a colleague may look after them.
 */
export function saveGridOwners(table: string, account: string, grids: Iterable<string>): string[] {
  const gridOwners = readGridOwners(table)
  const ownGrids = Object.keys(gridOwners).filter((grid) => gridOwners[grid]!.account === account)
  const downloadDay = today()
  for (const grid of ownGrids)
    gridOwners[grid] = { ...gridOwners[grid], account, isOver: true, day: downloadDay }
  for (const grid of grids) {
    const accounts = new Set([...(gridOwners[grid]?.all ?? []), account])
    gridOwners[grid] = { account, day: downloadDay, all: [...accounts] }
  }
  platform.storage.set(getStorageKey(table), gridOwners)
  return ownGrids.filter((grid) => gridOwners[grid]!.isOver)
}

/** Whether this account was the last one on this device to download any of its grids. */
export const hasDownloadedGrids = (account: string): boolean =>
  Object.keys(businessTables).some((table) =>
    Object.values(readGridOwners(table)).some((grid) => grid.account === account),
  )

/** Whether a colleague looks after the grid now, or undefined if only a download of the archives can show it. */
export function isHandedOver(table: string, grid: string): boolean | undefined {
  const owner = readGridOwners(table)[grid]
  if (!owner?.isOver) return false
  // If a grid has no recent visits, some servers leave out its visits, but not its archives.
  const archiveOwner = readGridOwners('profile')[grid]
  if (toText(archiveOwner?.day) < toText(owner.day)) return undefined
  return archiveOwner?.account !== owner.account || !!archiveOwner.isOver
}

/**
 * Returns the grids whose archives the account has received, or all if it has received none. A visit without a grid gets
 * the one of its resident, who may have moved to a colleague.
 */
export function findOwnGrids(account: string, grids: Iterable<string>): Set<string> {
  const gridOwners = readGridOwners('profile')
  const isOwn = (grid: string) => gridOwners[grid]?.all?.includes(account)
  const hasDownloadedArchives = Object.keys(gridOwners).some(isOwn)
  return new Set([...grids].filter((grid) => !grid || !hasDownloadedArchives || isOwn(grid)))
}

export function trackSeenRecords(entry: SyncedTable) {
  const ids = new Set<string>()
  /** The number of records per grid. */
  const grids = new Map<string, number>()
  /** The resident of each record, by lookup key. */
  const residents = new Map<string, Pick<ServerRow, 'certNumId' | 'residentName'>>()
  const getKey = (record: ServerRow) => getLookupKeys(entry, record)[0]!.key
  const { day: dayColumn = '' } = entry.linkKey ?? {}
  let oldestDay = Number.POSITIVE_INFINITY
  let hasEnded = false
  let isComplete = false
  const isDeletedOnServer: IsDeletedOnServer = (row) => {
    if (ids.has(String(row.itemId))) return false
    return hasEnded ? isComplete && grids.has(getServerGrid(row)) : undefined
  }
  return {
    /** The server identifiers of all records. */
    ids: ids as ReadonlySet<string>,
    grids: grids as ReadonlyMap<string, number>,
    isDeletedOnServer,
    /** Returns whether the download returned any of the records for the first time. */
    add(records: readonly ServerRow[]): boolean {
      const countBefore = residents.size
      for (const record of records) {
        const { certNumId, residentName } = record
        const key = getKey(record)
        if (!residents.has(key)) residents.set(key, { certNumId, residentName })
        if (!isBlank(record.itemId)) ids.add(String(record.itemId))
        const grid = toText(record.divisionId)
        grids.set(grid, (grids.get(grid) ?? 0) + 1)
        oldestDay = Math.min(oldestDay, Number(record[dayColumn]) || oldestDay)
      }
      return residents.size > countBefore
    },
    /** Limits a condition to the period of the returned records, because some servers only return the latest visits. */
    withoutEarlier: (condition: string): string =>
      Number.isFinite(oldestDay) ? `${condition} AND ${dayColumn} >= ${oldestDay}` : condition,
    /** Whether a sent record is from before that period. */
    isEarlier: (sent: StoredRecord): boolean => (parseTime(sent[dayColumn], 'utc') ?? oldestDay) < oldestDay,
    /** Whether the identifier already belongs to another resident's record, which this one would overwrite. */
    isMixedUp: (record: ServerRow): boolean =>
      isAboutOtherResidents(residents.get(getKey(record)) ?? {}, record),
    /**
     * Must be called after the last page. Only a download from the first page on can show what is missing on the server.
     * Grids with more missing than returned records are ignored: they belong to a colleague, and a resident who has
     * moved has brought some visits along.
     */
    end(fromFirstPage: boolean, missing: ReadonlyMap<string, number> = new Map()): void {
      for (const [grid, count] of grids) if ((missing.get(grid) ?? 0) > count) grids.delete(grid)
      hasEnded = true
      isComplete = fromFirstPage
    },
  }
}
