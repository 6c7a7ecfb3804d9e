/*
 * Configures the list of hypertension visits and the pages that it opens, then exports both this
 * configuration and the page built from it.
 */
import { createListPage } from '@/lists/list-page'
import { recordKinds } from '@/records/kinds'
import { createVisitListConfig } from '@/visits/list/visit-list'

export const hypertensionListConfig = createVisitListConfig({
  name: 'hypertension',
  uploads: 'complete',
  filterStorageKey: 'highblood_follow_filters',
  opens: {
    heightDiagnose: `${recordKinds.hypertensionArchive.page}?type=create`,
    heightVisit: recordKinds.hypertension.page,
  },
})

export default createListPage(hypertensionListConfig)
