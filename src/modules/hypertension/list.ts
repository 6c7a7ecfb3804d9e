import { listPage } from '@/lists/list-page'
import { recordKinds } from '@/records/kinds'
import { visitList } from '@/visits/list/visit-list'

export const hypertensionList = visitList({
  name: 'hypertension',
  uploads: 'complete',
  filterStorageKey: 'highblood_follow_filters',
  opens: {
    heightDiagnose: `${recordKinds.hypertensionArchive.page}?type=create`,
    heightVisit: recordKinds.hypertension.page,
  },
})

export default listPage(hypertensionList)
