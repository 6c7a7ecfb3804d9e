import { type Edit, type StoredRow, storeRecord } from '@/records/store-record'
import { fromRow, toRow } from './record'

export const saveConstitution = (edit: Edit): Promise<StoredRow> =>
  storeRecord({ table: 'chineseMedicine', edit, toRecord: fromRow, columns: toRow })
