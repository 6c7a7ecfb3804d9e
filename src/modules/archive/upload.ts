import { uploadProfile } from '@/api/endpoints'
import { isSameIdNumber } from '@/common/id-card'
import { isBlank, isRecord, toRecords, toText } from '@/common/values'
import { isSettingOn } from '@/config/settings'
import { businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import type { Tx } from '@/database/operations'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildUnsentCondition } from '@/database/unsent'
import { runInTransaction } from '@/database/write-queue'
import { archiveCompletenessKeys } from '@/records/archive'
import {
  type ContractLine,
  HOUSEHOLD_HEAD_CONDITION,
  HOUSEHOLD_MEMBER_CONDITION,
  mapLinesToMembers,
  parseHousehold,
} from '@/records/household'
import { withLocalKeys } from '@/records/server-names'
import type { StoredRecord } from '@/records/stored'
import { isSameValue } from '@/records/versions'
import { useAppStore } from '@/store/app'
import { toFamilyFile } from '@/sync/download/to-rows'
import { mergeRequestedRecords } from '@/sync/merge/merge-rows'
import { getItemData } from '@/upload/answers/results'
import { byResident, copyServerFields } from '@/upload/kind-parts'
import type { MatchedResult, UploadKind } from '@/upload/types'
import { getRegionLevels } from './addresses'
import { EVENTS } from './record'

/** A row that the server keeps may come without a value. */
const isEntered = ({ id, value }: StoredRecord) =>
  isBlank(value) ? !isBlank(id) : (value as string | unknown[]).length > 0

/** An archive has two lines for operations, injuries and transfusions each, which say "有" before anything is entered. */
const isBlankLine = ({ id, historyName, descr, definiteDate }: StoredRecord) =>
  EVENTS.some(({ code }) => code === historyName) && [id, descr, definiteDate].every(isBlank)

/** Rows of the history in which nothing was entered stay here. */
function toItem(archive: StoredRecord): StoredRecord {
  const history = archive.basicInfoHistoryList
  return {
    ...archive,
    ...(Array.isArray(history) && {
      basicInfoHistoryList: toRecords(history).filter((row) => isEntered(row) && !isBlankLine(row)),
    }),
    ...(isSettingOn(useAppStore().setOptions.usePlatformRegion) && getRegionLevels(archive)),
  }
}

/**
 * The household that comes back with an archive. It completes the one that was opened here for its head, or the device
 * has none. One with a number is known already, and a synchronisation brings what is new in it.
 */
async function takeHousehold(head: unknown, family: StoredRecord): Promise<void> {
  const rows = await sqlModel<{ id: number; houseNum: string }>(
    `SELECT id, houseNum FROM familyFile
     WHERE (${HOUSEHOLD_HEAD_CONDITION} OR ${HOUSEHOLD_MEMBER_CONDITION} OR houseNum = ?2) AND ${notDeletedCondition()}`,
    [head, family.houseNum],
  )
  if (rows.some(({ houseNum }) => houseNum)) return
  await mergeRequestedRecords(businessTables.familyFile, [{ record: toFamilyFile(family), rows }])
}

/**
 * Whoever joined a household before the server had numbered their archive gets the number there, too, as long as the
 * household waits for its upload. Contracts tell people by this number, and until then by the name.
 */
async function numberMember(tx: Tx, certNumId: unknown, infoNum: unknown) {
  const rows = await tx.sqlModel<{ id: number; data: string }>(
    `SELECT id, data FROM familyFile WHERE ${HOUSEHOLD_MEMBER_CONDITION} AND ${buildUnsentCondition(businessTables.familyFile)} AND ${notDeletedCondition()}`,
    [certNumId],
  )
  const numbered = <Row extends StoredRecord>(list: readonly Row[], isTheirs: (row: Row) => boolean) => {
    const [own, ...namesakes] = list.filter((row) => !row.infoNum && isTheirs(row))
    return list.map((row) => (row === own && !namesakes.length ? { ...row, infoNum } : row))
  }
  for (const { id, data } of rows) {
    const household = parseHousehold(data)
    if (!household) continue
    const { familyMemberList, contractFormList } = household
    const changed = {
      ...household,
      familyMemberList: numbered(familyMemberList, (member) => isSameIdNumber(member.certNumId, certNumId)),
      contractFormList: contractFormList.map((contract) => {
        const owners = mapLinesToMembers(contract.contractItemList, familyMemberList)
        const isTheirs = (line: ContractLine) => isSameIdNumber(owners.get(line)?.certNumId, certNumId)
        return { ...contract, contractItemList: numbered(contract.contractItemList, isTheirs) }
      }),
    }
    if (!isSameValue(changed, household))
      await tx.editRow('familyFile', id, { data: JSON.stringify(changed) })
  }
}

/** The household may still have its head under a number that was corrected since. The server's own one stays. */
const isHeadOf = ({ headCertNum, familyMemberList }: StoredRecord, certNumId: unknown, infoNum: unknown) =>
  isBlank(headCertNum) ||
  isSameIdNumber(headCertNum, certNumId) ||
  toRecords(familyMemberList).some(
    (member) =>
      !isBlank(infoNum) &&
      toText(member.infoNum) === toText(infoNum) &&
      isSameIdNumber(member.certNumId, headCertNum),
  )

/** One after the other: two residents of a household bring the same one. */
async function takeHouseholds(answers: readonly MatchedResult[]): Promise<string[]> {
  for (const { result, sent } of answers) {
    const { family: received, infoNum } = getItemData(result)
    const family = isRecord(received) ? withLocalKeys('household', received) : {}
    const { certNumId } = sent.form
    try {
      // It may have been corrected since the archive was sent.
      const [now = { certNumId }] = await sqlModel('SELECT certNumId FROM profile WHERE id = ?', [sent.id])
      if (infoNum) await runInTransaction((tx) => numberMember(tx, now.certNumId, infoNum))
      const head = isHeadOf(family, certNumId, infoNum) ? now.certNumId : family.headCertNum
      if (family.houseNum) await takeHousehold(head, family)
    } catch (error) {
      console.error('家庭档案保存失败', error)
    }
  }
  return []
}

export const archiveUpload: UploadKind = {
  send: uploadProfile,
  list: 'basicInfoList',
  toItem,
  onePerResident: true,
  keyOf: byResident,
  takeOver: copyServerFields('id', 'versionNo', 'infoNum'),
  columns: ['infoNum'],
  fields: archiveCompletenessKeys,
  ifUnanswered: { askFor: 'basicInfoVO' },
  finish: takeHouseholds,
}
