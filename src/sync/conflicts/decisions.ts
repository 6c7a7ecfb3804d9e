/** Carries out the doctor's decisions about households. Each function returns whether it could save the result. */
import { IN_LIST_SQL } from '@/database/batches'
import { editRow } from '@/database/connection'
import { journal } from '@/database/journal'
import { softDeleteModel } from '@/database/soft-delete'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { isSameValue } from '@/records/versions'
import { toColumns } from '../download/to-rows'
import type { DuplicateHouseholdConflict } from '../merge/duplicates'
import { mergeHouseholds } from '../merge/households'
import type { LocalRow } from '../merge/types'

async function trySave(whenSaved: Promise<number>, errorMessage: string): Promise<boolean> {
  try {
    if (await whenSaved) return true
    console.error(errorMessage)
  } catch (error) {
    console.error(errorMessage, error)
  }
  return false
}

/**
 * Returns the versions of a household. The downloaded record may be incomplete, so the last server record fills the
 * gaps.
 */
function getRecordVersions(row: LocalRow, downloadedRecord: StoredRecord) {
  const localRecord = parseRecord(row.data) ?? {}
  const hasNoUnsentChanges = row.uploadStatus === '已上传' || row.isTurnedBack === 1
  const lastServerRecord = parseRecord(row.serverData) ?? (hasNoUnsentChanges ? localRecord : {})
  return { localRecord, lastServerRecord, serverRecord: { ...lastServerRecord, ...downloadedRecord } }
}

/** Saves changes to a household, and queues it for another upload. */
export const markFamilyFileRowPendingReupload = ({ id }: Pick<LocalRow, 'id'>, household: object = {}) =>
  trySave(
    editRow('familyFile', id, {
      ...household,
      uploadStatus: '未上传',
      syncOrphanRevertedToNotUploadedAt: null,
    }),
    '保留本机数据标记待回传失败',
  )

/** Keeps the local members for the next upload, and takes over the server's other changes. */
export function keepLocalMembers(row: LocalRow, downloadedRecord: StoredRecord): Promise<boolean> {
  const { localRecord, lastServerRecord, serverRecord } = getRecordVersions(row, downloadedRecord)
  const mergedRecord = mergeHouseholds(localRecord, serverRecord, [lastServerRecord])
  const serverData = JSON.stringify(serverRecord)
  return markFamilyFileRowPendingReupload(row, { ...toColumns('familyFile', mergedRecord), serverData })
}

/**
 * Replaces the local members with the server's, and journals the former ones. Other local changes stay unsent, and a
 * refused household stays refused.
 */
export function overwriteFamilyFileWithServerMembers(
  row: LocalRow,
  downloadedRecord: StoredRecord,
): Promise<boolean> {
  const { id, headResidentName, headCertNum, familyMembers } = row
  const { localRecord, lastServerRecord, serverRecord } = getRecordVersions(row, downloadedRecord)
  journal.appendOp('familyFile', 'update', {
    id,
    headResidentName,
    headCertNum,
    // As JSON text, because the journal shortens long lists but not texts.
    overwrittenLocalMemberList: JSON.stringify(localRecord.familyMemberList ?? []),
    overwrittenLocalMembersText: familyMembers ?? '',
  })
  const { familyMemberList } = serverRecord
  const mergedRecord = mergeHouseholds({ ...localRecord, familyMemberList }, serverRecord, [
    { ...lastServerRecord, familyMemberList },
  ])
  const isSameAsServer = isSameValue(mergedRecord, serverRecord)
  return trySave(
    editRow('familyFile', id, {
      // Updates the columns, too, because the household may have got another head.
      ...toColumns('familyFile', mergedRecord),
      serverData: isSameAsServer ? null : JSON.stringify(serverRecord),
      ...(isSameAsServer && row.uploadStatus !== '上传失败' && { uploadStatus: '已上传', reason: '' }),
    }),
    `按用户选择采用服务器成员覆盖本机失败：${headResidentName}`,
  )
}

export const getKeepChoiceKey = ({ id }: Pick<LocalRow, 'id'>) => `keep-row-${id}`

/**
 * Keeps the selected household, or the suggested one if `key` matches none. The others are soft-deleted, so they can be
 * restored.
 */
export async function executeFamilyFileDedupeResolution(
  { memberRows, suggestedKeepRow }: DuplicateHouseholdConflict,
  choiceKey?: string,
): Promise<boolean> {
  const keptRow = memberRows.find((row) => getKeepChoiceKey(row) === choiceKey) ?? suggestedKeepRow
  const deletedIds = memberRows.filter(({ id }) => id !== keptRow.id).map(({ id }) => id)
  const deletionNote = { action: 'overwrite', table: 'familyFile', keptId: keptRow.id } as const
  const areDeleted = await trySave(
    softDeleteModel('familyFile', `id ${IN_LIST_SQL}`, deletionNote, [deletedIds]),
    '按用户选择软删同户主重复档案失败',
  )
  if (keptRow.uploadStatus !== '已上传') return areDeleted
  return (await markFamilyFileRowPendingReupload(keptRow)) && areDeleted
}
