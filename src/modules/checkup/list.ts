/*
 * Configures the shared examination list for check-ups and exports the finished page, which
 * `checkupKind.showList` imports on demand.
 */
import { createExaminationListConfig } from '@/lists/examination-list'
import { createListPage } from '@/lists/list-page'

const checkupListConfig = createExaminationListConfig({
  kind: 'checkup',
  title: '体检',
  day: 'examDate',
  order: ['examDateTamp', 'id'],
  old: { days: 2, name: '两' },
})

export default createListPage(checkupListConfig)
