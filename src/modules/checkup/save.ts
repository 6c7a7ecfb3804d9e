import { formatTime, parseTime, today } from '@/common/dates'
import { unflatten } from '@/common/flatten'
import { toRecords, toText } from '@/common/values'
import { toCodes } from '@/forms/conditions'
import { getFormerResidentWarning } from '@/forms/former-resident'
import { deleteInterruptedFormsOf } from '@/forms/interrupted-forms'
import type { FormRecord } from '@/forms/types'
import { type RecordEdit, type SavedRow, saveRecord } from '@/records/store-record'
import type { StoredRecord } from '@/records/stored-record'
import { DAMAGED_SECTIONS_KEY } from './cards'
import { canBeSameCheckup, checkupRowToForm } from './open'
import { checkupSections, isBlankRow } from './record'
import { checkupKind } from './registration'

function toColumns(record: FormRecord) {
  const nestedRecord = unflatten(record)
  const damagedSections = toCodes(record[DAMAGED_SECTIONS_KEY])
  const sectionsToSave = checkupSections.filter((section) => !damagedSections.includes(section))
  return {
    certNumId: toText(record.certNumId),
    residentName: toText(record.residentName),
    ...Object.fromEntries(sectionsToSave.map((section) => [section, JSON.stringify(nestedRecord[section])])),
  }
}

/** Returns further columns with which a new row starts. `day` is the day on which the check-up was begun. */
function toInitialColumns({ barcodeNum }: FormRecord, day: string) {
  const now = Math.floor(Date.now() / 1000) * 1000
  const examTime = day === today() ? now : (parseTime(`${day} 12:00:00`, 'local') ?? now)
  return {
    examDate: formatTime(examTime),
    examDateTamp: examTime,
    barcodeNum: toText(barcodeNum),
    ...{ hx: null, sex: '', age: '', infoNum: '' },
  }
}

/** The form uses the measured arm only to fill in readings, so it isn't stored. */
const omitMeasuredArm = ({ measuredArm: _, ...record }: FormRecord) => record

const HOSPITAL_STAYS_KEY = 'treatmentData.treatmentHistorys'

/**
 * Gives each new hospital stay with content an `id`. The server needs it to recognise the stay later, even after the
 * doctor has cleared it.
 */
function withStayIds(record: FormRecord, saveTime: number): FormRecord {
  if (!record[HOSPITAL_STAYS_KEY]) return record
  const addId = (stay: StoredRecord, position: number) =>
    stay.id || isBlankRow(stay) ? stay : { ...stay, id: String(saveTime + position) }
  return { ...record, [HOSPITAL_STAYS_KEY]: toRecords<StoredRecord>(record[HOSPITAL_STAYS_KEY]).map(addId) }
}

/** `day` is the day on which a new check-up was begun. */
export async function saveCheckup({ id, read, shown, now }: RecordEdit, day = today()): Promise<SavedRow> {
  const saveTime = Date.now()
  const [shownRecord, currentRecord] = [shown, now].map((version) =>
    withStayIds(omitMeasuredArm(version), saveTime),
  )
  const { before: formerRow, ...savedCheckup } = await saveRecord({
    table: 'pushDatas',
    edit: { id, read, shown: shownRecord!, now: currentRecord! },
    toRecord: checkupRowToForm,
    columns: (record, row) => ({
      ...toColumns(record),
      ...(row ? { barcodeNum: row.barcodeNum || toText(record.barcodeNum) } : toInitialColumns(record, day)),
    }),
  })
  const isSameCheckup = (interruptedRecord: FormRecord, interruptedDay?: string) =>
    interruptedDay === day && canBeSameCheckup(interruptedRecord, savedCheckup.record)
  if (id === undefined)
    deleteInterruptedFormsOf(checkupKind.page, savedCheckup.record.certNumId, isSameCheckup)
  return { ...savedCheckup, told: getFormerResidentWarning(formerRow, savedCheckup.record) }
}
