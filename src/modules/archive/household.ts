/** A householder's archive keeps the household's file in step, and opens one where there is none. */
import { isSameIdNumber } from '@/common/id-card'
import { generateLocalRowId } from '@/common/row-id'
import { text } from '@/common/values'
import { getSetOptions } from '@/config/cache'
import { isOn } from '@/config/settings'
import type { Tx } from '@/database/operations'
import { ofResident } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'
import { texts } from '@/records/blank'
import {
  buildFamilySignMembersText,
  CHANGED_HERE,
  HEAD_OF_HOUSEHOLD,
  IS_HEAD,
  IS_MEMBER,
  readHousehold,
} from '@/records/household'
import type { StoredRecord } from '@/records/stored'
import { changesOf } from '@/records/versions'
import { regionLevels } from './addresses'

const regionsOf = (archive: StoredRecord): StoredRecord =>
  isOn(getSetOptions().usePlatformRegion)
    ? regionLevels(archive)
    : { villageCode: archive.villageCode ?? '', townCode: archive.townCode ?? '' }

const shared = (archive: StoredRecord) => ({
  headResidentName: text(archive.residentName),
  familyPhone: text(archive.phoneNum || archive.contactTel),
  detailAddr: text(archive.currentAdd),
  divisionId: text(archive.divisionId),
  divisionName: text(archive.divisionName),
})

function newHousehold(archive: StoredRecord): StoredRecord {
  const { residentName, certNumId, sex, infoNum } = archive
  return {
    ...texts('signingFamNo', 'houseNum', 'familyMemNumber', 'currentPopulation', 'perMonthIncome', 'resAddr'),
    ...texts('housingArea', 'financialSituation', 'famAddrNo', 'remark', 'signingStatus'),
    ...shared(archive),
    headCertNum: certNumId,
    divisionId: text(archive.divisionId || platform.storage.get('divisionId')),
    fuelType: archive.fuelType ?? '',
    kitchExhaustEquip: archive.kitchExhaustEquip ?? '',
    drnkWater: archive.drnkWater ?? '',
    poultryCorral: archive.poultryCorral ?? '',
    toiletType: archive.toilet ?? '',
    infoModStat: CHANGED_HERE,
    modState: CHANGED_HERE,
    familyMemberList: [
      {
        residentName,
        certNumId,
        sex,
        infoNum,
        relationship: HEAD_OF_HOUSEHOLD,
        relationshipName: HEAD_OF_HOUSEHOLD,
        modState: CHANGED_HERE,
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
    ...texts('itemId', 'houseNum', 'assesDoc', 'familyPhone', 'signingStatus', 'detailAddr', 'reason'),
    headCertNum: text(archive.certNumId),
    headResidentName: text(archive.residentName),
    familyMembers: buildFamilySignMembersText(household.familyMemberList),
    divisionId: text(household.divisionId),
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
  const household = readHousehold(data)
  // Nobody can say what an unreadable household holds, so nothing is laid over it.
  if (!household) return
  const changes = Object.fromEntries(
    Object.entries(changesOf(shared(before), shared(archive))).filter(
      ([key, value]) => value && text(household[key]) !== value,
    ),
  )
  if (!Object.keys(changes).length) return
  // Only the record itself keeps the village's name.
  const { divisionName, ...columns } = changes
  const number = text(household.famAddrNo)
  const hasMoved = changes.detailAddr && number && number === text(before.addressNumber)
  const familyMemberList = household.familyMemberList.map((member) =>
    isSameIdNumber(member.certNumId, archive.certNumId)
      ? { ...member, residentName: text(changes.headResidentName ?? member.residentName) }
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
      famAddrNo: hasMoved ? text(archive.addressNumber) : household.famAddrNo,
      familyMemberList,
    }),
  })
}

/** `before` is the archive as it was before the save that this follows. Says what it did when the household is new. */
export function keepHousehold(archive: StoredRecord, before: StoredRecord): Promise<string | undefined> {
  const wasHead = before.householderRel === 'y'
  return runInTransaction(async (tx) => {
    const { certNumId = '', residentName } = archive
    const [another] = await tx.sqlModel(
      `SELECT 1 FROM profile
       WHERE ${ofResident()} AND residentName NOT IN ('', ?2) AND ${notDeletedCondition()} LIMIT 1`,
      [certNumId, residentName],
    )
    // Two people were filed under one number, and it may be the other one's household.
    if (another) return undefined
    const find = (condition: string) =>
      tx.sqlModel<{ id: number; data: string; headResidentName: string }>(
        `SELECT id, data, headResidentName FROM familyFile WHERE ${condition} AND ${notDeletedCondition()} LIMIT 1`,
        [certNumId],
      )
    const [file] = await find(IS_HEAD)
    if (file) {
      await updateHousehold(tx, file, archive, before)
      return undefined
    }
    const [former] = await find(IS_MEMBER)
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
