/**
 * Households without a house number. The server assigns it when it receives the archive of the head, unless the head
 * still belongs to another household there.
 */
import { getSetOptions } from '@/config/cache'
import { IN_LIST } from '@/database/batches'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { parseRecord } from '@/records/stored'
import { DOUBT_REASONS } from './doubts'

/**
 * Selects uploaded archives of residents whose only household was created on this device, has no house number, and whom
 * the server lists in no other household.
 */
const MEMBERS_WITHOUT_HOUSE_NUMBER_SQL = `SELECT DISTINCT profile.id, profile.data FROM familyFile AS own
  CROSS JOIN familyMember AS member ON member.familyId = own.id
  CROSS JOIN profile ON ${buildResidentCondition('member.certNumId', 'profile.certNumId')}
  WHERE ifnull(own.houseNum, '') = '' AND ifnull(own.itemId, '') = '' AND ${notDeletedCondition('own')}
    AND +profile.uploadStatus = '已上传' AND ${notDeletedCondition('profile')}
    AND NOT EXISTS (
      SELECT 1 FROM familyMember AS same JOIN familyFile AS other ON other.id = same.familyId
      WHERE ${buildResidentCondition('member.certNumId', 'same.certNumId')}
        AND other.id != own.id AND ${notDeletedCondition('other')}
    )
    AND upper(member.certNumId) NOT IN (
      SELECT upper(ifnull(value ->> 'certNumId', ''))
      FROM familyFile AS former, json_each(iif(json_valid(former.serverData), former.serverData, '{}'), '$.familyMemberList')
      WHERE former.serverData IS NOT NULL AND former.itemId != '' AND type = 'object'
        AND ${notDeletedCondition('former')}
    )`

/**
 * Queues the archives of heads in such households for another upload, because they may have left their former household
 * since. The reason makes the upload check first whether a colleague has changed the archive. Returns their rows.
 */
export async function requeueHeadsWithoutHouseNumber(): Promise<{ id: number }[]> {
  // Some servers accept households without a house number.
  if (getSetOptions().houseNumCheck === false) return []
  const rows = await sqlModel<{ id: number; data: string }>(MEMBERS_WITHOUT_HOUSE_NUMBER_SQL)
  const heads = rows.filter(({ data }) => parseRecord(data)?.householderRel === 'y').map(({ id }) => ({ id }))
  await runQueuedSqliteWriteStatement(
    // Skips archives that were edited, because they are queued already.
    `UPDATE profile SET uploadStatus = '未上传', serverData = data, reason = ?
     WHERE uploadStatus = '已上传' AND id ${IN_LIST}`,
    [DOUBT_REASONS.unnumbered, heads.map(({ id }) => id)],
  )
  return heads
}
