/** What the page of a check-up begins with: a stored one, or a new one with what is known of the resident. */
import { safeDeepClone } from '@/common/clone'
import { dayOf, today } from '@/common/dates'
import { flatten } from '@/common/flatten'
import { recordsOf, text } from '@/common/values'
import type { Doctor } from '@/config/types'
import { findModel } from '@/database/connection'
import { ofResident } from '@/database/residents'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { FormRecord } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { Gone } from '@/records/refusal'
import { readRecord } from '@/records/stored'
import { useAppStore } from '@/store/app'
import { handedOver } from '@/visits/hand-over'
import { usualDoctor } from '@/widgets/usual-doctor'
import { DAMAGED } from './cards'
import { checkupForm } from './form'
import { checkupImport } from './import'
import { blankCheckup, checkupSections, damagedSections, withOwnIds } from './record'
import { vital } from './sections/general-condition'

/** Where the picker of the assessing doctor keeps the last choice. */
export const DOCTOR_KEY = 'comCheckAssesDocInfo'

export const asAssessor = ({ name, doctorNo }: Pick<Doctor, 'name' | 'doctorNo'>): FormRecord => ({
  [`${vital}.assesDoc`]: name,
  [`${vital}.assesDocId`]: doctorNo,
  'oldElderData.assesDoc': name,
  'oldElderData.assesDocId': doctorNo,
})

/** The arm that the monitor is put on. */
const usualArm = () => (String(useAppStore().setOptions.bloodPressureSyncSet) === '2' ? 'right' : 'left')

export function newCheckup(): FormRecord {
  const id = String(Date.now())
  const record = flatten(safeDeepClone(blankCheckup))
  const lists = ['treatmentData.treatmentMadications', 'treatmentData.treatmentPreventions']
  return {
    residentName: '',
    certNumId: '',
    barcodeNum: '',
    measuredArm: usualArm(),
    ...record,
    ...Object.fromEntries(lists.map((key) => [key, recordsOf(record[key]).map((row) => ({ ...row, id }))])),
    ...asAssessor(usualDoctor(DOCTOR_KEY)),
    'oldElderData.assessTime': today(),
  }
}

const STAYS = 'treatmentData.treatmentHistorys'

export function fromRow(row: TableRow<'pushDatas'>): FormRecord {
  const damaged = damagedSections(row)
  if (damaged.length) console.error('JSON解析失败', damaged.join())
  const sections = checkupSections
    .filter((section) => !damaged.includes(section))
    .map((section) => [section, { ...blankCheckup[section], ...readRecord(row[section]) }])
  const record = flatten(safeDeepClone(Object.fromEntries(sections)))
  return {
    residentName: text(row.residentName),
    certNumId: text(row.certNumId),
    barcodeNum: text(row.barcodeNum),
    measuredArm: usualArm(),
    [DAMAGED]: damaged,
    ...record,
    ...(Array.isArray(record[STAYS]) && { [STAYS]: withOwnIds(recordsOf(record[STAYS])) }),
  }
}

async function findCheckup(condition: string, values: unknown[]): Promise<OpenedRecord | undefined> {
  const where = `${condition} AND ${notDeletedCondition()} ORDER BY examDateTamp DESC LIMIT 1`
  const [row] = await findModel<TableRow<'pushDatas'>>('pushDatas', where, values)
  return row && { record: fromRow(row), id: Number(row.id), day: dayOf(row.examDateTamp || null) }
}

/** Who comes back from the laboratory goes on with the check-up of that day: the server would keep two. */
export async function checkupOfDay(certNumId: string, day = today()): Promise<OpenedRecord | undefined> {
  const found = await findCheckup(`${ofResident()} AND date(examDate) = ?2`, [certNumId, day])
  return found && { ...found, isFound: true }
}

/** Another exam number is another check-up. */
export function isSameNumber(...records: readonly FormRecord[]): boolean {
  const [one, other] = records.map(({ barcodeNum }) => text(barcodeNum).trim())
  return !one || !other || one === other
}

export async function openCheckup({ id, type }: PageQuery): Promise<OpenedRecord> {
  if (id) {
    const found = await findCheckup('id = ?', [id])
    if (!found) throw new Gone('找不到这份体检，可能已被删除')
    return found
  }
  if (type !== 'nav') return { record: newCheckup() }
  const { record, ...known } = await handedOver(checkupForm, checkupImport, checkupOfDay)
  return { ...known, record: known.isFound ? record : { ...newCheckup(), ...record } }
}
