import { recordKinds } from '@/records/kinds'
import { visitList } from '@/visits/list/config'

export const generalList = visitList({
  kind: recordKinds.general,
  filterStorageKey: 'common_follow_filters',
  upload: 'general',
  opens: { commonVisit: recordKinds.general.page },
  turnsInto: ['hypertension', 'diabetes', 'copd'],
})
