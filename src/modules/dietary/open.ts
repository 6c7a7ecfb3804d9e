/** Opens a dietary follow-up: a stored one, a copy or a new one. */
import { formatTime, today } from '@/common/dates'
import { $toast } from '@/common/toast'
import { toText } from '@/common/values'
import { findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import type { FormRecord } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { findArchive } from '@/records/archive'
import { RecordDeletedError } from '@/records/user-facing-errors'
import { useAppStore } from '@/store/app'
import { getValuesFromArchive } from './form'
import { DIETARY_TABLE, type DietaryRow, parseCareItems, parseDataColumn } from './record'

/**
 * `visitDate` and `tcmData` are missing here because `createFollowUp` makes them for each form:
 * the day must be the current one, and a shared array could carry products from one form into
 * another.
 */
const blankFollowUp = {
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

/**
 * The initial values come last and so replace the defaults, including the current user as the
 * doctor.
 */
export const createFollowUp = (initialValues: FormRecord = {}): FormRecord => {
  const { doctorNo, name } = useAppStore().userInfo.doctorInfo ?? {}
  return {
    ...blankFollowUp,
    visitDate: today(),
    doctorId: toText(doctorNo),
    doctorName: toText(name),
    tcmData: [],
    ...initialValues,
  }
}

export const findValuesInArchive = async (certNumId: string): Promise<FormRecord> =>
  getValuesFromArchive(await findArchive(certNumId))

async function createFollowUpForResident(certNumId: string): Promise<FormRecord> {
  const archiveRow = await findArchive(certNumId)
  // Without an archive the form opens blank, without the identity number as well.
  if (!archiveRow) return createFollowUp()
  return createFollowUp({
    residentName: archiveRow.residentName,
    certNumId,
    ...getValuesFromArchive(archiveRow),
  })
}

/**
 * The stored doctor columns can hold the word 'null' as text, which the form would otherwise show
 * as a name.
 */
const nullTextToEmpty = (value: unknown) => (value === 'null' ? '' : toText(value))

/**
 * Combines the columns of a row with the values kept in its `data` column. The population class
 * from `data` wins over the one in its own column. Products get a `content` from the first name
 * they have and a `count` of at least a usable number: {name: '茶', count: 0} becomes content 茶 and
 * count 1.
 */
function toFormRecord(row: DietaryRow): FormRecord {
  const { remark, nextFlupDate, populationClass } = parseDataColumn(row.data)
  return {
    residentName: toText(row.residentName),
    certNumId: toText(row.certNumId),
    visitDate: formatTime(row.visitDate).slice(0, 10),
    phone: toText(row.phone),
    address: toText(row.address),
    doctorId: nullTextToEmpty(row.doctorId),
    doctorName: nullTextToEmpty(row.doctorName),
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

/**
 * Without an ID the form is new, filled from the archive if a resident is given. With an ID the
 * stored row is opened, or copied if `type` is 'copy'.
 */
export async function openFollowUp({ type, id, certNumId }: PageQuery): Promise<OpenedRecord> {
  if (!id)
    return { record: certNumId ? await createFollowUpForResident(toText(certNumId)) : createFollowUp() }
  // Leaves out deleted rows, so a link to a record deleted in the meantime ends in the error
  // below.
  const [row] = await findModel<DietaryRow>(DIETARY_TABLE, `id = ? AND ${notDeletedCondition()}`, [id])
  if (!row) throw new RecordDeletedError('找不到这条随访记录，可能已被删除')
  // The ID is returned for a stored record but not for a copy, which therefore isn't tied to the
  // row it came from.
  if (type !== 'copy') return { record: toFormRecord(row), id: row.id }
  $toast('已复制内容，请修改后保存')
  const storedRecord = toFormRecord(row)
  // Compares the days as text, which works for year-month-day texts of equal length. A next visit
  // planned for today counts as past, and the copy starts without it.
  const isNextVisitAhead = toText(storedRecord.nextFlupDate) > today()
  // Takes over the resident, doctor and products, but the visit is dated today.
  const copiedRecord = {
    ...storedRecord,
    visitDate: today(),
    nextFlupDate: isNextVisitAhead ? storedRecord.nextFlupDate : '',
  }
  // Leaves the products and the remark out of `record`, so that they count as the doctor's changes. These can be kept if
  // the copy is for another resident.
  return {
    record: { ...copiedRecord, tcmData: [], remark: '' },
    begun: { record: copiedRecord, origins: {} },
  }
}
