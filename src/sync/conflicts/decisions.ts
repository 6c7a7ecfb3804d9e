/** What becomes of a household that somebody has decided about. Each answers whether the device has kept it. */
import { IN_LIST } from '@/database/batches'
import { editRow } from '@/database/connection'
import { journal } from '@/database/journal'
import { softDeleteModel } from '@/database/soft-delete'
import { readRecord, type StoredRecord } from '@/records/stored'
import { toFamilyFile } from '../download/to-rows'
import type { DuplicateHouseholdConflict } from '../merge/duplicates'
import type { LocalRow } from '../merge/types'

async function succeeds(write: Promise<number>, failure: string): Promise<boolean> {
  try {
    if (await write) return true
    console.error(failure)
  } catch (error) {
    console.error(failure, error)
  }
  return false
}

/** The next upload brings the server what the device has. */
export const markFamilyFileRowPendingReupload = ({ id }: Pick<LocalRow, 'id'>): Promise<boolean> =>
  succeeds(
    editRow('familyFile', id, { uploadStatus: '未上传', syncOrphanRevertedToNotUploadedAt: null }),
    '保留本机数据标记待回传失败',
  )

/** The journal keeps the members whom the device had. */
export function overwriteFamilyFileWithServerMembers(row: LocalRow, server: StoredRecord): Promise<boolean> {
  const { id, headResidentName, headCertNum, familyMembers } = row
  const local = readRecord(row.data) ?? {}
  journal.appendOp('familyFile', 'update', {
    id,
    headResidentName,
    headCertNum,
    // As JSON, because the journal shortens long lists but never such a text.
    overwrittenLocalMemberList: JSON.stringify(local.familyMemberList ?? []),
    overwrittenLocalMembersText: familyMembers ?? '',
  })
  // With the members, the household may have got another head.
  const columns = toFamilyFile({ ...local, ...server })
  return succeeds(
    editRow('familyFile', id, { ...columns, serverData: null, syncOrphanRevertedToNotUploadedAt: null }),
    `按用户选择采用服务器成员覆盖本机失败：${headResidentName}`,
  )
}

export const keepRowKey = ({ id }: Pick<LocalRow, 'id'>) => `keep-row-${id}`

/** Without a key the suggested household stays. The others can be brought back like everything that was deleted. */
export async function executeFamilyFileDedupeResolution(
  { memberRows, suggestedKeepRow }: DuplicateHouseholdConflict,
  key?: string,
): Promise<boolean> {
  const kept = memberRows.find((row) => keepRowKey(row) === key) ?? suggestedKeepRow
  const others = memberRows.filter(({ id }) => id !== kept.id).map(({ id }) => id)
  const note = { action: 'overwrite', table: 'familyFile', keptId: kept.id } as const
  const areGone = await succeeds(
    softDeleteModel('familyFile', `id ${IN_LIST}`, note, [others]),
    '按用户选择软删同户主重复档案失败',
  )
  if (kept.uploadStatus !== '已上传') return areGone
  return (await markFamilyFileRowPendingReupload(kept)) && areGone
}
