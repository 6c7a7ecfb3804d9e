import { listPage } from '@/lists/list-page'
import { recordKinds } from '@/records/kinds'
import { visitList } from '@/visits/list/visit-list'

const diabetesList = visitList({
  name: 'diabetes',
  uploads: 'complete',
  filterStorageKey: 'sugar_follow_filters',
  opens: {
    diabetesDiagnose: `${recordKinds.diabetesArchive.page}?type=create`,
    diabetesVisit: recordKinds.diabetes.page,
  },
})

export default listPage(diabetesList)
