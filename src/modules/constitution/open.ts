/** What the page of a constitution record begins with: a stored one, or a new one with what is known of the resident. */
import { dayOf, today } from '@/common/dates'
import { $toast } from '@/common/toast'
import { text } from '@/common/values'
import { findModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { carryOver } from '@/forms/natures'
import type { FormRecord } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-resident-record'
import { type HandedOver, navigationState } from '@/navigation/shared-state'
import type { PageQuery } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { type Edit, type StoredRow, storeRecord } from '@/records/store-record'
import { readRecord, type StoredRecord } from '@/records/stored'
import { constitutionForm } from './form'
import { blankConstitution, fromRow, toRow } from './record'

const table = 'chineseMedicine'

/** Where a visit keeps what this record asks for, too: those of other kinds give the resident alone. */
const FROM_VISIT: Partial<Record<number, Readonly<Record<string, string>>>> = {
  [recordKinds.hypertension.type]: { height: 'height', weight: 'weight', waistline: 'bodyMassIndex' },
  [recordKinds.diabetes.type]: { height: 'height', weight: 'currentWeight', waistline: 'currentBodMasIndx' },
}

const personIn = (row: StoredRecord, visit: StoredRecord = {}): FormRecord => ({
  certNumId: text(visit.certNumId || row.certNumId),
  residentName: text(visit.residentName || row.residentName),
})

/** What the list before has handed over. */
function handedOver({ type, data }: HandedOver): OpenedRecord {
  const visit = type === 'suifang' && readRecord(data.data)
  if (!visit) return { record: personIn(data) }
  const values = Object.entries(FROM_VISIT[Number(data.type)] ?? {}).map(([key, name]) => [key, visit[name]])
  const measured = carryOver(constitutionForm, Object.fromEntries(values), dayOf(data.followupDate), today())
  return {
    record: { ...personIn(data, visit), ...measured.record },
    origins: measured.origins,
    isCopied: values.length > 0,
  }
}

export const newConstitution = (known: FormRecord = {}): FormRecord => ({ ...blankConstitution(), ...known })

export async function openConstitution({ appId, type }: PageQuery): Promise<OpenedRecord> {
  if (appId) {
    const condition = `appId = ? AND ${notDeletedCondition()}`
    const [row] = await findModel<TableRow<typeof table>>(table, condition, [appId])
    if (row) return { record: fromRow(row), id: row.appId }
    $toast('找不到这份中医药记录，可能已被删除')
  }
  const { record, ...known } =
    (type === 'nav' && navigationState.navData && handedOver(navigationState.navData)) || {}
  return { ...known, record: newConstitution({ assesTime: today(), ...record }) }
}

export const saveConstitution = (edit: Edit): Promise<StoredRow> =>
  storeRecord({ table, edit, toRecord: fromRow, columns: toRow })
