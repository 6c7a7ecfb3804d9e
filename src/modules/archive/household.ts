/** A householder's archive keeps the household's file in step, and opens one where there is none. */
import { isSameIdNumber } from '@/common/id-card'
import { generateLocalRowId } from '@/common/row-id'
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
  CHANGED_LOCALLY,
  HEAD_OF_HOUSEHOLD_CODE,
  HOUSEHOLD_HEAD_CONDITION,
  HOUSEHOLD_MEMBER_CONDITION,
  parseHousehold,
} from '@/records/household'
import type { StoredRecord } from '@/records/stored'
import { getChanges } from '@/records/versions'
import { getRegionLevels } from './addresses'

const regionsOf = (archive: StoredRecord): StoredRecord =>
  isSettingOn(getSetOptions().usePlatformRegion)
    ? getRegionLevels(archive)
    : { villageCode: archive.villageCode ?? '', townCode: archive.townCode ?? '' }

const shared = (archive: StoredRecord) => ({
  headResidentName: toText(archive.residentName),
  familyPhone: toText(archive.phoneNum || archive.contactTel),
  detailAddr: toText(archive.currentAdd),
  divisionId: toText(archive.divisionId),
  divisionName: toText(archive.divisionName),
})

function newHousehold(archive: StoredRecord): StoredRecord {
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
    ...shared(archive),
    headCertNum: certNumId,
    divisionId: toText(archive.divisionId || platform.storage.get('divisionId')),
    fuelType: archive.fuelType ?? '',
    kitchExhaustEquip: archive.kitchExhaustEquip ?? '',
    drnkWater: archive.drnkWater ?? '',
    poultryCorral: archive.poultryCorral ?? '',
    toiletType: archive.toilet ?? '',
    infoModStat: CHANGED_LOCALLY,
    modState: CHANGED_LOCALLY,
    familyMemberList: [
      {
        residentName,
        certNumId,
        sex,
        infoNum,
        relationship: HEAD_OF_HOUSEHOLD_CODE,
        relationshipName: HEAD_OF_HOUSEHOLD_CODE,
        modState: CHANGED_LOCALLY,
      },
    ],
    contractFormList: [],
    ...regionsOf(archive),
  }
}

/** Whoever was a head before has a household that this device doesn't know. Only what was changed now is news to it. */
async function addHousehold(tx: Tx, archive: StoredRecord, before?: StoredRecord): Promise<void> {
  const household = newHousehold(archive)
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
    serverData: before ? JSON.stringify(newHousehold(before)) : null,
  })
}

/** What the archive doesn't say, or has said before, stays as the household has it. */
async function updateHousehold(
  tx: Tx,
  { id, data }: { id: number; data: string },
  archive: StoredRecord,
  before: StoredRecord,
): Promise<void> {
  const household = parseHousehold(data)
  // Nobody can say what an unreadable household holds, so nothing is laid over it.
  if (!household) return
  const changes = Object.fromEntries(
    Object.entries(getChanges(shared(before), shared(archive))).filter(
      ([key, value]) => value && toText(household[key]) !== value,
    ),
  )
  if (!Object.keys(changes).length) return
  // Only the record itself keeps the village's name.
  const { divisionName, ...columns } = changes
  const number = toText(household.famAddrNo)
  const hasMoved = changes.detailAddr && number && number === toText(before.addressNumber)
  const familyMemberList = household.familyMemberList.map((member) =>
    isSameIdNumber(member.certNumId, archive.certNumId)
      ? { ...member, residentName: toText(changes.headResidentName ?? member.residentName) }
      : member,
  )
  await tx.editRow('familyFile', id, {
    ...columns,
    uploadStatus: '未上传',
    createDate: Date.now(),
    familyMembers: buildFamilySignMembersText(familyMemberList),
    data: JSON.stringify({
      ...household,
      ...changes,
      famAddrNo: hasMoved ? toText(archive.addressNumber) : household.famAddrNo,
      familyMemberList,
    }),
  })
}

/** `before` is the archive as it was before the save that this follows. Says what it did when the household is new. */
export function saveHouseholdOfHead(
  archive: StoredRecord,
  before: StoredRecord,
): Promise<string | undefined> {
  const wasHead = before.householderRel === 'y'
  return runInTransaction(async (tx) => {
    const { certNumId = '', residentName } = archive
    const [another] = await tx.sqlModel(
      `SELECT 1 FROM profile
       WHERE ${buildResidentCondition()} AND residentName NOT IN ('', ?2) AND ${notDeletedCondition()} LIMIT 1`,
      [certNumId, residentName],
    )
    // Two people were filed under one number, and it may be the other one's household.
    if (another) return undefined
    const find = (condition: string) =>
      tx.sqlModel<{ id: number; data: string; headResidentName: string }>(
        `SELECT id, data, headResidentName FROM familyFile WHERE ${condition} AND ${notDeletedCondition()} LIMIT 1`,
        [certNumId],
      )
    const [file] = await find(HOUSEHOLD_HEAD_CONDITION)
    if (file) {
      await updateHousehold(tx, file, archive, before)
      return undefined
    }
    const [former] = await find(HOUSEHOLD_MEMBER_CONDITION)
    // The household may have got another head, of which the archive knows nothing.
    if (former && wasHead) return undefined
    await addHousehold(tx, archive, wasHead ? before : undefined)
    // The server numbers none for somebody whom it has in another one.
    const hasToLeave = former && getSetOptions().houseNumCheck !== false
    return hasToLeave
      ? `已新建家庭档案。该居民仍是${former.headResidentName || '另一'}家的成员，请先在那份家庭档案中删除该成员并上传，否则新的不能编号和上传`
      : '已新建家庭档案'
  })
}
