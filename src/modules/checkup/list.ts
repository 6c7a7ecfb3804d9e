/** The check-ups that were recorded on this device. */
import { $toast } from '@/common/toast'
import { IN_LIST } from '@/database/batches'
import { editRow, sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition, softDeleteModel } from '@/database/soft-delete'
import ResidentCell from '@/lists/cells/ResidentCell.vue'
import { deleteRecords } from '@/lists/delete-records'
import { readPage } from '@/lists/query/page-query'
import type { ListConfig } from '@/lists/types'
import { ANY, allOf, hasUploadStatus, isNamed, isWithin, uploadStatusList } from '@/lists/usual-filters'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { uploadKind } from '@/upload/upload'
import CheckupCell from './CheckupCell.vue'

const { page, table } = recordKinds.checkup

const COLUMNS = ['id', 'residentName', 'certNumId', 'barcodeNum', 'examDate', 'statusName', 'reason'] as const
export type CheckupRow = Pick<TableRow<'pushDatas'>, (typeof COLUMNS)[number]> & { id: number }

const NO_DAYS: readonly string[] = []
const filters = { searchText: '', uploadStatus: ANY, examDateTamp: NO_DAYS }

const refresh = () => platform.events.emit('refresh', { refresh: true })

const OPPOSITE: Record<string, string | undefined> = { 未上传: '已上传', 已上传: '未上传' }

/** For whoever supports the doctors: the server has a record that the device takes for unsent, or the other way. */
async function batchReset(ticked: readonly CheckupRow[]): Promise<void> {
  if (!ticked.length) return $toast('请先勾选需要重置的数据!')
  const confirmed = await platform.feedback.ask({
    title: '重置上传状态',
    content: `勾选的 ${ticked.length} 条中，“未上传”会改为“已上传”，“已上传”会改为“未上传”。服务器上的记录不变。`,
    destroys: true,
  })
  if (!confirmed) return
  for (const { id, statusName } of ticked) {
    const opposite = OPPOSITE[statusName ?? '']
    if (opposite) await editRow(table, id, { statusName: opposite, reason: '' })
  }
  refresh()
}

const OLD = `date('now', 'localtime', '-2 day') >= date(examDate) AND ${notDeletedCondition()}`

async function batchDel(): Promise<void> {
  const old = await sqlModel<{ id: number; statusName: string }>(
    `SELECT id, statusName FROM ${table} WHERE ${OLD}`,
  )
  const unsent = old.filter(({ statusName }) => statusName !== '已上传').length
  const confirmed = await platform.feedback.ask({
    title: '提示',
    content: `确认批量删除超过两天的数据吗？共 ${old.length} 条${unsent ? `，其中 ${unsent} 条还没有上传` : ''}`,
    destroys: true,
  })
  if (!confirmed) return
  const ids = old.map(({ id }) => id)
  await softDeleteModel(table, `id ${IN_LIST}`, { action: 'batch_delete', table }, [ids])
  $toast('删除成功')
  refresh()
}

export const checkupList: ListConfig<CheckupRow, typeof filters> = {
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
    { title: '体检', cell: CheckupCell },
  ],
  toolbar: {
    batchReset,
    batchDel: { label: '批量删除', icon: 'delete', run: batchDel },
  },
  actions: {
    handleEdit: ({ id, certNumId }) => $goLevel2(page, certNumId ?? '', 'navigateTo', { id }),
    handleDel: (row) => deleteRecords({ table, row, question: '确认删除该条信息吗？' }),
  },
  ticks: {},
  upload: (rows, inputter) => uploadKind('checkup', rows, { inputter }),
  emptyHint: '保存的体检会显示在这里',
}
