/**
 * Loads a constitution record for its page, or creates one. A new one can start with values from the visit or archive
 * that the doctor has selected.
 */
import { today } from '@/common/dates'
import { findModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { RecordDeletedError } from '@/records/user-facing-errors'
import { openRecordFromListRow } from '@/visits/open-from-list-row'
import { constitutionForm } from './form'
import { constitutionImportMapping } from './import'
import { constitutionRowToForm, createBlankConstitution } from './record'

const table = 'chineseMedicine'

async function findConstitution(condition: string, values: unknown[]): Promise<OpenedRecord | undefined> {
  const where = `${condition} AND ${notDeletedCondition()} ORDER BY appId DESC LIMIT 1`
  const [row] = await findModel<TableRow<typeof table>>(table, where, values)
  return row && { record: constitutionRowToForm(row), id: row.appId }
}

/**
 * Finds the resident's record of this day. The page opens it instead of a new one, which the server would store as a
 * duplicate.
 */
export async function findConstitutionOfDay(
  certNumId: string,
  day = today(),
): Promise<OpenedRecord | undefined> {
  const openedRecord = await findConstitution(`${buildResidentCondition()} AND assesTime = ?2`, [
    certNumId,
    day,
  ])
  return openedRecord && { ...openedRecord, isFound: true }
}

/** The list passes the row ID as `appId`, and the page passes it as `id` to reload its record. */
export async function openConstitution({ appId, id = appId, type }: PageQuery): Promise<OpenedRecord> {
  if (id) {
    const openedRecord = await findConstitution('appId = ?', [id])
    if (!openedRecord) throw new RecordDeletedError('找不到这份中医药记录，可能已被删除')
    return openedRecord
  }
  const { record, ...details }: Partial<OpenedRecord> =
    type === 'nav'
      ? await openRecordFromListRow(constitutionForm, constitutionImportMapping, findConstitutionOfDay)
      : {}
  return { ...details, record: { ...createBlankConstitution(), assesTime: today(), ...record } }
}
