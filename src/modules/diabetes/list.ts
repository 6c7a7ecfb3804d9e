/*
 * Builds the list page for diabetes visits, where the diagnosis entry opens the archive page in
 * create mode and the visit entry opens the visit page.
 */
import { createListPage } from '@/lists/list-page'
import { recordKinds } from '@/records/kinds'
import { createVisitListConfig } from '@/visits/list/visit-list'

const diabetesListConfig = createVisitListConfig({
  name: 'diabetes',
  uploads: 'complete',
  filterStorageKey: 'sugar_follow_filters',
  opens: {
    diabetesDiagnose: `${recordKinds.diabetesArchive.page}?type=create`,
    diabetesVisit: recordKinds.diabetes.page,
  },
})

export default createListPage(diabetesListConfig)
