/** The list of COPD screenings. Incomplete ones can be uploaded as well. */

import ResidentCell from '@/lists/cells/ResidentCell.vue'
import SavedTimeCell from '@/lists/cells/SavedTimeCell.vue'
import UploadStatusCell from '@/lists/cells/UploadStatusCell.vue'
import { createListPage } from '@/lists/list-page'
import type { ListConfig } from '@/lists/types'
import { $goLevel2 } from '@/navigation/shortcuts'
import { recordKinds } from '@/records/kinds'
import type { VisitFilters } from '@/visits/list/filters'
import { readVisits, type VisitRow } from '@/visits/list/read-visits'
import { createVisitListConfig } from '@/visits/list/visit-list'
import ScoreCell from './ScoreCell.vue'

const { page: formPage } = recordKinds.copdScreening
/**
 * The base that the configuration below extends. Here the form page is linked to the list, and
 * uploads are opened to all rows.
 */
const commonConfig = createVisitListConfig({
  name: 'copdScreening',
  uploads: 'all',
  opens: { 'copd-screening-form': formPage },
})
/**
 * Taken out because the list defines its own actions object, which replaces the common one as a
 * whole. A common action that isn't named there again is lost.
 */
const { handleEdit, handleDel } = commonConfig.actions

const SHOWN_FILTER_FIELDS = ['uploadStatus', 'checked', 'lastTime']

/**
 * The common configuration is spread first, so each key below overrides it. Setting checkups to
 * undefined is therefore not the same as leaving it out, which would keep the inherited value.
 */
const copdScreeningListConfig: ListConfig<VisitRow, VisitFilters> = {
  ...commonConfig,
  controls: commonConfig.controls.filter(({ field }) => SHOWN_FILTER_FIELDS.includes(field)),
  // The total is part of the form's data, so it is requested by name for the score column.
  load: (filters, pagination) =>
    readVisits(recordKinds.copdScreening, filters, pagination, { formFields: ['totalScore'] }),
  plainReset: true,
  columns: [
    { title: '姓名', cell: ResidentCell, card: 'left' },
    { title: '总分', cell: ScoreCell, card: 'right' },
    { title: '操作时间', cell: SavedTimeCell },
    { title: '状态', cell: UploadStatusCell, card: 'left' },
  ],
  actions: {
    // A screening can be started without a resident. The ID number passed as the second argument
    // is then an empty text.
    handleCreate: ({ certNumId, residentName }) =>
      $goLevel2(formPage, certNumId ?? '', 'navigateTo', { type: 'create', certNumId, residentName }),
    handleEdit: handleEdit!,
    handleDel: handleDel!,
  },
  checkups: undefined,
  emptyHint: '请新建一份筛查问卷',
}

export default createListPage(copdScreeningListConfig)
