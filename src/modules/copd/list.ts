/** The list of routine COPD visits. It shows the population classes from the archive instead of those in the visit. */
import { createListPage } from '@/lists/list-page'
import type { ListConfig } from '@/lists/types'
import { recordKinds } from '@/records/kinds'
import { readVisitsWithArchiveClasses } from '@/visits/list/archive-classes'
import type { VisitFilters } from '@/visits/list/filters'
import type { VisitRow } from '@/visits/list/read-visits'
import { createVisitListConfig } from '@/visits/list/visit-list'

const { copd, copdArchive } = recordKinds

const commonConfig = createVisitListConfig({
  name: 'copd',
  uploads: 'all',
  filterStorageKey: 'copd_follow_filters',
  // With `type=create`, the first save creates no special archive: the resident is only entered on the page, and may
  // have earlier visits.
  opens: { copdDiagnose: `${copdArchive.page}?type=create`, copdVisit: `${copd.page}?type=create` },
})

const copdListConfig: ListConfig<VisitRow, VisitFilters> = {
  ...commonConfig,
  load: (filters, page) => readVisitsWithArchiveClasses(copd, filters, page),
  emptyHint: '新建的慢阻肺随访会出现在这里',
}

export default createListPage(copdListConfig)
