/** The list of active follow-ups. Nothing counts how complete they are, and none is due in a quarter. */

import { createListPage } from '@/lists/list-page'
import type { ListConfig } from '@/lists/types'
import { createFilterOptions } from '@/lists/usual-filters'
import { recordKinds } from '@/records/kinds'
import { uploadRecords } from '@/upload/upload'
import { readVisitsWithArchiveClasses } from '@/visits/list/archive-classes'
import type { VisitFilters } from '@/visits/list/filters'
import type { VisitRow } from '@/visits/list/read-visits'
import { createVisitListConfig } from '@/visits/list/visit-list'
import SavedStatusCell from './SavedStatusCell.vue'

const { copdActive } = recordKinds

const common = createVisitListConfig({
  name: 'copdActive',
  uploads: 'all',
  filterStorageKey: 'copd_active_filters',
  opens: { copdActiveVisit: copdActive.page },
})

const visited = createFilterOptions(
  '随访情况',
  { value: '1', text: '已随访' },
  { value: '2', text: '未随访' },
)

const { handleCreate, handleEdit, handleDel } = common.actions

const copdActiveList: ListConfig<VisitRow, VisitFilters> = {
  ...common,
  load: (filters, page) => readVisitsWithArchiveClasses(copdActive, filters, page),
  controls: common.controls
    .filter(({ field }) => field !== 'append')
    .map((control) =>
      control.control === 'choice' && control.field === 'quarterComplete'
        ? { ...control, options: visited }
        : control,
    ),
  plainReset: true,
  columns: common.columns.map((column) =>
    column.title === '状态' ? { ...column, cell: SavedStatusCell } : column,
  ),
  actions: { handleCreate: handleCreate!, handleEdit: handleEdit!, handleDel: handleDel! },
  checkups: undefined,
  upload: (rows, inputter) => uploadRecords('copdActive', rows, { inputter, replacesInputter: true }),
  emptyHint: '新建的主动随访会出现在这里',
}

export default createListPage(copdActiveList)
