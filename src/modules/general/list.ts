/**
 * The list of general-population visits. The server refuses visits of residents without an archive, so the list marks
 * them and doesn't let the doctor select them.
 */
import { createListPage } from '@/lists/list-page'
import type { ListConfig } from '@/lists/types'
import { recordKinds } from '@/records/kinds'
import { createVisitListConfig } from '@/visits/list/visit-list'
import {
  confirmAndDeleteVisits,
  defaultGeneralFilters,
  type GeneralRow,
  readGeneralVisits,
} from './list-rows'
import ResidentCell from './ResidentCell.vue'
import VisitClassCell from './VisitClassCell.vue'

const commonConfig = createVisitListConfig({
  name: 'general',
  uploads: 'all',
  filterStorageKey: 'common_follow_filters',
  opens: { commonVisit: recordKinds.general.page },
})

/**
 * Properties after the spread replace the common ones, so the spread has to come first. Of the
 * actions, only `handleDel` is replaced.
 */
const generalListConfig: ListConfig<GeneralRow, typeof defaultGeneralFilters> = {
  ...commonConfig,
  filters: defaultGeneralFilters,
  load: readGeneralVisits,
  emptiesOnFailure: true,
  columns: commonConfig.columns.map((column) => {
    // Columns are recognised by their displayed title. If the common list renames one, this no
    // longer matches and the column silently keeps its standard cell.
    if (column.title === '姓名') return { ...column, cell: ResidentCell }
    return column.title === '疾病分类' ? { ...column, title: '随访分类', cell: VisitClassCell } : column
  }),
  actions: { ...commonConfig.actions, handleDel: confirmAndDeleteVisits },
  ticks: {
    // SQL's `EXISTS` yields 0 or 1 rather than a boolean. A row with 0 can't be ticked, and
    // `refusal` words the message for the number of such rows.
    accepts: ({ hasProfile }) => hasProfile === 1,
    refusal: (count) => `存在 ${count} 条无档案的随访记录，不能上传，请先同步个人档案（在登录页）`,
  },
}

export default createListPage(generalListConfig)
