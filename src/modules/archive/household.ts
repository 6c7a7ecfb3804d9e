/** A householder's archive keeps the household's file in step, and opens one where there is none. */
import { generateLocalRowId } from '@/common/row-id'
import { getSetOptions } from '@/config/cache'
import type { Tx } from '@/database/operations'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'
import { texts } from '@/records/blank'
import { buildFamilySignMembersText } from '@/records/household'
import { readRecord, type StoredRecord } from '@/records/stored'

/** In the dictionary of relations: the head of the household. */
const HEAD = '02'
const UNCHANGED_SINCE = '2'

const text = (value: unknown) => String(value ?? '')

const REGION_LEVELS = ['province', 'city', 'district', 'town', 'village']

function regionsOf(archive: StoredRecord): StoredRecord {
  if (!getSetOptions().usePlatformRegion) {
    return { villageCode: archive.villageCode ?? '', townCode: archive.townCode ?? '' }
  }
  const list = (value: unknown) => (Array.isArray(value) ? value : [])
  const [codes, names] = [list(archive.permanentRegionCodes), list(archive.permanentRegionNames)]
  return {
    ...Object.fromEntries(REGION_LEVELS.map((level, i) => [`${level}Code`, text(codes[i])])),
    ...Object.fromEntries(REGION_LEVELS.map((level, i) => [`${level}Name`, text(names[i])])),
    ...(archive.permanentVillageCode ? { villageCode: archive.permanentVillageCode } : {}),
  }
}

const shared = (archive: StoredRecord) => ({
  headResidentName: text(archive.residentName),
  familyPhone: text(archive.phoneNum || archive.contactTel),
  detailAddr: text(archive.currentAdd),
})

function newHousehold(archive: StoredRecord, divisionId: string): StoredRecord {
  const { residentName, certNumId, sex, infoNum } = archive
  return {
    ...texts('signingFamNo', 'houseNum', 'familyMemNumber', 'currentPopulation', 'perMonthIncome', 'resAddr'),
    ...texts('housingArea', 'financialSituation', 'famAddrNo', 'remark', 'signingStatus'),
    ...shared(archive),
    headCertNum: certNumId,
    divisionId,
    fuelType: archive.fuelType ?? '',
    kitchExhaustEquip: archive.kitchExhaustEquip ?? '',
    drnkWater: archive.drnkWater ?? '',
    poultryCorral: archive.poultryCorral ?? '',
    toiletType: archive.toilet ?? '',
    infoModStat: UNCHANGED_SINCE,
    modState: UNCHANGED_SINCE,
    familyMemberList: [
      {
        residentName,
        certNumId,
        sex,
        infoNum,
        relationship: HEAD,
        relationshipName: HEAD,
        modState: UNCHANGED_SINCE,
      },
    ],
    contractFormList: [],
    ...regionsOf(archive),
  }
}

async function addHousehold(tx: Tx, archive: StoredRecord): Promise<void> {
  const divisionId = text(archive.divisionId || platform.storage.get('divisionId'))
  const household = newHousehold(archive, divisionId)
  const now = Date.now()
  await tx.addModel('familyFile', {
    id: generateLocalRowId(),
    ...texts('itemId', 'houseNum', 'assesDoc', 'familyPhone', 'signingStatus', 'detailAddr', 'reason'),
    headCertNum: text(archive.certNumId),
    headResidentName: text(archive.residentName),
    familyMembers: buildFamilySignMembersText(household.familyMemberList),
    divisionId,
    createDate: now,
    signingTime: now,
    uploadStatus: '未上传',
    syncOrphanRevertedToNotUploadedAt: null,
    data: JSON.stringify(household),
  })
}

/** Says what it did when the household is new. */
export function keepHousehold(archive: StoredRecord): Promise<string | undefined> {
  return runInTransaction(async (tx) => {
    const [file] = await tx.sqlModel<{ id: number; data: string }>(
      `SELECT id, data FROM familyFile
       WHERE headCertNum IN (?1, upper(?1), lower(?1)) AND ?1 != '' AND ${notDeletedCondition()} LIMIT 1`,
      [text(archive.certNumId)],
    )
    if (!file) {
      await addHousehold(tx, archive)
      return '已新建家庭档案'
    }
    const household = readRecord(file.data)
    // Nobody can say what an unreadable household holds, so nothing is laid over it.
    if (!household) return undefined
    const head = text(archive.certNumId).toUpperCase()
    const members = Array.isArray(household.familyMemberList) ? household.familyMemberList : []
    const changes = { ...shared(archive), divisionId: text(archive.divisionId) }
    const familyMemberList = members.map((member: StoredRecord) =>
      text(member?.certNumId).toUpperCase() === head
        ? { ...member, residentName: changes.headResidentName }
        : member,
    )
    if (Object.entries(changes).every(([key, value]) => text(household[key]) === value)) return undefined
    await tx.editRow('familyFile', file.id, {
      headResidentName: changes.headResidentName,
      divisionId: changes.divisionId,
      uploadStatus: '未上传',
      syncOrphanRevertedToNotUploadedAt: null,
      createDate: Date.now(),
      familyMembers: buildFamilySignMembersText(familyMemberList),
      data: JSON.stringify({ ...household, ...changes, familyMemberList }),
    })
    return undefined
  })
}
