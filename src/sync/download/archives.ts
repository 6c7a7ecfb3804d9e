/**
 * What visits and contracts take over from the resident's archive on this device. Deleted archives know it too. Lists and
 * forms go by the columns. The record in `data` gets only what it lacks: what the server says otherwise stays there as it
 * came, so that nobody takes it for a change that was made here.
 */
import { normalizeIdNumber } from '@/common/id-card'
import { repeatUntilDone } from '@/database/batches'
import type { BusinessTableName } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition, buildResidentsCondition } from '@/database/residents'
import type { ColumnOf } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { SERVER_GRID_SQL } from '../merge/seen'
import type { DownloadKind } from './kinds'
import type { ServerRecord, ToRow } from './to-rows'

/** Columns of the archives and of all that takes something over from them. */
type Shared = ColumnOf<'profile'> & ColumnOf<'followUp'> & ColumnOf<'commonFollowUp'> & ColumnOf<'personSign'>

/** Whether the archive's value wins over the record's, or only stands in where that has none. */
const TAKEN = { residentName: 'wins', divisionId: 'stands in' } as const satisfies Partial<
  Record<Shared, 'wins' | 'stands in'>
>

export type ArchiveColumn = keyof typeof TAKEN

const ALL = Object.keys(TAKEN) as ArchiveColumn[]

const ROWS_PER_ROUND = 2_000

type Archive = Record<ArchiveColumn, string> & { certNumId: string; isAlive: 0 | 1 }

/** Of several archives with one ID number the resident's own counts, then the latest. */
const BEST_FIRST = `${notDeletedCondition('archive')} DESC, archive.residentName IS visit.residentName DESC, archive.lastTime DESC`

/** A download is taken to cover the grids of its records, so a move that wasn't sent yet doesn't count. */
const selected = (column: ArchiveColumn) =>
  column === 'divisionId' ? `${SERVER_GRID_SQL} AS ${column}` : column

export async function findArchives(records: readonly ServerRecord[]) {
  const archives = new Map<string, Archive[]>()
  try {
    const rows = await sqlModel<Archive>(
      `SELECT certNumId, ${ALL.map(selected).join()}, ${notDeletedCondition()} AS isAlive
       FROM profile WHERE ${buildResidentsCondition()} ORDER BY isAlive DESC, lastTime DESC`,
      [[...new Set(records.map(({ certNumId }) => certNumId))].filter(Boolean)],
    )
    for (const row of rows) {
      const number = normalizeIdNumber(row.certNumId)
      archives.set(number, [...(archives.get(number) ?? []), row])
    }
  } catch (error) {
    console.warn('读取本机档案的姓名和网格失败', error)
  }
  return ({ certNumId, residentName }: ServerRecord): Partial<Archive> => {
    const own = archives.get(normalizeIdNumber(certNumId)) ?? []
    return own.find((one) => one.isAlive && one.residentName === residentName) ?? own[0] ?? {}
  }
}

/** For these records: how rows are made of them with what the archives know. */
export async function createArchiveCompleter(
  records: readonly ServerRecord[],
  columns: readonly ArchiveColumn[] = ALL,
): Promise<(toRow: ToRow) => ToRow> {
  if (!columns.length) return (toRow) => toRow
  const archiveOf = await findArchives(records)
  return (toRow) => (record) => {
    const archive = archiveOf(record)
    const known = columns.flatMap((column) => (archive[column] ? [[column, archive[column]] as const] : []))
    const lacking = known.filter(([column]) => !record[column])
    const winning = known.filter(([column]) => TAKEN[column] === 'wins')
    return { ...toRow({ ...record, ...Object.fromEntries(lacking) }), ...Object.fromEntries(winning) }
  }
}

const isSamePerson = buildResidentCondition('visit.certNumId', 'archive.certNumId')

/** Answers how many rows of one round had to be filled. */
function fill(table: BusinessTableName, column: ArchiveColumn): Promise<number> {
  const isMissing = `ifnull(visit.${column}, '') = ''`
  const isOpen = TAKEN[column] === 'wins' ? `(${isMissing} OR visit.uploadStatus = '已上传')` : isMissing
  // Of the many rows that have all of it, only an index is read.
  return runQueuedSqliteWriteStatement(
    `UPDATE ${table} SET ${column} = known.value,
       data = iif(json_valid(data) AND ifnull(data ->> '$.${column}', '') = '',
         json_set(data, '$.${column}', known.value), data)
     FROM (
       SELECT id AS visitId, value FROM (
         SELECT visit.id, ifnull(visit.${column}, '') AS own, (
           SELECT archive.${column} FROM profile AS archive WHERE ${isSamePerson} AND archive.${column} != ''
           ORDER BY ${BEST_FIRST} LIMIT 1
         ) AS value
         FROM ${table} AS visit WHERE ${isOpen} AND visit.certNumId != ''
       ) WHERE value != own LIMIT ${ROWS_PER_ROUND}
     ) AS known
     WHERE id = known.visitId`,
  )
}

/** Visits may arrive before the archives. A list of one village would leave those without a grid out. */
export async function fillFromArchives({ entry: { table }, fromArchives = [] }: DownloadKind): Promise<void> {
  try {
    for (const column of fromArchives)
      for await (const _ of repeatUntilDone(ROWS_PER_ROUND, () => fill(table, column)));
  } catch (error) {
    console.warn(`补全 ${table} 的姓名和网格失败`, error)
  }
}
