/** What the page of a constitution record begins with: a stored one, or a new one with what is known of the resident. */
import { today } from '@/common/dates'
import { findModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { RecordDeletedError } from '@/records/refusal'
import { createFromHandedOver } from '@/visits/hand-over'
import { constitutionForm } from './form'
import { constitutionImport } from './import'
import { constitutionRowToForm, createBlankConstitution } from './record'

const table = 'chineseMedicine'

async function findConstitution(condition: string, values: unknown[]): Promise<OpenedRecord | undefined> {
  const where = `${condition} AND ${notDeletedCondition()} ORDER BY appId DESC LIMIT 1`
  const [row] = await findModel<TableRow<typeof table>>(table, where, values)
  return row && { record: constitutionRowToForm(row), id: row.appId }
}

/** With which the doctor goes on: the server would keep a second one beside it. */
export async function findConstitutionOfDay(
  certNumId: string,
  day = today(),
): Promise<OpenedRecord | undefined> {
  const found = await findConstitution(`${buildResidentCondition()} AND assesTime = ?2`, [certNumId, day])
  return found && { ...found, isFound: true }
}

/** The list names the record by its key, and the page by `id` what it has open. */
export async function openConstitution({ appId, id = appId, type }: PageQuery): Promise<OpenedRecord> {
  if (id) {
    const found = await findConstitution('appId = ?', [id])
    if (!found) throw new RecordDeletedError('找不到这份中医药记录，可能已被删除')
    return found
  }
  const { record, ...known }: Partial<OpenedRecord> =
    type === 'nav'
      ? await createFromHandedOver(constitutionForm, constitutionImport, findConstitutionOfDay)
      : {}
  return { ...known, record: { ...createBlankConstitution(), assesTime: today(), ...record } }
}
