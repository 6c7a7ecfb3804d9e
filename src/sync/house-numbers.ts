/**
 * Finds households without a house number. The server assigns it when it receives the archive of the head, unless it
 * still lists the head in another household.
 */
import { getSetOptions } from '@/config/cache'
import { IN_LIST_SQL } from '@/database/batches'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { parseRecord } from '@/records/stored-record'
import { DOUBT_REASONS } from './doubt-reasons'

/**
 * Selects the uploaded archives of residents whose only household has neither a house number nor a server identifier,
 * unless the server lists them in another household.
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
 * Queues the archives of heads without a house number for another upload, because they may have left their former
 * household since. The upload checks first whether a colleague has changed the archive. Returns the rows of the
 * archives.
 */
export async function requeueHeadsWithoutHouseNumber(): Promise<{ id: number }[]> {
  // Some servers accept households without a house number.
  if (getSetOptions().houseNumCheck === false) return []
  const memberArchives = await sqlModel<{ id: number; data: string }>(MEMBERS_WITHOUT_HOUSE_NUMBER_SQL)
  const headArchives = memberArchives
    .filter(({ data }) => parseRecord(data)?.householderRel === 'y')
    .map(({ id }) => ({ id }))
  await runQueuedSqliteWriteStatement(
    // Skips archives that were edited, because they are queued already.
    `UPDATE profile SET uploadStatus = '未上传', serverData = data, reason = ?
     WHERE uploadStatus = '已上传' AND id ${IN_LIST_SQL}`,
    [DOUBT_REASONS.unnumbered, headArchives.map(({ id }) => id)],
  )
  return headArchives
}
