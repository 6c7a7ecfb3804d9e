/** Creates or updates the household when its head's archive is saved. */
import { isSameIdNumber } from '@/common/id-card'
import { generateLocalRowId } from '@/common/row-ids'
import { toText } from '@/common/values'
import { getSetOptions } from '@/config/cache'
import { isSettingOn } from '@/config/settings'
import type { Tx } from '@/database/operations'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'
import { createEmptyTexts } from '@/records/blank'
import {
  buildFamilySignMembersText,
  CHANGED_LOCALLY_STATE,
  HEAD_OF_HOUSEHOLD_CODE,
  HOUSEHOLD_HEAD_CONDITION,
  HOUSEHOLD_MEMBER_CONDITION,
  parseHousehold,
} from '@/records/household'
import type { StoredRecord } from '@/records/stored-record'
import { getChanges } from '@/records/versions'
import { getPermanentRegionLevels } from './addresses'

const getRegionFields = (archive: StoredRecord): StoredRecord =>
  isSettingOn(getSetOptions().usePlatformRegion)
    ? getPermanentRegionLevels(archive)
    : { villageCode: archive.villageCode ?? '', townCode: archive.townCode ?? '' }

const getHouseholdFields = (archive: StoredRecord) => ({
  headResidentName: toText(archive.residentName),
  familyPhone: toText(archive.phoneNum || archive.contactTel),
  detailAddr: toText(archive.currentAdd),
  divisionId: toText(archive.divisionId),
  divisionName: toText(archive.divisionName),
})

function createHousehold(archive: StoredRecord): StoredRecord {
  const { residentName, certNumId, sex, infoNum } = archive
  return {
    ...createEmptyTexts(
      'signingFamNo',
      'houseNum',
      'familyMemNumber',
      'currentPopulation',
      'perMonthIncome',
      'resAddr',
    ),
    ...createEmptyTexts('housingArea', 'financialSituation', 'famAddrNo', 'remark', 'signingStatus'),
    ...getHouseholdFields(archive),
    headCertNum: certNumId,
    divisionId: toText(archive.divisionId || platform.storage.get('divisionId')),
    fuelType: archive.fuelType ?? '',
    kitchExhaustEquip: archive.kitchExhaustEquip ?? '',
    drnkWater: archive.drnkWater ?? '',
    poultryCorral: archive.poultryCorral ?? '',
    toiletType: archive.toilet ?? '',
    infoModStat: CHANGED_LOCALLY_STATE,
    modState: CHANGED_LOCALLY_STATE,
    familyMemberList: [
      {
        residentName,
        certNumId,
        sex,
        infoNum,
        relationship: HEAD_OF_HOUSEHOLD_CODE,
        relationshipName: HEAD_OF_HOUSEHOLD_CODE,
        modState: CHANGED_LOCALLY_STATE,
      },
    ],
    contractFormList: [],
    ...getRegionFields(archive),
  }
}

/**
 * `formerArchive` is set if the resident was already a head before the save. The server may have the household then, so
 * only values that differ from the former archive count as unsent changes.
 */
async function insertHousehold(tx: Tx, archive: StoredRecord, formerArchive?: StoredRecord): Promise<void> {
  const household = createHousehold(archive)
  const now = Date.now()
  await tx.addModel('familyFile', {
    id: generateLocalRowId(),
    ...createEmptyTexts(
      'itemId',
      'houseNum',
      'assesDoc',
      'familyPhone',
      'signingStatus',
      'detailAddr',
      'reason',
    ),
    headCertNum: toText(archive.certNumId),
    headResidentName: toText(archive.residentName),
    familyMembers: buildFamilySignMembersText(household.familyMemberList),
    divisionId: toText(household.divisionId),
    createDate: now,
    signingTime: now,
    uploadStatus: '未上传',
    data: JSON.stringify(household),
    serverData: formerArchive ? JSON.stringify(createHousehold(formerArchive)) : null,
  })
}

/** Copies changed values of the archive to the household. Values that were cleared in the archive aren't copied. */
async function updateHousehold(
  tx: Tx,
  { id, data }: { id: number; data: string },
  archive: StoredRecord,
  formerArchive: StoredRecord,
): Promise<void> {
  const household = parseHousehold(data)
  // A damaged household must not be overwritten.
  if (!household) return
  const householdChanges = Object.fromEntries(
    Object.entries(getChanges(getHouseholdFields(formerArchive), getHouseholdFields(archive))).filter(
      ([key, value]) => value && toText(household[key]) !== value,
    ),
  )
  if (!Object.keys(householdChanges).length) return
  // The table has no column for the grid's name.
  const { divisionName, ...columns } = householdChanges
  const doorNumber = toText(household.famAddrNo)
  const shouldUpdateDoorNumber =
    householdChanges.detailAddr && doorNumber && doorNumber === toText(formerArchive.addressNumber)
  const familyMemberList = household.familyMemberList.map((member) =>
    isSameIdNumber(member.certNumId, archive.certNumId)
      ? { ...member, residentName: toText(householdChanges.headResidentName ?? member.residentName) }
      : member,
  )
  await tx.editRow('familyFile', id, {
    ...columns,
    uploadStatus: '未上传',
    createDate: Date.now(),
    familyMembers: buildFamilySignMembersText(familyMemberList),
    data: JSON.stringify({
      ...household,
      ...householdChanges,
      famAddrNo: shouldUpdateDoorNumber ? toText(archive.addressNumber) : household.famAddrNo,
      familyMemberList,
    }),
  })
}

/** Creates or updates the household of a head. Returns a message for the doctor if it was created. */
export function saveHouseholdOfHead(
  archive: StoredRecord,
  formerArchive: StoredRecord,
): Promise<string | undefined> {
  const wasHouseholdHead = formerArchive.householderRel === 'y'
  return runInTransaction(async (tx) => {
    const { certNumId = '', residentName } = archive
    const [otherResident] = await tx.sqlModel(
      `SELECT 1 FROM profile
       WHERE ${buildResidentCondition()} AND residentName NOT IN ('', ?2) AND ${notDeletedCondition()} LIMIT 1`,
      [certNumId, residentName],
    )
    // Two residents were stored under the same ID number by mistake, so the household may belong to the other one.
    if (otherResident) return undefined
    const findHousehold = (condition: string) =>
      tx.sqlModel<{ id: number; data: string; headResidentName: string }>(
        `SELECT id, data, headResidentName FROM familyFile WHERE ${condition} AND ${notDeletedCondition()} LIMIT 1`,
        [certNumId],
      )
    const [householdAsHead] = await findHousehold(HOUSEHOLD_HEAD_CONDITION)
    if (householdAsHead) {
      await updateHousehold(tx, householdAsHead, archive, formerArchive)
      return undefined
    }
    const [householdAsMember] = await findHousehold(HOUSEHOLD_MEMBER_CONDITION)
    // A former head already has a household, which now has another head. So no new one is created.
    if (householdAsMember && wasHouseholdHead) return undefined
    await insertHousehold(tx, archive, wasHouseholdHead ? formerArchive : undefined)
    // The server rejects the household of a head who is still a member of another one.
    const mustLeaveOtherHousehold = householdAsMember && getSetOptions().houseNumCheck !== false
    return mustLeaveOtherHousehold
      ? `已新建家庭档案。该居民仍是${householdAsMember.headResidentName || '另一'}家的成员，请先在那份家庭档案中删除该成员并上传，否则新的不能编号和上传`
      : '已新建家庭档案'
  })
}
