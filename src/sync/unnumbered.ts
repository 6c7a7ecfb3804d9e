/**
 * Households that wait for their number. The server gives it when the archive of the head arrives, unless it still had
 * them in another household then.
 */
import { getSetOptions } from '@/config/cache'
import { IN_LIST } from '@/database/batches'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { parseRecord } from '@/records/stored'
import { DOUBT_REASONS } from './doubts'

/** Uploaded archives of people whose only household was made here and has no number, and which the server has in no other. */
const UNNUMBERED = `SELECT DISTINCT profile.id, profile.data FROM familyFile AS own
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
 * The archives of their heads wait for their upload again: somebody may have taken them out of the other household since.
 * A colleague may also have corrected the archive, so the server's version is asked for first. Answers which they are.
 */
export async function requeueHeadsWithoutHouseNumber(): Promise<{ id: number }[]> {
  // Some servers take households without a number.
  if (getSetOptions().houseNumCheck === false) return []
  const rows = await sqlModel<{ id: number; data: string }>(UNNUMBERED)
  const heads = rows.filter(({ data }) => parseRecord(data)?.householderRel === 'y').map(({ id }) => ({ id }))
  await runQueuedSqliteWriteStatement(
    // What was edited since waits already, beside what the server has.
    `UPDATE profile SET uploadStatus = '未上传', serverData = data, reason = ?
     WHERE uploadStatus = '已上传' AND id ${IN_LIST}`,
    [DOUBT_REASONS.unnumbered, heads.map(({ id }) => id)],
  )
  return heads
}
