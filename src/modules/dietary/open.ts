/** What the page of a dietary follow-up begins with, and how its record is stored. */
import { formatTime, readTime, today } from '@/common/dates'
import { isSameIdNumber } from '@/common/id-card'
import { generateLocalRowId } from '@/common/row-id'
import { $toast } from '@/common/toast'
import { text } from '@/common/values'
import { findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import type { FormRecord } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { findArchive } from '@/records/archive'
import { Refusal } from '@/records/refusal'
import type { Edit, StoredEdit } from '@/records/store-record'
import { useAppStore } from '@/store/app'
import { knownFrom } from './form'
import { attemptOf, careItems, type DietaryRow, detailsOf, hasOrders, TABLE } from './records'
import { type Chosen, toStored } from './selector/selection'

const blank = {
  residentName: '',
  certNumId: '',
  phone: '',
  address: '',
  doctorId: '',
  doctorName: '',
  nextFlupDate: '',
  populationClass: '',
  remark: '',
}

export const newFollowUp = (known: FormRecord = {}): FormRecord => {
  const { doctorNo, name } = useAppStore().userInfo.doctorInfo ?? {}
  return {
    ...blank,
    visitDate: today(),
    doctorId: text(doctorNo),
    doctorName: text(name),
    tcmData: [],
    ...known,
  }
}

/** What the device can say of somebody by itself. */
export const knownOf = async (certNumId: string): Promise<FormRecord> =>
  knownFrom(await findArchive(certNumId))

/** Of somebody whom the archives know. */
async function followUpOf(certNumId: string): Promise<FormRecord> {
  const found = await findArchive(certNumId)
  if (!found) return newFollowUp()
  return newFollowUp({ residentName: found.residentName, certNumId, ...knownFrom(found) })
}

const given = (value: unknown) => (value === 'null' ? '' : text(value))

function fromRow(row: DietaryRow): FormRecord {
  const { remark, nextFlupDate, populationClass } = detailsOf(row.data)
  return {
    residentName: text(row.residentName),
    certNumId: text(row.certNumId),
    visitDate: formatTime(row.visitDate).slice(0, 10),
    phone: text(row.phone),
    address: text(row.address),
    doctorId: given(row.doctorId),
    doctorName: given(row.doctorName),
    populationClass: populationClass || text(row.populationClass),
    nextFlupDate,
    remark,
    tcmData: careItems(row.tcmData).map((item) => ({
      ...item,
      content: item.content || item.name || item.store_name || '',
      count: Number(item.count) || 1,
    })),
  }
}

export async function openFollowUp({ type, id, certNumId }: PageQuery): Promise<OpenedRecord> {
  if (!id) return { record: certNumId ? await followUpOf(text(certNumId)) : newFollowUp() }
  const [row] = await findModel<DietaryRow>(TABLE, `id = ? AND ${notDeletedCondition()}`, [id])
  if (!row) {
    $toast('找不到这条随访记录，可能已被删除')
    return { record: newFollowUp() }
  }
  if (type !== 'copy') return { record: fromRow(row), id: row.id }
  $toast('已复制内容，请修改后保存')
  const copied = { ...fromRow(row), visitDate: today() }
  // What was recommended to one resident may be meant for another now: it counts as written by the doctor.
  return { record: { ...copied, tcmData: [], remark: '' }, begun: { record: copied, origins: {} } }
}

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
    const mayBeOrdered = hasOrders(row.order_ids) || attemptOf(row.order_attempt)
    if (mayBeOrdered && !isSameIdNumber(row.certNumId, now.certNumId))
      throw new Refusal(`这条记录可能已有${row.residentName}的订单，不能改给其他居民，请另外新建`)
    await tx.editRow(TABLE, Number(id), toRow(now))
    return { id, ...stored, told: '修改成功' }
  })
