/** The check-ups that were recorded on this device. */

import type { TableRow } from '@/database/schema'
import ExamCell from '@/lists/cells/ExamCell.vue'
import ResidentCell from '@/lists/cells/ResidentCell.vue'
import { deleteRecords } from '@/lists/delete-records'
import { examActions } from '@/lists/exam-actions'
import { listPage } from '@/lists/list-page'
import { readPage } from '@/lists/query/page-query'
import type { ListConfig } from '@/lists/types'
import { ANY, allOf, hasUploadStatus, isNamed, isWithin, uploadStatusList } from '@/lists/usual-filters'
import { $goLevel2 } from '@/navigation/shortcuts'
import { recordKinds } from '@/records/kinds'
import { uploadKind } from '@/upload/upload'

const { page, table } = recordKinds.checkup
const { batchReset, batchDel } = examActions({ table, day: 'examDate', old: { days: 2, name: '两' } })

const COLUMNS = ['id', 'residentName', 'certNumId', 'barcodeNum', 'examDate', 'statusName', 'reason'] as const
export type CheckupRow = Pick<TableRow<'pushDatas'>, (typeof COLUMNS)[number]> & { id: number }

const NO_DAYS: readonly string[] = []
const filters = { searchText: '', uploadStatus: ANY, examDateTamp: NO_DAYS }

const checkupList: ListConfig<CheckupRow, typeof filters> = {
  filters,
  controls: [
    { control: 'choice', field: 'uploadStatus', options: uploadStatusList },
    { control: 'days', field: 'examDateTamp', label: '体检日期' },
  ],
  load: ({ searchText, uploadStatus, examDateTamp }, window) =>
    readPage<CheckupRow>(
      {
        table,
        conditions: allOf(
          isNamed(searchText),
          hasUploadStatus(table, uploadStatus),
          isWithin('examDateTamp', examDateTamp),
        ),
        columns: COLUMNS,
        order: ['examDateTamp', 'id'],
      },
      window,
    ),
  countText: (total) => `共 ${total} 份体检`,
  columns: [
    { title: '姓名', cell: ResidentCell, card: 'left' },
    { title: '体检', cell: ExamCell },
  ],
  toolbar: {
    batchReset,
    batchDel: { label: '批量删除', icon: 'delete', run: batchDel },
  },
  actions: {
    handleEdit: ({ id, certNumId }) => $goLevel2(page, certNumId ?? '', 'navigateTo', { id }),
    handleDel: (row) => deleteRecords({ table, row, title: '提示', question: '确认删除该条信息吗？' }),
  },
  ticks: {},
  upload: (rows, inputter) => uploadKind('checkup', rows, { inputter }),
  emptyHint: '保存的体检会显示在这里',
}

export default listPage(checkupList)
