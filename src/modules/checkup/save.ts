import { formatTime, readTime, today } from '@/common/dates'
import { unflatten } from '@/common/flatten'
import { recordsOf, text } from '@/common/values'
import { codesOf } from '@/forms/conditions'
import { tellOfFormer } from '@/forms/former-resident'
import { forgetBegun } from '@/forms/interrupted'
import type { FormRecord } from '@/forms/types'
import { type Edit, type SavedRow, storeRecord } from '@/records/store-record'
import type { StoredRecord } from '@/records/stored'
import { DAMAGED } from './cards'
import { fromRow, isSameNumber } from './open'
import { checkupSections, isBlankRow } from './record'
import { checkup } from './registration'

function columnsOf(record: FormRecord) {
  const parts = unflatten(record)
  const damaged = codesOf(record[DAMAGED])
  const sections = checkupSections.filter((section) => !damaged.includes(section))
  return {
    certNumId: text(record.certNumId),
    residentName: text(record.residentName),
    ...Object.fromEntries(sections.map((section) => [section, JSON.stringify(parts[section])])),
  }
}

/** Of the day on which it was begun. Later saves change nothing of it. */
function columnsOfNew({ barcodeNum }: FormRecord, day: string) {
  const now = Math.floor(Date.now() / 1000) * 1000
  const time = day === today() ? now : (readTime(`${day} 12:00:00`, 'local') ?? now)
  return {
    examDate: formatTime(time),
    examDateTamp: time,
    barcodeNum: text(barcodeNum),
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
  return { ...record, [STAYS]: recordsOf<StoredRecord>(record[STAYS]).map(withId) }
}

/** `day` is that on which a new one was begun. */
export async function saveCheckup({ id, read, shown, now }: Edit, day = today()): Promise<SavedRow> {
  const time = Date.now()
  const [before, record] = [shown, now].map((one) => withStayIds(withoutArm(one), time))
  const { before: former, ...saved } = await storeRecord({
    table: 'pushDatas',
    edit: { id, read, shown: before!, now: record! },
    toRecord: fromRow,
    columns: (record, row) => ({
      ...columnsOf(record),
      ...(row ? { barcodeNum: row.barcodeNum || text(record.barcodeNum) } : columnsOfNew(record, day)),
    }),
  })
  const isSame = (begun: FormRecord, begunOn?: string) => begunOn === day && isSameNumber(begun, saved.record)
  if (id === undefined) forgetBegun(checkup.page, saved.record.certNumId, isSame)
  return { ...saved, told: tellOfFormer(former, saved.record) }
}
