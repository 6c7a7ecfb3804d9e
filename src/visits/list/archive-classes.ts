/** Lists that tell of each resident what the archive says, where it says more than the visit. */
import { ofResident } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { populationTags } from '@/dictionary/population-tags'
import type { ListPage, PageWindow } from '@/lists/types'
import type { VisitSource } from '../kind'
import type { VisitFilters } from './filters'
import { readVisits, type VisitRow } from './read-visits'

/** What the archive of the resident in each row of this table says, as a column. */
export const archiveClasses = (table: string) => `(SELECT profile.specPopClass FROM profile
  WHERE ${ofResident(`${table}.certNumId`, 'profile.certNumId')} AND ${notDeletedCondition('profile')}
  ORDER BY profile.lastTime DESC LIMIT 1) AS archiveClasses`

export async function readVisitsWithArchiveClasses(
  source: VisitSource,
  filters: VisitFilters,
  page: PageWindow,
): Promise<ListPage<VisitRow>> {
  const { rows, ...counts } = await readVisits<{ archiveClasses: string | null }>(source, filters, page, {
    columns: [archiveClasses(source.table)],
  })
  const marked = rows.map((row) =>
    row.archiveClasses ? { ...row, specClassIcons: populationTags(row.archiveClasses) } : row,
  )
  return { rows: marked, ...counts }
}
