/** The list of active COPD visits. This kind has no additional visits, so the filter for them is left out. */

import { createFilterOptions } from '@/lists/common-filters'
import { createListPage } from '@/lists/list-page'
import type { ListConfig } from '@/lists/types'
import { recordKinds } from '@/records/kinds'
import { uploadRecords } from '@/upload/upload'
import { readVisitsWithArchiveClasses } from '@/visits/list/archive-classes'
import type { VisitFilters } from '@/visits/list/filters'
import type { VisitRow } from '@/visits/list/read-visits'
import { createVisitListConfig } from '@/visits/list/visit-list'
import StatusWithSaveTimeCell from './StatusWithSaveTimeCell.vue'

const { copdActive } = recordKinds

/**
 * The base for the configuration below, which replaces the parts that differ for this kind.
 */
const commonConfig = createVisitListConfig({
  name: 'copdActive',
  uploads: 'all',
  filterStorageKey: 'copd_active_filters',
  opens: { copdActiveVisit: copdActive.page },
})

/**
 * Replaces the choices of the `quarterComplete` filter, whose field name stays the same.
 */
const visitStatusOptions = createFilterOptions(
  '随访情况',
  { value: '1', text: '已随访' },
  { value: '2', text: '未随访' },
)

/**
 * Only these three actions are taken over, so another shared action appears here only if it is
 * added to `actions` below as well.
 */
const { handleCreate, handleEdit, handleDel } = commonConfig.actions

/**
 * The shared values are spread first so that the later ones win; `checkups: undefined` thus
 * removes a shared setting. The status column is found by its title, so if that text changes, the
 * column silently keeps its shared cell.
 */
const copdActiveListConfig: ListConfig<VisitRow, VisitFilters> = {
  ...commonConfig,
  load: (filters, page) => readVisitsWithArchiveClasses(copdActive, filters, page),
  controls: commonConfig.controls
    .filter(({ field }) => field !== 'append')
    .map((control) =>
      control.control === 'choice' && control.field === 'quarterComplete'
        ? { ...control, options: visitStatusOptions }
        : control,
    ),
  plainReset: true,
  columns: commonConfig.columns.map((column) =>
    column.title === '状态' ? { ...column, cell: StatusWithSaveTimeCell } : column,
  ),
  actions: { handleCreate: handleCreate!, handleEdit: handleEdit!, handleDel: handleDel! },
  checkups: undefined,
  // Passes on the inputter given by the caller and asks for the one in the records to be replaced.
  upload: (rows, inputter) => uploadRecords('copdActive', rows, { inputter, replacesInputter: true }),
  emptyHint: '新建的主动随访会出现在这里',
}

export default createListPage(copdActiveListConfig)
