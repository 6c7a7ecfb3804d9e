/**
 * Households that wait for their number. The server gives it when the archive of the head arrives, unless it still had
 * them in another household then.
 */
import { getSetOptions } from '@/config/cache'
import { IN_LIST } from '@/database/batches'
import { sqlModel } from '@/database/connection'
import { ofResident } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { readRecord } from '@/records/stored'

const NOT_NUMBERED = '家庭档案还没有编号，重新上传个人档案后由服务器编号'

/** Uploaded archives of people whose only household here has no number. */
const UNNUMBERED = `SELECT DISTINCT profile.id, profile.data FROM familyFile AS own
  JOIN familyMember AS member ON member.familyId = own.id
  JOIN profile ON ${ofResident('member.certNumId', 'profile.certNumId')}
  WHERE ifnull(own.houseNum, '') = '' AND ${notDeletedCondition('own')}
    AND profile.uploadStatus = '已上传' AND ${notDeletedCondition('profile')}
    AND NOT EXISTS (
      SELECT 1 FROM familyMember AS same JOIN familyFile AS other ON other.id = same.familyId
      WHERE ${ofResident('member.certNumId', 'same.certNumId')}
        AND other.id != own.id AND ${notDeletedCondition('other')}
    )`

/** The uploaded archives of their heads. */
export async function findUnnumberedHeads(): Promise<number[]> {
  // Some servers take households without a number.
  if (getSetOptions().houseNumCheck === false) return []
  const rows = await sqlModel<{ id: number; data: string }>(UNNUMBERED)
  return rows.filter(({ data }) => readRecord(data)?.householderRel === 'y').map(({ id }) => id)
}

/** Once archives and households were synchronised: a colleague may have taken the heads out of the other household. */
export async function expectNumbers(): Promise<void> {
  await runQueuedSqliteWriteStatement(
    `UPDATE profile SET uploadStatus = '未上传', serverData = data, reason = ? WHERE id ${IN_LIST}`,
    [NOT_NUMBERED, await findUnnumberedHeads()],
  )
}
