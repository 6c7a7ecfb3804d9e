/** What the page of a dietary follow-up begins with. */
import { formatTime, today } from '@/common/dates'
import { $toast } from '@/common/toast'
import { text } from '@/common/values'
import { findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import type { FormRecord } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { findArchive } from '@/records/archive'
import { Gone } from '@/records/refusal'
import { useAppStore } from '@/store/app'
import { knownFrom } from './form'
import { careItems, type DietaryRow, detailsOf, TABLE } from './record'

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
      content: item.content || item.name || item.store_name || item.foodName || '',
      count: Number(item.count) || 1,
    })),
  }
}

export async function openFollowUp({ type, id, certNumId }: PageQuery): Promise<OpenedRecord> {
  if (!id) return { record: certNumId ? await followUpOf(text(certNumId)) : newFollowUp() }
  const [row] = await findModel<DietaryRow>(TABLE, `id = ? AND ${notDeletedCondition()}`, [id])
  if (!row) throw new Gone('找不到这条随访记录，可能已被删除')
  if (type !== 'copy') return { record: fromRow(row), id: row.id }
  $toast('已复制内容，请修改后保存')
  const known = fromRow(row)
  const isAhead = text(known.nextFlupDate) > today()
  const copied = { ...known, visitDate: today(), nextFlupDate: isAhead ? known.nextFlupDate : '' }
  // What was recommended to one resident may be meant for another now: it counts as written by the doctor.
  return { record: { ...copied, tcmData: [], remark: '' }, begun: { record: copied, origins: {} } }
}
