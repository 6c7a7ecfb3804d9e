/** The list of routine COPD visits. What the archive says of a resident goes before what the visit says. */
import { createListPage } from '@/lists/list-page'
import type { ListConfig } from '@/lists/types'
import { recordKinds } from '@/records/kinds'
import { readVisitsWithArchiveClasses } from '@/visits/list/archive-classes'
import type { VisitFilters } from '@/visits/list/filters'
import type { VisitRow } from '@/visits/list/read-visits'
import { createVisitListConfig } from '@/visits/list/visit-list'

const { copd, copdArchive } = recordKinds

const common = createVisitListConfig({
  name: 'copd',
  uploads: 'all',
  filterStorageKey: 'copd_follow_filters',
  // "create", because nobody is named yet: the resident may have been visited before.
  opens: { copdDiagnose: `${copdArchive.page}?type=create`, copdVisit: `${copd.page}?type=create` },
})

const copdList: ListConfig<VisitRow, VisitFilters> = {
  ...common,
  load: (filters, page) => readVisitsWithArchiveClasses(copd, filters, page),
  emptyHint: '新建的慢阻肺随访会出现在这里',
}

export default createListPage(copdList)
