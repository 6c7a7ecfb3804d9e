/*
 * Configures the constitution list with its own day column, extra columns and order, and creates
 * the exported page from that configuration.
 */
import { createExaminationListConfig } from '@/lists/examination-list'
import { createListPage } from '@/lists/list-page'

export const constitutionListConfig = createExaminationListConfig({
  kind: 'constitution',
  title: '中医药',
  day: 'assesTime',
  more: ['bodyType AS result', 'assesDoc AS doctor'],
  order: ['appId'],
  old: { days: 5, name: '五' },
})

export default createListPage(constitutionListConfig)
