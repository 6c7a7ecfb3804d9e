/** The configuration that the check-up and constitution lists share. */
import { getRowIdColumn } from '@/database/business-tables'
import { $goLevel2 } from '@/navigation/shortcuts'
import { recordKinds } from '@/records/kinds'
import { uploadRecords } from '@/upload/upload'
import ExamCell from './cells/ExamCell.vue'
import ResidentCell from './cells/ResidentCell.vue'
import {
  combineFilters,
  filterByDays,
  filterByResident,
  filterByUploadStatus,
  NO_FILTER,
  uploadStatusList,
} from './common-filters'
import { confirmAndDeleteRecords } from './delete-records'
import { createExaminationActions, type ExaminationActionOptions } from './examination-actions'
import { readListPage } from './query/page-query'
import type { ListConfig, ListRow } from './types'

/**
 * Leaves out `table`, because `kind` determines it through `recordKinds`.
 */
interface ExaminationListOptions extends Omit<ExaminationActionOptions, 'table'> {
  kind: 'checkup' | 'constitution'
  /** Names the examination in the column's title. */
  title: string
  /** Further columns that `ExamCell` shows. */
  more?: readonly string[]
  order: readonly string[]
}

/**
 * Has to match the columns that `load` selects: `id` and `examDate` are aliases there, since the
 * real column names depend on the table.
 */
interface ExaminationRow extends ListRow {
  id: number
  barcodeNum: string | null
  examDate: string | null
  statusName: string | null
  reason: string | null
}

/**
 * The type is wider than the value, so that the filter can later hold the chosen days. Empty, it
 * has neither a first nor a last day, so `filterByDays` returns no condition.
 */
const EMPTY_RANGE: readonly string[] = []
/**
 * Each value means "not set": its filter function returns a falsy value, which `combineFilters`
 * drops, so the list starts unfiltered.
 */
const defaultFilters = { searchText: '', uploadStatus: NO_FILTER, examDateTamp: EMPTY_RANGE }

/**
 * Builds the whole list from the few things in which the two kinds differ. The table from
 * `recordKinds` is used for the query, the status filter, the deletion and the toolbar actions
 * alike, so they can't drift apart.
 */
export function createExaminationListConfig({
  kind,
  title,
  day,
  more = [],
  order,
  old,
}: ExaminationListOptions): ListConfig<ExaminationRow, typeof defaultFilters> {
  const { page, table } = recordKinds[kind]
  const idColumn = getRowIdColumn(table)
  const { batchReset, batchDel } = createExaminationActions({ table, day, old })
  return {
    filters: defaultFilters,
    controls: [
      { control: 'choice', field: 'uploadStatus', options: uploadStatusList },
      { control: 'days', field: 'examDateTamp', label: '体检日期' },
    ],
    // The range of days filters by `examDateTamp`, with bounds in milliseconds, whereas the row
    // shows the column named by `day`. A record needs both to be displayed and found correctly.
    load: ({ searchText, uploadStatus, examDateTamp }, pagination) =>
      readListPage<ExaminationRow>(
        {
          table,
          conditions: combineFilters(
            filterByResident(searchText),
            filterByUploadStatus(table, uploadStatus),
            filterByDays('examDateTamp', examDateTamp),
          ),
          columns: [
            `${idColumn} AS id`,
            `${day} AS examDate`,
            ...['residentName', 'certNumId', 'barcodeNum', 'statusName', 'reason'],
            ...more,
          ],
          order,
        },
        pagination,
      ),
    countText: (total) => `共 ${total} 份记录`,
    columns: [
      { title: '姓名', cell: ResidentCell, card: 'left' },
      { title: `${title}：状态 / 日期 / 编号`, cell: ExamCell },
    ],
    toolbar: {
      batchReset,
      batchDel: { label: '批量删除', icon: 'delete', run: batchDel },
    },
    actions: {
      // Passes the ID under the table's own column name, not as `id`, so the page must read the
      // parameter by that name. A missing ID number becomes an empty text.
      handleEdit: ({ id, certNumId }) => $goLevel2(page, certNumId ?? '', 'navigateTo', { [idColumn]: id }),
      // Gives no `ids`, so just this row is deleted.
      handleDel: (row) =>
        confirmAndDeleteRecords({ table, row, title: '提示', question: '确认删除该条信息吗？' }),
    },
    ticks: {},
    upload: (rows, inputter) => uploadRecords(kind, rows, { inputter }),
    emptyHint: `保存的${title}记录会显示在这里`,
  }
}
