/** The constitution records that were made on this device. */
import ExamCell from '@/lists/cells/ExamCell.vue'
import ResidentCell from '@/lists/cells/ResidentCell.vue'
import { deleteRecords } from '@/lists/delete-records'
import { examActions } from '@/lists/exam-actions'
import { listPage } from '@/lists/list-page'
import type { ListConfig } from '@/lists/types'
import { uploadStatusList } from '@/lists/usual-filters'
import { $goLevel2 } from '@/navigation/shortcuts'
import { recordKinds } from '@/records/kinds'
import { uploadKind } from '@/upload/upload'
import { type ConstitutionRow, constitutionFilters, readConstitutions } from './list-rows'

const { page, table } = recordKinds.constitution
const { batchReset, batchDel } = examActions({ table, day: 'assesTime', old: { days: 5, name: '五' } })

const constitutionList: ListConfig<ConstitutionRow, typeof constitutionFilters> = {
  filters: constitutionFilters,
  controls: [
    { control: 'choice', field: 'uploadStatus', options: uploadStatusList },
    { control: 'days', field: 'examDateTamp', label: '体检日期' },
  ],
  load: readConstitutions,
  countText: (total) => `共 ${total} 份记录`,
  columns: [
    { title: '姓名', cell: ResidentCell, card: 'left' },
    { title: '中医药', cell: ExamCell },
  ],
  toolbar: {
    batchReset,
    batchDel: { label: '批量删除', icon: 'delete', run: batchDel },
  },
  actions: {
    handleEdit: ({ id, certNumId }) => $goLevel2(page, certNumId ?? '', 'navigateTo', { appId: id }),
    handleDel: (row) => deleteRecords({ table, row, title: '提示', question: '确认删除该条信息吗？' }),
  },
  ticks: {},
  upload: (rows, inputter) => uploadKind('constitution', rows, { inputter }),
  emptyHint: '保存的中医药记录会显示在这里',
}

export default listPage(constitutionList)
