/** What the page of a constitution record begins with: a stored one, or a new one with what is known of the resident. */
import { today } from '@/common/dates'
import { findModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { Gone } from '@/records/refusal'
import { handedOver } from '@/visits/hand-over'
import { constitutionForm } from './form'
import { constitutionImport } from './import'
import { fromRow, newConstitution } from './record'

const table = 'chineseMedicine'

export async function openConstitution({ appId, type }: PageQuery): Promise<OpenedRecord> {
  if (appId) {
    const condition = `appId = ? AND ${notDeletedCondition()}`
    const [row] = await findModel<TableRow<typeof table>>(table, condition, [appId])
    if (!row) throw new Gone('找不到这份中医药记录，可能已被删除')
    return { record: fromRow(row), id: row.appId }
  }
  const { record, ...known }: Partial<OpenedRecord> =
    type === 'nav' ? await handedOver(constitutionForm, constitutionImport) : {}
  return { ...known, record: { ...newConstitution(), assesTime: today(), ...record } }
}
