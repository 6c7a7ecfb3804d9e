import { formatTime } from '@/common/dates'
import { toText } from '@/common/values'
import {
  findSpecialArchive,
  REPLACES_SENT_ARCHIVE_MESSAGE,
  upsertSpecialArchiveStorageEntry,
  wasSpecialArchiveSent,
} from '@/database/special-archives'
import { recordKinds } from '@/records/kinds'
import { mergeEdit, type RecordEdit, type SavedRecord } from '@/records/store-record'
import { UserFacingError } from '@/records/user-facing-errors'
import type { SpecialArchiveForm } from './form'

/**
 * Stores the archive even if the doctor changed nothing: an upload may have removed it from the list while the page was
 * open, and only archives in the list are uploaded.
 */
export function saveSpecialArchive(
  { kind, notesCreation }: SpecialArchiveForm,
  edit: RecordEdit,
): SavedRecord {
  const { storedAs: storageKey } = recordKinds[kind]
  const certNumId = toText(edit.now.certNumId).trim()
  try {
    // Merges with an archive that the resident got after the page was opened, for example from a first visit.
    const mergedArchive = mergeEdit(edit, findSpecialArchive(storageKey, certNumId) ?? {})
    const record = {
      ...mergedArchive,
      ...(notesCreation && !mergedArchive.createTime && { createTime: formatTime(Date.now()) }),
      certNumId,
      uploadStatus: '2',
      reason: '',
    }
    upsertSpecialArchiveStorageEntry(storageKey, record)
    return {
      id: certNumId,
      record,
      read: record,
      told: wasSpecialArchiveSent(storageKey, certNumId)
        ? `保存成功\n${REPLACES_SENT_ARCHIVE_MESSAGE}`
        : undefined,
    }
  } catch (cause) {
    throw new UserFacingError('保存失败：专档名单已损坏', { cause })
  }
}
