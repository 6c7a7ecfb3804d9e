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
  mapContractLinesToMembers,
  parseHousehold,
} from '@/records/household'
import { withLocalKeys } from '@/records/server-keys'
import type { StoredRecord } from '@/records/stored-record'
import { isSameValue } from '@/records/versions'
import { useAppStore } from '@/store/app'
import { toFamilyFileRow } from '@/sync/download/to-rows'
import { mergeRequestedRecords } from '@/sync/merge/merge-rows'
import { copyServerFields, getResidentKey } from '@/upload/kind-parts'
import { getItemData } from '@/upload/results/results'
import type { MatchedResult, UploadKind } from '@/upload/types'
import { getPermanentRegionLevels } from './addresses'
import { MEDICAL_EVENTS } from './record'

/** Returns whether a row of the medical history has a value, or an `id` because the server already has the row. */
const hasHistoryContent = ({ id, value }: StoredRecord) =>
  isBlank(value) ? !isBlank(id) : (value as string | unknown[]).length > 0

/**
 * Returns whether a row for an operation, injury or transfusion has no details. Such rows have the value "有" from the
 * start.
 */
const isEmptyMedicalEvent = ({ id, historyName, descr, definiteDate }: StoredRecord) =>
  MEDICAL_EVENTS.some(({ code }) => code === historyName) && [id, descr, definiteDate].every(isBlank)

/** Omits empty rows of the medical history, and adds the levels of the region if the server needs them. */
function toUploadItem(archive: StoredRecord): StoredRecord {
  const medicalHistory = archive.basicInfoHistoryList
  return {
    ...archive,
    ...(Array.isArray(medicalHistory) && {
      basicInfoHistoryList: toRecords(medicalHistory).filter(
        (row) => hasHistoryContent(row) && !isEmptyMedicalEvent(row),
      ),
    }),
    ...(isSettingOn(useAppStore().setOptions.usePlatformRegion) && getPermanentRegionLevels(archive)),
  }
}

/**
 * Saves the household that the server returns with an archive. If the stored household already has a number, the next
 * synchronisation updates it instead.
 */
async function saveReturnedHousehold(headIdNumber: unknown, household: StoredRecord): Promise<void> {
  const rows = await sqlModel<{ id: number; houseNum: string }>(
    `SELECT id, houseNum FROM familyFile
     WHERE (${HOUSEHOLD_HEAD_CONDITION} OR ${HOUSEHOLD_MEMBER_CONDITION} OR houseNum = ?2) AND ${notDeletedCondition()}`,
    [headIdNumber, household.houseNum],
  )
  if (rows.some(({ houseNum }) => houseNum)) return
  await mergeRequestedRecords(businessTables.familyFile, [{ record: toFamilyFileRow(household), rows }])
}

/**
 * Adds a new archive number to the resident's entries in unsent households. Contracts identify members by this number,
 * and without it by their name.
 */
async function addArchiveNumberToHouseholds(tx: Tx, certNumId: unknown, infoNum: unknown) {
  const rows = await tx.sqlModel<{ id: number; data: string }>(
    `SELECT id, data FROM familyFile WHERE ${HOUSEHOLD_MEMBER_CONDITION} AND ${buildUnsentCondition(businessTables.familyFile)} AND ${notDeletedCondition()}`,
    [certNumId],
  )
  const addArchiveNumberIfUnique = <Row extends StoredRecord>(
    list: readonly Row[],
    isResidentsRow: (row: Row) => boolean,
  ) => {
    const [matchingRow, ...otherMatches] = list.filter((row) => !row.infoNum && isResidentsRow(row))
    return list.map((row) => (row === matchingRow && !otherMatches.length ? { ...row, infoNum } : row))
  }
  for (const { id, data } of rows) {
    const household = parseHousehold(data)
    if (!household) continue
    const { familyMemberList, contractFormList } = household
    const updatedHousehold = {
      ...household,
      familyMemberList: addArchiveNumberIfUnique(familyMemberList, (member) =>
        isSameIdNumber(member.certNumId, certNumId),
      ),
      contractFormList: contractFormList.map((contract) => {
        const membersByLine = mapContractLinesToMembers(contract.contractItemList, familyMemberList)
        const isResidentsContractLine = (line: ContractLine) =>
          isSameIdNumber(membersByLine.get(line)?.certNumId, certNumId)
        return {
          ...contract,
          contractItemList: addArchiveNumberIfUnique(contract.contractItemList, isResidentsContractLine),
        }
      }),
    }
    if (!isSameValue(updatedHousehold, household))
      await tx.editRow('familyFile', id, { data: JSON.stringify(updatedHousehold) })
  }
}

/**
 * Returns whether the resident is the household's head. The server may still have the head's former ID number, so the
 * archive number is compared, too.
 */
const isHeadOfHousehold = (
  { headCertNum, familyMemberList }: StoredRecord,
  certNumId: unknown,
  infoNum: unknown,
) =>
  isBlank(headCertNum) ||
  isSameIdNumber(headCertNum, certNumId) ||
  toRecords(familyMemberList).some(
    (member) =>
      !isBlank(infoNum) &&
      toText(member.infoNum) === toText(infoNum) &&
      isSameIdNumber(member.certNumId, headCertNum),
  )

/** Saves one household after another, because the server may return the same one with two archives. */
async function saveReturnedHouseholds(results: readonly MatchedResult[]): Promise<string[]> {
  for (const { result, sent } of results) {
    const { family: receivedHousehold, infoNum } = getItemData(result)
    const household = isRecord(receivedHousehold) ? withLocalKeys('household', receivedHousehold) : {}
    const { certNumId } = sent.form
    try {
      // Reads the current ID number, because it may have been corrected since the archive was sent.
      const [currentArchive = { certNumId }] = await sqlModel('SELECT certNumId FROM profile WHERE id = ?', [
        sent.id,
      ])
      if (infoNum)
        await runInTransaction((tx) => addArchiveNumberToHouseholds(tx, currentArchive.certNumId, infoNum))
      const headIdNumber = isHeadOfHousehold(household, certNumId, infoNum)
        ? currentArchive.certNumId
        : household.headCertNum
      if (household.houseNum) await saveReturnedHousehold(headIdNumber, household)
    } catch (error) {
      console.error('家庭档案保存失败', error)
    }
  }
  return []
}

export const archiveUpload: UploadKind = {
  send: uploadProfile,
  list: 'basicInfoList',
  toItem: toUploadItem,
  onePerResident: true,
  keyOf: getResidentKey,
  takeOver: copyServerFields('id', 'versionNo', 'infoNum'),
  columns: ['infoNum'],
  fields: archiveCompletenessKeys,
  ifUnanswered: { askFor: 'basicInfoVO' },
  finish: saveReturnedHouseholds,
}
