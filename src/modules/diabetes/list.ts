import type { VisitList } from '@/visits/list/config'
import { diabetesVisit } from './record'

export const diabetesList: VisitList = {
  kind: diabetesVisit,
  pageCode: 'follow-04',
  filterStorageKey: 'sugar_follow_filters',
  upload: 'tnb',
  opens: {
    diabetesDiagnose: '/pages/demo/fang/diabetesDiagnose?type=create',
    diabetesVisit: diabetesVisit.page,
  },
}
