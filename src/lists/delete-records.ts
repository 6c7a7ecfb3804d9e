/** Deletes the records of a list row after a confirmation. They can be restored. */

import { withLoadingMask } from '@/common/loading-mask'
import { $toast } from '@/common/toast'
import { IN_LIST_SQL } from '@/database/batches'
import { type BusinessTable, type BusinessTableName, businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { type DeletionNote, softDeleteModel } from '@/database/soft-delete'
import { platform } from '@/platform'
import type { ListRow } from './types'

export const getDeletionQuestion = ({ residentName, certNumId }: ListRow, recordLabel: string): string =>
  `是否删除 ${residentName} ${certNumId} ${recordLabel}`

/**
 * Returns whether the server has any of these records. It isn't told about deletions, so the next synchronisation may
 * download them again.
 */
async function isAnyOnServer(table: BusinessTableName, ids: readonly ListRow['id'][]): Promise<boolean> {
  const { key, status, keepsServerData }: BusinessTable = businessTables[table]
  const editedCondition = keepsServerData ? 'serverData IS NOT NULL' : 'false'
  const sentRecordsCondition = `${key} ${IN_LIST_SQL} AND (${status} = '已上传' OR ${editedCondition})`
  return (await sqlModel(`SELECT 1 FROM ${table} WHERE ${sentRecordsCondition} LIMIT 1`, [ids])).length > 0
}

/** Deletes the rows, shows the result to the doctor and reloads the lists. */
export async function deleteListRows(ids: readonly ListRow['id'][], note: DeletionNote): Promise<void> {
  const { table } = note
  try {
    const idCondition = `${businessTables[table].key} ${IN_LIST_SQL}`
    const deletedCount = await withLoadingMask('删除中...', () =>
      softDeleteModel(table, idCondition, note, [ids]),
    )
    $toast(deletedCount ? '删除成功' : '记录不存在或已删除')
    platform.events.emit('refresh', { refresh: true })
  } catch (error) {
    console.error('删除失败', error)
    $toast('删除失败，请重试')
  }
}

interface DeletionRequest {
  table: BusinessTableName
  row: ListRow
  question: string
  title?: string
  /** All rows to delete, if there are more than `row`. */
  ids?: readonly ListRow['id'][]
}

export async function confirmAndDeleteRecords(deletion: DeletionRequest): Promise<void> {
  const { table, row, question, title = '警告', ids = [row.id] } = deletion
  const serverWarning = (await isAnyOnServer(table, ids))
    ? '\n已上传的内容只从本机删除，平台上仍然保留，下次同步后可能再次出现'
    : ''
  const confirmed = await platform.feedback.ask({ title, content: question + serverWarning, destroys: true })
  if (!confirmed) return
  const { certNumId, residentName } = row
  const id = ids.length > 1 ? ids : ids[0]
  await deleteListRows(ids, { action: 'delete', table, id, certNumId, residentName })
}
