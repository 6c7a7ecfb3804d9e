import { formatTime } from '@/common/dates'
import { toText } from '@/common/values'
import {
  findSpecialArchive,
  REPLACES_SENT_ARCHIVE_MESSAGE,
  upsertSpecialArchiveStorageEntry,
  wasSpecialArchiveSent,
} from '@/database/special-archives'
import { recordKinds } from '@/records/kinds'
import { UserFacingError } from '@/records/refusal'
import { mergeEdit, type RecordEdit, type SavedRecord } from '@/records/store-record'
import type { SpecialArchiveForm } from './form'

/** The list holds only what waits for its upload, so an archive is stored also when nothing was changed. */
export function saveSpecialArchive(
  { kind, notesCreation }: SpecialArchiveForm,
  edit: RecordEdit,
): SavedRecord {
  const { storedAs } = recordKinds[kind]
  const certNumId = toText(edit.now.certNumId).trim()
  try {
    // The resident may have got an archive since the page was opened, which knows more than this one began with.
    const joined = mergeEdit(edit, findSpecialArchive(storedAs, certNumId) ?? {})
    const record = {
      ...joined,
      ...(notesCreation && !joined.createTime && { createTime: formatTime(Date.now()) }),
      certNumId,
      uploadStatus: '2',
      reason: '',
    }
    upsertSpecialArchiveStorageEntry(storedAs, record)
    return {
      id: certNumId,
      record,
      read: record,
      told: wasSpecialArchiveSent(storedAs, certNumId)
        ? `保存成功\n${REPLACES_SENT_ARCHIVE_MESSAGE}`
        : undefined,
    }
  } catch (cause) {
    throw new UserFacingError('保存失败：专档名单已损坏', { cause })
  }
}
