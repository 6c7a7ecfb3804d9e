/** What the page of a check-up begins with: a stored one, or a new one with what is known of the resident. */
import { safeDeepClone } from '@/common/clone'
import { storedTimeToDay, today } from '@/common/dates'
import { flatten } from '@/common/flatten'
import { toRecords, toText } from '@/common/values'
import type { Doctor } from '@/config/types'
import { findModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { FormRecord } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { RecordDeletedError } from '@/records/refusal'
import { parseRecord } from '@/records/stored'
import { useAppStore } from '@/store/app'
import { createFromHandedOver } from '@/visits/hand-over'
import { getDefaultDoctor } from '@/widgets/usual-doctor'
import { DAMAGED_SECTIONS_KEY } from './cards'
import { checkupForm } from './form'
import { checkupImport } from './import'
import { blankCheckup, checkupSections, findDamagedSections, withUniqueIds } from './record'
import { VITAL_SIGNS_KEY } from './sections/general-condition'

/** Where the picker of the assessing doctor keeps the last choice. */
export const DOCTOR_KEY = 'comCheckAssesDocInfo'

export const toAssessorFields = ({ name, doctorNo }: Pick<Doctor, 'name' | 'doctorNo'>): FormRecord => ({
  [`${VITAL_SIGNS_KEY}.assesDoc`]: name,
  [`${VITAL_SIGNS_KEY}.assesDocId`]: doctorNo,
  'oldElderData.assesDoc': name,
  'oldElderData.assesDocId': doctorNo,
})

/** The arm that the monitor is put on. */
const usualArm = () => (String(useAppStore().setOptions.bloodPressureSyncSet) === '2' ? 'right' : 'left')

export function createBlankCheckup(): FormRecord {
  const id = String(Date.now())
  const record = flatten(safeDeepClone(blankCheckup))
  const lists = ['treatmentData.treatmentMadications', 'treatmentData.treatmentPreventions']
  return {
    residentName: '',
    certNumId: '',
    barcodeNum: '',
    measuredArm: usualArm(),
    ...record,
    ...Object.fromEntries(lists.map((key) => [key, toRecords(record[key]).map((row) => ({ ...row, id }))])),
    ...toAssessorFields(getDefaultDoctor(DOCTOR_KEY)),
    'oldElderData.assessTime': today(),
  }
}

const STAYS = 'treatmentData.treatmentHistorys'

export function checkupRowToForm(row: TableRow<'pushDatas'>): FormRecord {
  const damaged = findDamagedSections(row)
  if (damaged.length) console.error('JSON解析失败', damaged.join())
  const sections = checkupSections
    .filter((section) => !damaged.includes(section))
    .map((section) => [section, { ...blankCheckup[section], ...parseRecord(row[section]) }])
  const record = flatten(safeDeepClone(Object.fromEntries(sections)))
  return {
    residentName: toText(row.residentName),
    certNumId: toText(row.certNumId),
    barcodeNum: toText(row.barcodeNum),
    measuredArm: usualArm(),
    [DAMAGED_SECTIONS_KEY]: damaged,
    ...record,
    ...(Array.isArray(record[STAYS]) && { [STAYS]: withUniqueIds(toRecords(record[STAYS])) }),
  }
}

async function findCheckup(condition: string, values: unknown[]): Promise<OpenedRecord | undefined> {
  const where = `${condition} AND ${notDeletedCondition()} ORDER BY examDateTamp DESC LIMIT 1`
  const [row] = await findModel<TableRow<'pushDatas'>>('pushDatas', where, values)
  return (
    row && {
      record: checkupRowToForm(row),
      id: Number(row.id),
      day: storedTimeToDay(row.examDateTamp || null),
    }
  )
}

/** Who comes back from the laboratory goes on with the check-up of that day: the server would keep two. */
export async function findCheckupOfDay(certNumId: string, day = today()): Promise<OpenedRecord | undefined> {
  const found = await findCheckup(`${buildResidentCondition()} AND date(examDate) = ?2`, [certNumId, day])
  return found && { ...found, isFound: true }
}

/** Another exam number is another check-up. */
export function hasSameExamNumber(...records: readonly FormRecord[]): boolean {
  const [one, other] = records.map(({ barcodeNum }) => toText(barcodeNum).trim())
  return !one || !other || one === other
}

export async function openCheckup({ id, type }: PageQuery): Promise<OpenedRecord> {
  if (id) {
    const found = await findCheckup('id = ?', [id])
    if (!found) throw new RecordDeletedError('找不到这份体检，可能已被删除')
    return found
  }
  if (type !== 'nav') return { record: createBlankCheckup() }
  const { record, ...known } = await createFromHandedOver(checkupForm, checkupImport, findCheckupOfDay)
  return { ...known, record: known.isFound ? record : { ...createBlankCheckup(), ...record } }
}
