import { tellOfFormer } from '@/forms/former-resident'
import { type Edit, type SavedRow, storeRecord } from '@/records/store-record'
import { fromRow, toRow } from './record'

export async function saveConstitution(edit: Edit): Promise<SavedRow> {
  const { before, ...saved } = await storeRecord({
    table: 'chineseMedicine',
    edit,
    toRecord: fromRow,
    columns: toRow,
  })
  return { ...saved, told: tellOfFormer(before, saved.record) }
}
