/*
 * Stores an edited constitution record through the shared save routine, then cleans up interrupted
 * forms and adds a warning that is based on the row before the save.
 */
import { getFormerResidentWarning } from '@/forms/former-resident'
import { deleteInterruptedFormsOf } from '@/forms/interrupted-forms'
import { type RecordEdit, type SavedRow, saveRecord } from '@/records/store-record'
import { constitutionRowToForm, formToConstitutionRow } from './record'
import { constitutionKind } from './registration'

export async function saveConstitution(edit: RecordEdit): Promise<SavedRow> {
  const { before: formerRow, ...savedRecord } = await saveRecord({
    table: 'chineseMedicine',
    edit,
    toRecord: constitutionRowToForm,
    columns: formToConstitutionRow,
  })
  const { certNumId, assesTime } = savedRecord.record
  // An edit without an ID created a new record. Only then are interrupted forms deleted, and only
  // those of the same resident and day.
  if (edit.id === undefined)
    deleteInterruptedFormsOf(
      constitutionKind.page,
      certNumId,
      (interruptedRecord) => interruptedRecord.assesTime === assesTime,
    )
  return { ...savedRecord, told: getFormerResidentWarning(formerRow, savedRecord.record) }
}
