import { readTime } from '@/common/dates'
import { isSameIdNumber } from '@/common/id-card'
import { generateLocalRowId } from '@/common/row-id'
import { text } from '@/common/values'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import type { FormRecord } from '@/forms/types'
import { Refusal } from '@/records/refusal'
import type { Edit, StoredEdit } from '@/records/store-record'
import { type DietaryRow, mayBeOrdered, TABLE } from './record'
import { type Chosen, toStored } from './selector/selection'

/** Orders and what became of them stay with the row, whatever the form says. */
function toRow(record: FormRecord) {
  const { remark, nextFlupDate, populationClass } = record
  return {
    residentName: text(record.residentName),
    certNumId: text(record.certNumId),
    visitDate: readTime(record.visitDate, 'local') ?? Date.now(),
    phone: text(record.phone),
    address: text(record.address),
    doctorId: text(record.doctorId),
    doctorName: text(record.doctorName),
    populationClass: text(populationClass),
    tcmData: JSON.stringify(toStored(record.tcmData as Chosen[])),
    data: JSON.stringify({ remark, populationClass, nextFlupDate }),
    uploadStatus: '未上传',
    updateTime: Date.now(),
  }
}

export const saveFollowUp = ({ id, now }: Edit): Promise<StoredEdit> =>
  runInTransaction(async (tx) => {
    const stored = { record: now, read: now }
    if (id === undefined) {
      const created = generateLocalRowId()
      const columns = { itemId: crypto.randomUUID(), createTime: created, is_deleted: 0 }
      await tx.addModel(TABLE, { id: created, ...columns, ...toRow(now) })
      return { id: created, ...stored }
    }
    const [row] = await tx.findModel<DietaryRow>(TABLE, `id = ? AND ${notDeletedCondition()}`, [id])
    if (!row) throw new Refusal('这条随访记录已不存在，可能已被删除')
    if (mayBeOrdered(row) && !isSameIdNumber(row.certNumId, now.certNumId))
      throw new Refusal(`这条记录可能已有${row.residentName}的订单，不能改给其他居民，请另外新建`)
    await tx.editRow(TABLE, Number(id), toRow(now))
    return { id, ...stored, told: '修改成功' }
  })
