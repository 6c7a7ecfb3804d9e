/** What the lists of check-ups and of constitution records have in common: the records that were made on this device. */
import { keyOf } from '@/database/business-tables'
import { $goLevel2 } from '@/navigation/shortcuts'
import { recordKinds } from '@/records/kinds'
import { uploadRecords } from '@/upload/upload'
import ExamCell from './cells/ExamCell.vue'
import ResidentCell from './cells/ResidentCell.vue'
import { confirmAndDeleteRecords } from './delete-records'
import { createExaminationActions, type Examinations } from './exam-actions'
import { readListPage } from './query/page-query'
import type { ListConfig, ListRow } from './types'
import {
  combineFilters,
  filterByDays,
  filterByResident,
  filterByUploadStatus,
  NO_FILTER,
  uploadStatusList,
} from './usual-filters'

interface ExaminationList extends Omit<Examinations, 'table'> {
  kind: 'checkup' | 'constitution'
  /** Above what the list says of a record. */
  title: string
  /** Columns that `ExamCell` shows besides. */
  more?: readonly string[]
  order: readonly string[]
}

interface ExaminationRow extends ListRow {
  id: number
  barcodeNum: string | null
  examDate: string | null
  statusName: string | null
  reason: string | null
}

const NO_DAYS: readonly string[] = []
const filters = { searchText: '', uploadStatus: NO_FILTER, examDateTamp: NO_DAYS }

export function createExaminationListConfig({
  kind,
  title,
  day,
  more = [],
  order,
  old,
}: ExaminationList): ListConfig<ExaminationRow, typeof filters> {
  const { page, table } = recordKinds[kind]
  const key = keyOf(table)
  const { batchReset, batchDel } = createExaminationActions({ table, day, old })
  return {
    filters,
    controls: [
      { control: 'choice', field: 'uploadStatus', options: uploadStatusList },
      { control: 'days', field: 'examDateTamp', label: '体检日期' },
    ],
    load: ({ searchText, uploadStatus, examDateTamp }, window) =>
      readListPage<ExaminationRow>(
        {
          table,
          conditions: combineFilters(
            filterByResident(searchText),
            filterByUploadStatus(table, uploadStatus),
            filterByDays('examDateTamp', examDateTamp),
          ),
          columns: [
            `${key} AS id`,
            `${day} AS examDate`,
            ...['residentName', 'certNumId', 'barcodeNum', 'statusName', 'reason'],
            ...more,
          ],
          order,
        },
        window,
      ),
    countText: (total) => `共 ${total} 份记录`,
    columns: [
      { title: '姓名', cell: ResidentCell, card: 'left' },
      { title, cell: ExamCell },
    ],
    toolbar: {
      batchReset,
      batchDel: { label: '批量删除', icon: 'delete', run: batchDel },
    },
    actions: {
      handleEdit: ({ id, certNumId }) => $goLevel2(page, certNumId ?? '', 'navigateTo', { [key]: id }),
      handleDel: (row) =>
        confirmAndDeleteRecords({ table, row, title: '提示', question: '确认删除该条信息吗？' }),
    },
    ticks: {},
    upload: (rows, inputter) => uploadRecords(kind, rows, { inputter }),
    emptyHint: `保存的${title}记录会显示在这里`,
  }
}
