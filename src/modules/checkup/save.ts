import { formatTime, parseTime, today } from '@/common/dates'
import { unflatten } from '@/common/flatten'
import { toRecords, toText } from '@/common/values'
import { toCodes } from '@/forms/conditions'
import { getFormerResidentWarning } from '@/forms/former-resident'
import { deleteInterruptedFormsOf } from '@/forms/interrupted'
import type { FormRecord } from '@/forms/types'
import { type RecordEdit, type SavedRow, saveRecord } from '@/records/store-record'
import type { StoredRecord } from '@/records/stored'
import { DAMAGED_SECTIONS_KEY } from './cards'
import { checkupRowToForm, hasSameExamNumber } from './open'
import { checkupSections, isBlankRow } from './record'
import { checkup } from './registration'

function columnsOf(record: FormRecord) {
  const parts = unflatten(record)
  const damaged = toCodes(record[DAMAGED_SECTIONS_KEY])
  const sections = checkupSections.filter((section) => !damaged.includes(section))
  return {
    certNumId: toText(record.certNumId),
    residentName: toText(record.residentName),
    ...Object.fromEntries(sections.map((section) => [section, JSON.stringify(parts[section])])),
  }
}

/** Of the day on which it was begun. Later saves change nothing of it. */
function columnsOfNew({ barcodeNum }: FormRecord, day: string) {
  const now = Math.floor(Date.now() / 1000) * 1000
  const time = day === today() ? now : (parseTime(`${day} 12:00:00`, 'local') ?? now)
  return {
    examDate: formatTime(time),
    examDateTamp: time,
    barcodeNum: toText(barcodeNum),
    ...{ hx: null, sex: '', age: '', infoNum: '' },
  }
}

/** The arm that the monitor is put on is a matter of the page. */
const withoutArm = ({ measuredArm: _, ...record }: FormRecord) => record

const STAYS = 'treatmentData.treatmentHistorys'

/**
 * By its `id` the server knows a hospital stay again, also when it is emptied. One that was emptied before any save never
 * was there.
 */
function withStayIds(record: FormRecord, time: number): FormRecord {
  if (!record[STAYS]) return record
  const withId = (stay: StoredRecord, position: number) =>
    stay.id || isBlankRow(stay) ? stay : { ...stay, id: String(time + position) }
  return { ...record, [STAYS]: toRecords<StoredRecord>(record[STAYS]).map(withId) }
}

/** `day` is that on which a new one was begun. */
export async function saveCheckup({ id, read, shown, now }: RecordEdit, day = today()): Promise<SavedRow> {
  const time = Date.now()
  const [before, record] = [shown, now].map((one) => withStayIds(withoutArm(one), time))
  const { before: former, ...saved } = await saveRecord({
    table: 'pushDatas',
    edit: { id, read, shown: before!, now: record! },
    toRecord: checkupRowToForm,
    columns: (record, row) => ({
      ...columnsOf(record),
      ...(row ? { barcodeNum: row.barcodeNum || toText(record.barcodeNum) } : columnsOfNew(record, day)),
    }),
  })
  const isSame = (begun: FormRecord, begunOn?: string) =>
    begunOn === day && hasSameExamNumber(begun, saved.record)
  if (id === undefined) deleteInterruptedFormsOf(checkup.page, saved.record.certNumId, isSame)
  return { ...saved, told: getFormerResidentWarning(former, saved.record) }
}
