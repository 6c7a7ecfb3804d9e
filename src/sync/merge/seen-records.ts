/** Tracks which records a download returns, and which accounts have received each grid. */
import { parseTime, today } from '@/common/dates'
import { isBlank, toText } from '@/common/values'
import { businessTables } from '@/database/business-tables'
import { platform } from '@/platform'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { getLookupKeys, haveDifferentResidents } from './keys'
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
 * By grid: the account that received it last on this device, and the day of that account's latest download. `isOver` is
 * set if that download no longer contained the grid. `all` lists every account that has ever received the grid.
 */
type GridOwners = Record<string, { account: string; isOver?: boolean; day?: string; all?: string[] }>

const getGridOwnersStorageKey = (table: string) => `doctorsOfGrids_${table}`
const readGridOwners = (table: string) => ({
  ...(platform.storage.get(getGridOwnersStorageKey(table)) as GridOwners | undefined),
})

/**
 * Saves that an account has received these grids. Returns its earlier grids that are missing now: they may have been
 * handed over to a colleague.
 */
export function saveGridOwners(table: string, account: string, grids: Iterable<string>): string[] {
  const gridOwners = readGridOwners(table)
  const earlierGrids = Object.keys(gridOwners).filter((grid) => gridOwners[grid]!.account === account)
  const downloadDay = today()
  for (const grid of earlierGrids)
    gridOwners[grid] = { ...gridOwners[grid], account, isOver: true, day: downloadDay }
  for (const grid of grids) {
    const accounts = new Set([...(gridOwners[grid]?.all ?? []), account])
    gridOwners[grid] = { account, day: downloadDay, all: [...accounts] }
  }
  platform.storage.set(getGridOwnersStorageKey(table), gridOwners)
  return earlierGrids.filter((grid) => gridOwners[grid]!.isOver)
}

/** Whether this account was the last one on this device to download any of its grids. */
export const hasDownloadedGrids = (account: string): boolean =>
  Object.keys(businessTables).some((table) =>
    Object.values(readGridOwners(table)).some((grid) => grid.account === account),
  )

/** Whether a colleague looks after the grid now, or undefined if only a download of the archives can show it. */
export function isGridHandedOver(table: string, grid: string): boolean | undefined {
  const gridOwner = readGridOwners(table)[grid]
  if (!gridOwner?.isOver) return false
  // If a grid has no recent visits, some servers leave out its visits, but not its archives.
  const archiveOwner = readGridOwners('profile')[grid]
  if (toText(archiveOwner?.day) < toText(gridOwner.day)) return undefined
  return archiveOwner?.account !== gridOwner.account || !!archiveOwner.isOver
}

/**
 * Returns the grids whose archives the account has received, or all if it has received none. Others can appear in a
 * download of visits: a visit without a grid gets the one of its resident, who may have moved to a colleague.
 */
export function findOwnGrids(account: string, grids: Iterable<string>): Set<string> {
  const gridOwners = readGridOwners('profile')
  const isOwnGrid = (grid: string) => gridOwners[grid]?.all?.includes(account)
  const hasDownloadedArchives = Object.keys(gridOwners).some(isOwnGrid)
  return new Set([...grids].filter((grid) => !grid || !hasDownloadedArchives || isOwnGrid(grid)))
}

export function trackReturnedRecords(entry: SyncedTable) {
  const serverIds = new Set<string>()
  const recordCountByGrid = new Map<string, number>()
  /** The resident of each record, by lookup key. */
  const residentByKey = new Map<string, Pick<ServerRow, 'certNumId' | 'residentName'>>()
  const getRecordKey = (record: ServerRow) => getLookupKeys(entry, record)[0]!.key
  const { day: dayColumn = '' } = entry.linkKey ?? {}
  let oldestDay = Number.POSITIVE_INFINITY
  let hasDownloadEnded = false
  let isCompleteDownload = false
  const isDeletedOnServer: IsDeletedOnServer = (row) => {
    if (serverIds.has(String(row.itemId))) return false
    return hasDownloadEnded ? isCompleteDownload && recordCountByGrid.has(getServerGrid(row)) : undefined
  }
  return {
    ids: serverIds as ReadonlySet<string>,
    grids: recordCountByGrid as ReadonlyMap<string, number>,
    isDeletedOnServer,
    /** Adds records, and returns whether any of them is new in this download. */
    add(records: readonly ServerRow[]): boolean {
      const countBefore = residentByKey.size
      for (const record of records) {
        const { certNumId, residentName } = record
        const key = getRecordKey(record)
        if (!residentByKey.has(key)) residentByKey.set(key, { certNumId, residentName })
        if (!isBlank(record.itemId)) serverIds.add(String(record.itemId))
        const grid = toText(record.divisionId)
        recordCountByGrid.set(grid, (recordCountByGrid.get(grid) ?? 0) + 1)
        oldestDay = Math.min(oldestDay, Number(record[dayColumn]) || oldestDay)
      }
      return residentByKey.size > countBefore
    },
    /** Limits a condition to the period of the returned records, because some servers only return the latest visits. */
    withoutEarlier: (condition: string): string =>
      Number.isFinite(oldestDay) ? `${condition} AND ${dayColumn} >= ${oldestDay}` : condition,
    /** Whether a sent record is from before the period of the returned records. */
    isEarlier: (sent: StoredRecord): boolean => (parseTime(sent[dayColumn], 'utc') ?? oldestDay) < oldestDay,
    /** Whether the server identifier already belongs to another resident's record, which this one would overwrite. */
    isMixedUp: (record: ServerRow): boolean =>
      haveDifferentResidents(residentByKey.get(getRecordKey(record)) ?? {}, record),
    /**
     * Must be called after the last page. Only a download from the first page on can show what is missing on the server.
     *
     * Ignores grids with more missing than returned records: they belong to a colleague, and the returned visits are
     * those of residents who have moved from there.
     */
    end(fromFirstPage: boolean, missingCountByGrid: ReadonlyMap<string, number> = new Map()): void {
      for (const [grid, count] of recordCountByGrid)
        if ((missingCountByGrid.get(grid) ?? 0) > count) recordCountByGrid.delete(grid)
      hasDownloadEnded = true
      isCompleteDownload = fromFirstPage
    },
  }
}
