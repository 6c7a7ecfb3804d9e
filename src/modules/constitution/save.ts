import { tellOfFormer } from '@/forms/former-resident'
import { forgetBegun } from '@/forms/interrupted'
import { type Edit, type SavedRow, storeRecord } from '@/records/store-record'
import { fromRow, toRow } from './record'
import { constitution } from './registration'

export async function saveConstitution(edit: Edit): Promise<SavedRow> {
  const { before, ...saved } = await storeRecord({
    table: 'chineseMedicine',
    edit,
    toRecord: fromRow,
    columns: toRow,
  })
  const { certNumId, assesTime } = saved.record
  if (edit.id === undefined)
    forgetBegun(constitution.page, certNumId, (begun) => begun.assesTime === assesTime)
  return { ...saved, told: tellOfFormer(before, saved.record) }
}
