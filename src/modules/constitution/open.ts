/** What the page of a constitution record begins with: a stored one, or a new one with what is known of the resident. */
import { today } from '@/common/dates'
import { findModel } from '@/database/connection'
import { ofResident } from '@/database/residents'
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

async function findConstitution(condition: string, values: unknown[]): Promise<OpenedRecord | undefined> {
  const where = `${condition} AND ${notDeletedCondition()} ORDER BY appId DESC LIMIT 1`
  const [row] = await findModel<TableRow<typeof table>>(table, where, values)
  return row && { record: fromRow(row), id: row.appId }
}

/** With which the doctor goes on: the server would keep a second one beside it. */
export async function constitutionOfDay(certNumId: string, day = today()): Promise<OpenedRecord | undefined> {
  const found = await findConstitution(`${ofResident()} AND assesTime = ?2`, [certNumId, day])
  return found && { ...found, isFound: true }
}

/** The list names the record by its key, and the page by `id` what it has open. */
export async function openConstitution({ appId, id = appId, type }: PageQuery): Promise<OpenedRecord> {
  if (id) {
    const found = await findConstitution('appId = ?', [id])
    if (!found) throw new Gone('找不到这份中医药记录，可能已被删除')
    return found
  }
  const { record, ...known }: Partial<OpenedRecord> =
    type === 'nav' ? await handedOver(constitutionForm, constitutionImport, constitutionOfDay) : {}
  return { ...known, record: { ...newConstitution(), assesTime: today(), ...record } }
}
