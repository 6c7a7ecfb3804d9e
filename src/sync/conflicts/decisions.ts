/** What becomes of a household that somebody has decided about. Each answers whether the device has kept it. */
import { IN_LIST } from '@/database/batches'
import { editRow } from '@/database/connection'
import { journal } from '@/database/journal'
import { softDeleteModel } from '@/database/soft-delete'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { isSameValue } from '@/records/versions'
import { toColumns } from '../download/to-rows'
import type { DuplicateHouseholdConflict } from '../merge/duplicates'
import { mergeHouseholds } from '../merge/households'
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

/** What the server has of a household by now. It may have told only a part of that. */
function versionsOf(row: LocalRow, server: StoredRecord) {
  const own = parseRecord(row.data) ?? {}
  const isOnlyRead = row.uploadStatus === '已上传' || row.isTurnedBack === 1
  const known = parseRecord(row.serverData) ?? (isOnlyRead ? own : {})
  return { own, known, theirs: { ...known, ...server } }
}

/** The household that stays, to be sent again. */
export const markFamilyFileRowPendingReupload = ({ id }: Pick<LocalRow, 'id'>, household: object = {}) =>
  succeeds(
    editRow('familyFile', id, {
      ...household,
      uploadStatus: '未上传',
      syncOrphanRevertedToNotUploadedAt: null,
    }),
    '保留本机数据标记待回传失败',
  )

/** The next upload brings the server the people whom the device has. All else that it knows is news here. */
export function keepFamilyFileMembers(row: LocalRow, server: StoredRecord): Promise<boolean> {
  const { own, known, theirs } = versionsOf(row, server)
  const joined = mergeHouseholds(own, theirs, [known])
  const serverData = JSON.stringify(theirs)
  return markFamilyFileRowPendingReupload(row, { ...toColumns('familyFile', joined), serverData })
}

/**
 * The journal keeps the members whom the device had. What else was changed here is still to be sent, and a refusal
 * stays.
 */
export function overwriteFamilyFileWithServerMembers(row: LocalRow, server: StoredRecord): Promise<boolean> {
  const { id, headResidentName, headCertNum, familyMembers } = row
  const { own, known, theirs } = versionsOf(row, server)
  journal.appendOp('familyFile', 'update', {
    id,
    headResidentName,
    headCertNum,
    // As JSON, because the journal shortens long lists but never such a text.
    overwrittenLocalMemberList: JSON.stringify(own.familyMemberList ?? []),
    overwrittenLocalMembersText: familyMembers ?? '',
  })
  const { familyMemberList } = theirs
  const joined = mergeHouseholds({ ...own, familyMemberList }, theirs, [{ ...known, familyMemberList }])
  const isSent = isSameValue(joined, theirs)
  return succeeds(
    editRow('familyFile', id, {
      // With the members, the household may have got another head.
      ...toColumns('familyFile', joined),
      serverData: isSent ? null : JSON.stringify(theirs),
      ...(isSent && row.uploadStatus !== '上传失败' && { uploadStatus: '已上传', reason: '' }),
    }),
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
