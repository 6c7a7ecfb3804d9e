/**
 * Fills in residents' names and grids of visits and contracts from the archives on this device, deleted ones included.
 * Lists and forms use the columns. The record in `data` only gets missing values, because replacing the server's values
 * would count as a local change.
 */
import { normalizeIdNumber } from '@/common/id-card'
import { repeatUntilDone } from '@/database/batches'
import type { BusinessTableName } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition, buildResidentsCondition } from '@/database/residents'
import type { ColumnOf } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { SERVER_GRID_SQL } from '../merge/seen-records'
import type { DownloadKind } from './kinds'
import type { RowConverter, ServerRecord } from './to-rows'

/** Columns that archives, visits and contracts have in common. */
type SharedColumn = ColumnOf<'profile'> &
  ColumnOf<'followUp'> &
  ColumnOf<'commonFollowUp'> &
  ColumnOf<'personSign'>

/** Whether the archive's value replaces the record's ("wins"), or only fills a missing one ("stands in"). */
const COPIED_COLUMN_RULES = { residentName: 'wins', divisionId: 'stands in' } as const satisfies Partial<
  Record<SharedColumn, 'wins' | 'stands in'>
>

export type CopiedColumn = keyof typeof COPIED_COLUMN_RULES

const COPIED_COLUMNS = Object.keys(COPIED_COLUMN_RULES) as CopiedColumn[]

const ROWS_PER_BATCH = 2_000

type ArchiveRow = Record<CopiedColumn, string> & { certNumId: string; isAlive: 0 | 1 }

/** Prefers archives that aren't deleted, then those with the same name, then the latest. */
const BEST_ARCHIVE_ORDER_SQL = `${notDeletedCondition('archive')} DESC, archive.residentName IS visit.residentName DESC, archive.lastTime DESC`

/**
 * Returns SQL for a column. The grid is the one that the server has: if downloaded visits got a grid that was only
 * changed on this device, the server would seem to have returned that whole grid.
 */
const buildColumnSql = (column: CopiedColumn) =>
  column === 'divisionId' ? `${SERVER_GRID_SQL} AS ${column}` : column

export async function createArchiveFinder(records: readonly ServerRecord[]) {
  const archivesByIdNumber = new Map<string, ArchiveRow[]>()
  try {
    const rows = await sqlModel<ArchiveRow>(
      `SELECT certNumId, ${COPIED_COLUMNS.map(buildColumnSql).join()}, ${notDeletedCondition()} AS isAlive
       FROM profile WHERE ${buildResidentsCondition()} ORDER BY isAlive DESC, lastTime DESC`,
      [[...new Set(records.map(({ certNumId }) => certNumId))].filter(Boolean)],
    )
    for (const row of rows) {
      const idNumber = normalizeIdNumber(row.certNumId)
      archivesByIdNumber.set(idNumber, [...(archivesByIdNumber.get(idNumber) ?? []), row])
    }
  } catch (error) {
    console.warn('读取本机档案的姓名和网格失败', error)
  }
  return ({ certNumId, residentName }: ServerRecord): Partial<ArchiveRow> => {
    const residentArchives = archivesByIdNumber.get(normalizeIdNumber(certNumId)) ?? []
    return (
      residentArchives.find((one) => one.isAlive && one.residentName === residentName) ??
      residentArchives[0] ??
      {}
    )
  }
}

/** Returns a function that wraps a row converter, so that its rows also get values from the residents' archives. */
export async function createArchiveValueFiller(
  records: readonly ServerRecord[],
  columns: readonly CopiedColumn[] = COPIED_COLUMNS,
): Promise<(toRow: RowConverter) => RowConverter> {
  if (!columns.length) return (toRow) => toRow
  const findArchive = await createArchiveFinder(records)
  return (toRow) => (record) => {
    const archive = findArchive(record)
    const archiveValues = columns.flatMap((column) =>
      archive[column] ? [[column, archive[column]] as const] : [],
    )
    const missingValues = archiveValues.filter(([column]) => !record[column])
    const replacingValues = archiveValues.filter(([column]) => COPIED_COLUMN_RULES[column] === 'wins')
    return {
      ...toRow({ ...record, ...Object.fromEntries(missingValues) }),
      ...Object.fromEntries(replacingValues),
    }
  }
}

const SAME_RESIDENT_CONDITION = buildResidentCondition('visit.certNumId', 'archive.certNumId')

/** Fills the column in one batch of rows, and returns their number. */
function fillColumn(table: BusinessTableName, column: CopiedColumn): Promise<number> {
  const missingCondition = `ifnull(visit.${column}, '') = ''`
  const fillableCondition =
    COPIED_COLUMN_RULES[column] === 'wins'
      ? `(${missingCondition} OR visit.uploadStatus = '已上传')`
      : missingCondition
  // For rows that have all values, this reads only an index.
  return runQueuedSqliteWriteStatement(
    `UPDATE ${table} SET ${column} = known.value,
       data = iif(json_valid(data) AND ifnull(data ->> '$.${column}', '') = '',
         json_set(data, '$.${column}', known.value), data)
     FROM (
       SELECT id AS visitId, value FROM (
         SELECT visit.id, ifnull(visit.${column}, '') AS own, (
           SELECT archive.${column} FROM profile AS archive WHERE ${SAME_RESIDENT_CONDITION} AND archive.${column} != ''
           ORDER BY ${BEST_ARCHIVE_ORDER_SQL} LIMIT 1
         ) AS value
         FROM ${table} AS visit WHERE ${fillableCondition} AND visit.certNumId != ''
       ) WHERE value != own LIMIT ${ROWS_PER_BATCH}
     ) AS known
     WHERE id = known.visitId`,
  )
}

/**
 * Fills columns of rows that were downloaded before their archives. Lists that are filtered by grid would leave out rows
 * without one.
 */
export async function fillColumnsFromArchives({
  entry: { table },
  fromArchives = [],
}: DownloadKind): Promise<void> {
  try {
    for (const column of fromArchives)
      for await (const _ of repeatUntilDone(ROWS_PER_BATCH, () => fillColumn(table, column)));
  } catch (error) {
    console.warn(`补全 ${table} 的姓名和网格失败`, error)
  }
}
