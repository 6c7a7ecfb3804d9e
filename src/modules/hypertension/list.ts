import type { VisitList } from '@/visits/list/config'
import { hypertensionVisit } from './record'

export const hypertensionList: VisitList = {
  kind: hypertensionVisit,
  pageCode: 'follow-03',
  filterStorageKey: 'highblood_follow_filters',
  upload: 'gxy',
  opens: {
    heightDiagnose: '/pages/demo/fang/heightDiagnose?type=create',
    heightVisit: hypertensionVisit.page,
  },
}
