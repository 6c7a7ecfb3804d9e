/** What the page of a dietary follow-up begins with. */
import { formatTime, today } from '@/common/dates'
import { $toast } from '@/common/toast'
import { toText } from '@/common/values'
import { findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import type { FormRecord } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { findArchive } from '@/records/archive'
import { RecordDeletedError } from '@/records/refusal'
import { useAppStore } from '@/store/app'
import { getValuesFromArchive } from './form'
import { DIETARY_TABLE, type DietaryRow, parseCareItems, parseDetails } from './record'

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

export const createFollowUp = (known: FormRecord = {}): FormRecord => {
  const { doctorNo, name } = useAppStore().userInfo.doctorInfo ?? {}
  return {
    ...blank,
    visitDate: today(),
    doctorId: toText(doctorNo),
    doctorName: toText(name),
    tcmData: [],
    ...known,
  }
}

/** What the device can say of somebody by itself. */
export const findResidentValues = async (certNumId: string): Promise<FormRecord> =>
  getValuesFromArchive(await findArchive(certNumId))

/** Of somebody whom the archives know. */
async function followUpOf(certNumId: string): Promise<FormRecord> {
  const found = await findArchive(certNumId)
  if (!found) return createFollowUp()
  return createFollowUp({ residentName: found.residentName, certNumId, ...getValuesFromArchive(found) })
}

const given = (value: unknown) => (value === 'null' ? '' : toText(value))

function fromRow(row: DietaryRow): FormRecord {
  const { remark, nextFlupDate, populationClass } = parseDetails(row.data)
  return {
    residentName: toText(row.residentName),
    certNumId: toText(row.certNumId),
    visitDate: formatTime(row.visitDate).slice(0, 10),
    phone: toText(row.phone),
    address: toText(row.address),
    doctorId: given(row.doctorId),
    doctorName: given(row.doctorName),
    populationClass: populationClass || toText(row.populationClass),
    nextFlupDate,
    remark,
    tcmData: parseCareItems(row.tcmData).map((item) => ({
      ...item,
      content: item.content || item.name || item.store_name || item.foodName || '',
      count: Number(item.count) || 1,
    })),
  }
}

export async function openFollowUp({ type, id, certNumId }: PageQuery): Promise<OpenedRecord> {
  if (!id) return { record: certNumId ? await followUpOf(toText(certNumId)) : createFollowUp() }
  const [row] = await findModel<DietaryRow>(DIETARY_TABLE, `id = ? AND ${notDeletedCondition()}`, [id])
  if (!row) throw new RecordDeletedError('找不到这条随访记录，可能已被删除')
  if (type !== 'copy') return { record: fromRow(row), id: row.id }
  $toast('已复制内容，请修改后保存')
  const known = fromRow(row)
  const isAhead = toText(known.nextFlupDate) > today()
  const copied = { ...known, visitDate: today(), nextFlupDate: isAhead ? known.nextFlupDate : '' }
  // What was recommended to one resident may be meant for another now: it counts as written by the doctor.
  return { record: { ...copied, tcmData: [], remark: '' }, begun: { record: copied, origins: {} } }
}
