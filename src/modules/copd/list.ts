/** The list of routine COPD visits. What the archive says of a resident goes before what the visit says. */
import { notDeletedCondition } from '@/database/soft-delete'
import { populationTags } from '@/dictionary/population-tags'
import type { ListConfig } from '@/lists/types'
import { recordKinds } from '@/records/kinds'
import type { VisitFilters } from '@/visits/list/filters'
import { readVisits, type VisitRow } from '@/visits/list/read-visits'
import { visitList } from '@/visits/list/visit-list'

const { copd, copdArchive } = recordKinds

const common = visitList({
  name: 'copd',
  filterStorageKey: 'copd_follow_filters',
  opens: { copdDiagnose: `${copdArchive.page}?type=create`, copdVisit: copd.page },
  turnsInto: ['hypertension', 'diabetes'],
})

const ARCHIVE_CLASSES = `(SELECT profile.specPopClass FROM profile
  WHERE ${copd.table}.certNumId <> '' AND ${notDeletedCondition('profile')}
    AND profile.certNumId IN (${copd.table}.certNumId, upper(${copd.table}.certNumId), lower(${copd.table}.certNumId))
  ORDER BY profile.lastTime DESC LIMIT 1) AS archiveClasses`

export const copdList: ListConfig<VisitRow, VisitFilters> = {
  ...common,
  async load(filters, page) {
    const { rows, ...counts } = await readVisits<{ archiveClasses: string | null }>(copd, filters, page, {
      columns: [ARCHIVE_CLASSES],
    })
    const marked = rows.map((row) =>
      row.archiveClasses ? { ...row, specClassIcons: populationTags(row.archiveClasses) } : row,
    )
    return { rows: marked, ...counts }
  },
  /** The server takes visits that aren't complete. */
  ticks: {},
}
