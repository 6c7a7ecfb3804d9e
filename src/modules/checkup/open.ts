/** What the page of a check-up begins with: a stored one, or a new one with what is known of the resident. */
import { safeDeepClone } from '@/common/clone'
import { today } from '@/common/dates'
import { flatten } from '@/common/flatten'
import { $toast } from '@/common/toast'
import { recordsOf, text } from '@/common/values'
import { findModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { FormRecord } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-resident-record'
import { navigationState } from '@/navigation/shared-state'
import { type PageQuery, platform } from '@/platform'
import { blankCheckup, blankDrug, checkupSections } from '@/records/checkup'
import { recordKinds } from '@/records/kinds'
import { readRecord, type StoredRecord } from '@/records/stored'
import { useAppStore } from '@/store/app'
import { pressure, vital } from './sections/general-condition'

/** Where the picker of the assessing doctor keeps the last choice. */
export const DOCTOR_KEY = 'comCheckAssesDocInfo'

export const asAssessor = ({
  name = '',
  doctorNo = '',
}: {
  name?: unknown
  doctorNo?: unknown
}): FormRecord => ({
  [`${vital}.assesDoc`]: name,
  [`${vital}.assesDocId`]: doctorNo,
  'oldElderData.assesDoc': name,
  'oldElderData.assesDocId': doctorNo,
})

/** The arm that the monitor is put on. */
const usualArm = () => (String(useAppStore().setOptions.bloodPressureSyncSet) === '2' ? 'right' : 'left')

export function newCheckup(): FormRecord {
  const last = readRecord(platform.storage.get(DOCTOR_KEY)) ?? {}
  const { doctorInfo = {} } = useAppStore().userInfo
  const id = String(Date.now())
  const record = flatten(safeDeepClone(blankCheckup))
  const rows = Object.entries(record).filter(([key]) => key.startsWith('treatmentData.'))
  return {
    residentName: '',
    certNumId: '',
    barcodeNum: '',
    measuredArm: usualArm(),
    ...record,
    ...Object.fromEntries(rows.map(([key, list]) => [key, recordsOf(list).map((row) => ({ ...row, id }))])),
    ...asAssessor({ name: last.name || doctorInfo.name, doctorNo: last.doctorNo || doctorInfo.doctorNo }),
    'oldElderData.assessTime': today(),
  }
}

/** Where a follow-up keeps what a check-up asks for, too. */
const FROM_VISIT: Partial<Record<number, { values: Readonly<Record<string, string>>; drugs: string }>> = {
  [recordKinds.hypertension.type]: {
    values: {
      [`${vital}.pulseRate`]: 'rate',
      [`${vital}.height`]: 'height',
      [`${vital}.weight`]: 'weight',
      [`${vital}.bodyMassIndex`]: 'bodyMassIndex',
      [`${pressure}.bloodPressureRight1`]: 'systolicPress',
      [`${pressure}.bloodPressureRight2`]: 'diastolicPress',
    },
    drugs: 'hyptensFollowUpCurdrugstatList',
  },
  [recordKinds.diabetes.type]: {
    values: {
      [`${vital}.height`]: 'height',
      [`${vital}.weight`]: 'currentWeight',
      [`${vital}.bodyMassIndex`]: 'currentBodMasIndx',
      [`${pressure}.bloodPressureRight1`]: 'bloodPressure',
      [`${pressure}.bloodPressureRight2`]: 'bloodPressureTwo',
    },
    drugs: 'diabatesFollowUpCurdrugstatList',
  },
}

function fromVisit({ type, data, certNumId, residentName }: StoredRecord): FormRecord {
  const visit = readRecord(data) ?? {}
  const { values = {}, drugs: list = '' } = FROM_VISIT[Number(type)] ?? {}
  const drugs = recordsOf(visit[list])
  return {
    certNumId: text(visit.certNumId || certNumId),
    residentName: text(visit.residentName || residentName),
    ...Object.fromEntries(Object.entries(values).map(([key, name]) => [key, text(visit[name])])),
    ...(drugs.length && {
      'treatmentData.treatmentMadications': drugs.map(({ drugName }) => ({ ...blankDrug, drugName })),
    }),
  }
}

/** What the page before has handed over. */
function handedOver(): FormRecord {
  const { type, data } = navigationState.navData ?? {}
  if (!data) return {}
  if (type === 'suifang') return fromVisit(data)
  return { certNumId: text(data.certNumId), residentName: text(data.residentName) }
}

export function fromRow(row: TableRow<'pushDatas'>): FormRecord {
  const sections = checkupSections.map((section) => {
    const stored = readRecord(row[section])
    if (!stored && row[section]) console.error('JSON解析失败', section)
    return [section, { ...blankCheckup[section], ...stored }]
  })
  return {
    residentName: text(row.residentName),
    certNumId: text(row.certNumId),
    barcodeNum: text(row.barcodeNum),
    measuredArm: usualArm(),
    ...flatten(safeDeepClone(Object.fromEntries(sections))),
  }
}

export async function openCheckup({ id, type }: PageQuery): Promise<OpenedRecord> {
  if (id) {
    const condition = `id = ? AND ${notDeletedCondition()}`
    const [row] = await findModel<TableRow<'pushDatas'>>('pushDatas', condition, [id])
    if (row) return { record: fromRow(row), id: Number(row.id) }
    $toast('找不到这份体检，可能已被删除')
  }
  if (type !== 'nav') return { record: newCheckup() }
  return {
    record: { ...newCheckup(), ...handedOver() },
    isCopied: navigationState.navData?.type === 'suifang',
  }
}
