import { recordKinds } from '@/records/kinds'
import { visitList } from '@/visits/list/config'

export const hypertensionList = visitList({
  kind: recordKinds.hypertension,
  filterStorageKey: 'highblood_follow_filters',
  upload: 'hypertension',
  opens: {
    heightDiagnose: `${recordKinds.hypertensionArchive.page}?type=create`,
    heightVisit: recordKinds.hypertension.page,
  },
  turnsInto: ['diabetes', 'copd'],
})
