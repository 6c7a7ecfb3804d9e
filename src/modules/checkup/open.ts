/**
 * Loads a check-up for its page, or creates one. A new one can start with values from the visit or archive that the
 * doctor has selected.
 */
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
import { parseRecord } from '@/records/stored-record'
import { RecordDeletedError } from '@/records/user-facing-errors'
import { useAppStore } from '@/store/app'
import { openRecordFromListRow } from '@/visits/open-from-list-row'
import { getDefaultDoctor } from '@/widgets/default-doctor'
import { DAMAGED_SECTIONS_KEY } from './cards'
import { checkupForm } from './form'
import { checkupImportMapping } from './import'
import { blankCheckup, checkupSections, findDamagedSections, withUniqueIds } from './record'
import { VITAL_SIGNS_KEY } from './sections/general-condition'

/** Storage key of the doctor who was last selected as assessor. */
export const LAST_ASSESSOR_KEY = 'comCheckAssesDocInfo'

export const toAssessorFields = ({ name, doctorNo }: Pick<Doctor, 'name' | 'doctorNo'>): FormRecord => ({
  [`${VITAL_SIGNS_KEY}.assesDoc`]: name,
  [`${VITAL_SIGNS_KEY}.assesDocId`]: doctorNo,
  'oldElderData.assesDoc': name,
  'oldElderData.assesDocId': doctorNo,
})

/** Returns the arm for which blood pressure readings are filled in, unless the doctor selects the other one. */
const getDefaultArm = () => (String(useAppStore().setOptions.bloodPressureSyncSet) === '2' ? 'right' : 'left')

export function createBlankCheckup(): FormRecord {
  const id = String(Date.now())
  const record = flatten(safeDeepClone(blankCheckup))
  const listKeys = ['treatmentData.treatmentMadications', 'treatmentData.treatmentPreventions']
  return {
    residentName: '',
    certNumId: '',
    barcodeNum: '',
    measuredArm: getDefaultArm(),
    ...record,
    ...Object.fromEntries(
      listKeys.map((key) => [key, toRecords(record[key]).map((row) => ({ ...row, id }))]),
    ),
    ...toAssessorFields(getDefaultDoctor(LAST_ASSESSOR_KEY)),
    'oldElderData.assessTime': today(),
  }
}

const HOSPITAL_STAYS_KEY = 'treatmentData.treatmentHistorys'

export function checkupRowToForm(row: TableRow<'pushDatas'>): FormRecord {
  const damagedSections = findDamagedSections(row)
  if (damagedSections.length) console.error('JSON解析失败', damagedSections.join())
  const sectionEntries = checkupSections
    .filter((section) => !damagedSections.includes(section))
    .map((section) => [section, { ...blankCheckup[section], ...parseRecord(row[section]) }])
  const record = flatten(safeDeepClone(Object.fromEntries(sectionEntries)))
  return {
    residentName: toText(row.residentName),
    certNumId: toText(row.certNumId),
    barcodeNum: toText(row.barcodeNum),
    measuredArm: getDefaultArm(),
    [DAMAGED_SECTIONS_KEY]: damagedSections,
    ...record,
    ...(Array.isArray(record[HOSPITAL_STAYS_KEY]) && {
      [HOSPITAL_STAYS_KEY]: withUniqueIds(toRecords(record[HOSPITAL_STAYS_KEY])),
    }),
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

/**
 * Finds the resident's check-up of this day. The page opens it instead of a new one, which the server would store as a
 * duplicate.
 */
export async function findCheckupOfDay(certNumId: string, day = today()): Promise<OpenedRecord | undefined> {
  const openedCheckup = await findCheckup(`${buildResidentCondition()} AND date(examDate) = ?2`, [
    certNumId,
    day,
  ])
  return openedCheckup && { ...openedCheckup, isFound: true }
}

/**
 * Returns false only if both check-ups have an exam number, and the numbers differ. A check-up without a number may get
 * one later.
 */
export function canBeSameCheckup(...records: readonly FormRecord[]): boolean {
  const [firstExamNumber, secondExamNumber] = records.map(({ barcodeNum }) => toText(barcodeNum).trim())
  return !firstExamNumber || !secondExamNumber || firstExamNumber === secondExamNumber
}

export async function openCheckup({ id, type }: PageQuery): Promise<OpenedRecord> {
  if (id) {
    const openedCheckup = await findCheckup('id = ?', [id])
    if (!openedCheckup) throw new RecordDeletedError('找不到这份体检，可能已被删除')
    return openedCheckup
  }
  if (type !== 'nav') return { record: createBlankCheckup() }
  const { record, ...details } = await openRecordFromListRow(
    checkupForm,
    checkupImportMapping,
    findCheckupOfDay,
  )
  return { ...details, record: details.isFound ? record : { ...createBlankCheckup(), ...record } }
}
