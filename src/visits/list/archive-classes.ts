/** Reads visit lists with the population classes from the residents' archives instead of those in the visits. */
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { getPopulationTags } from '@/dictionary/population-tags'
import type { PagedRows, Pagination } from '@/lists/types'
import type { VisitRecordKind } from '../kind'
import type { VisitFilters } from './filters'
import { readVisits, type VisitRow } from './read-visits'

/** Returns SQL for a column with the population classes in the archive of each row's resident. */
export const buildArchiveClassesSql = (table: string) => `(SELECT profile.specPopClass FROM profile
  WHERE ${buildResidentCondition(`${table}.certNumId`, 'profile.certNumId')} AND ${notDeletedCondition('profile')}
  ORDER BY profile.lastTime DESC LIMIT 1) AS archiveClasses`

export async function readVisitsWithArchiveClasses(
  source: VisitRecordKind,
  filters: VisitFilters,
  page: Pagination,
): Promise<PagedRows<VisitRow>> {
  const { rows, ...counts } = await readVisits<{ archiveClasses: string | null }>(source, filters, page, {
    columns: [buildArchiveClassesSql(source.table)],
  })
  const rowsWithArchiveTags = rows.map((row) =>
    row.archiveClasses ? { ...row, specClassIcons: getPopulationTags(row.archiveClasses) } : row,
  )
  return { rows: rowsWithArchiveTags, ...counts }
}
