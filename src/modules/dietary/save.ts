/*
 * Saves the form of a dietary follow-up as a new row or over an existing one. The form's record is
 * first converted to columns, and the write then runs in a transaction together with the checks
 * that it depends on. Each save marks the row as not uploaded, and an edit is refused if it would
 * move possible orders to another resident.
 */
import { parseTime } from '@/common/dates'
import { isSameIdNumber } from '@/common/id-card'
import { generateLocalRowId } from '@/common/row-ids'
import { toText } from '@/common/values'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import type { FormRecord } from '@/forms/types'
import type { RecordEdit, SavedRecord } from '@/records/store-record'
import { UserFacingError } from '@/records/user-facing-errors'
import { DIETARY_TABLE, type DietaryRow, mayHaveOrders } from './record'
import { type SelectedProduct, toStoredProducts } from './selector/selection'

/** Omits the columns with orders, so that a save never changes them. */
function toDietaryRow(record: FormRecord) {
  // `populationClass` is stored twice, in its own column and in the JSON of `data`. The other two
  // exist only in that JSON.
  const { remark, nextFlupDate, populationClass } = record
  return {
    residentName: toText(record.residentName),
    certNumId: toText(record.certNumId),
    visitDate: parseTime(record.visitDate, 'local') ?? Date.now(),
    phone: toText(record.phone),
    address: toText(record.address),
    doctorId: toText(record.doctorId),
    doctorName: toText(record.doctorName),
    populationClass: toText(populationClass),
    tcmData: JSON.stringify(toStoredProducts(record.tcmData as SelectedProduct[])),
    data: JSON.stringify({ remark, populationClass, nextFlupDate }),
    uploadStatus: '未上传',
    updateTime: Date.now(),
  }
}

export const saveDietaryFollowUp = ({ id, now }: RecordEdit): Promise<SavedRecord> =>
  runInTransaction(async (tx) => {
    const savedVersions = { record: now, read: now }
    if (id === undefined) {
      // The new ID also serves as the creation time.
      const newId = generateLocalRowId()
      const newRowColumns = { itemId: crypto.randomUUID(), createTime: newId, is_deleted: 0 }
      await tx.addModel(DIETARY_TABLE, { id: newId, ...newRowColumns, ...toDietaryRow(now) })
      return { id: newId, ...savedVersions }
    }
    // Read inside the transaction, so the checks below apply to the row as it is now, not as it
    // was when the form was opened.
    const [row] = await tx.findModel<DietaryRow>(DIETARY_TABLE, `id = ? AND ${notDeletedCondition()}`, [id])
    if (!row) throw new UserFacingError('这条随访记录已不存在，可能已被删除')
    // An unanswered order blocks the change as well. Correcting the name or phone stays possible
    // as long as the ID number is the same.
    if (mayHaveOrders(row) && !isSameIdNumber(row.certNumId, now.certNumId))
      throw new UserFacingError(`这条记录可能已有${row.residentName}的订单，不能改给其他居民，请另外新建`)
    await tx.editRow(DIETARY_TABLE, Number(id), toDietaryRow(now))
    return { id, ...savedVersions, told: '修改成功' }
  })
