/*
 * Produces the record that the household form starts from. Only the query type `edit` reads the
 * database; other types get a blank household without a row id.
 */
import { findModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { blankHousehold } from '@/records/household'
import { RecordDeletedError, UserFacingError } from '@/records/user-facing-errors'
import { HOUSEHOLD_DELETED_MESSAGE, parseHouseholdRow } from './save'

export async function openHousehold({ type, id }: PageQuery): Promise<OpenedRecord> {
  // Cloned because `blankHousehold` is shared: edits to it would show up in the next new
  // household.
  if (type !== 'edit') return { record: structuredClone(blankHousehold) }
  const condition = `id = ? AND ${notDeletedCondition()}`
  const [row] = await findModel<TableRow<'familyFile'>>('familyFile', condition, [id])
  if (!row) throw new RecordDeletedError(HOUSEHOLD_DELETED_MESSAGE)
  // Unreadable `data` yields undefined, which must not open as an empty form.
  const record = parseHouseholdRow(row)
  if (!record) throw new UserFacingError('该家庭档案数据已损坏，请重新同步后再试（数据同步在登录页）')
  return { record, id: row.id }
}
