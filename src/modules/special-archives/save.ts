import { formatTime } from '@/common/dates'
import { isBlank, text } from '@/common/values'
import { findSpecialArchive, upsertSpecialArchiveStorageEntry } from '@/database/special-archives'
import { recordKinds } from '@/records/kinds'
import { Refusal } from '@/records/refusal'
import { type Edit, joinEdit, type StoredEdit } from '@/records/store-record'
import type { SpecialArchiveForm } from './form'

/** The list holds only what waits for its upload, so an archive is stored also when nothing was changed. */
export function saveArchive({ kind, notesCreation }: SpecialArchiveForm, { id, ...edit }: Edit): StoredEdit {
  const { storedAs } = recordKinds[kind]
  const certNumId = text(edit.now.certNumId).trim()
  try {
    const known = findSpecialArchive(storedAs, certNumId) ?? {}
    // The resident may have got an archive since the page was opened: what it knows more stays.
    const written = Object.fromEntries(Object.entries(edit.now).filter(([, value]) => !isBlank(value)))
    const joined = id === undefined ? { ...edit.now, ...known, ...written } : joinEdit(edit, known)
    const record = {
      ...joined,
      ...(notesCreation && !joined.createTime && { createTime: formatTime(Date.now()) }),
      certNumId,
      uploadStatus: '2',
      reason: '',
    }
    upsertSpecialArchiveStorageEntry(storedAs, record)
    return { id: certNumId, record, read: record }
  } catch (cause) {
    throw new Refusal('保存失败：专档名单已损坏', { cause })
  }
}
