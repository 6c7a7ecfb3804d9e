import { type Edit, type SavedRow, storeRecord } from '@/records/store-record'
import { fromRow, toRow } from './record'

export const saveConstitution = (edit: Edit): Promise<SavedRow> =>
  storeRecord({ table: 'chineseMedicine', edit, toRecord: fromRow, columns: toRow })
