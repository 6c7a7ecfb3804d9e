import { formatTime, readTime, today } from '@/common/dates'
import { unflatten } from '@/common/flatten'
import { text } from '@/common/values'
import { codesOf } from '@/forms/conditions'
import type { FormRecord } from '@/forms/types'
import { type Edit, type SavedRow, storeRecord } from '@/records/store-record'
import { DAMAGED } from './cards'
import { fromRow } from './open'
import { checkupSections } from './record'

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

/** `day` is that on which a new one was begun. */
export const saveCheckup = ({ id, read, shown, now }: Edit, day = today()): Promise<SavedRow> =>
  storeRecord({
    table: 'pushDatas',
    edit: { id, read, shown: withoutArm(shown), now: withoutArm(now) },
    toRecord: fromRow,
    columns: (record) => ({ ...columnsOf(record), ...(id === undefined && columnsOfNew(record, day)) }),
  })
