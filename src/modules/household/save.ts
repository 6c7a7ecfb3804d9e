import { formatTime, parseTime } from '@/common/dates'
import { toText } from '@/common/values'
import { FORM_LOST_REASON } from '@/database/recovery'
import type { TableRow } from '@/database/schema'
import {
  buildFamilySignMembersText,
  CHANGED_LOCALLY,
  type Household,
  parseHousehold,
  resolveFamilyContractLatestTermEndTimestamp,
} from '@/records/household'
import { isEdited, type RecordEdit, type SavedRow, saveRecord } from '@/records/store-record'
import type { StoredRecord } from '@/records/stored'

/**
 * What the server shows in its lists: only a change here takes back that the household is uploaded. That something else
 * waits, `isUnsent` tells.
 */
const SUMMARY = [
  'headCertNum',
  'headResidentName',
  'houseNum',
  'familyMembers',
  'detailAddr',
  'familyPhone',
  'signingStatus',
  'divisionId',
] as const

export const HOUSEHOLD_DELETED_MESSAGE = '该家庭档案已删除或不存在'

/** What the archive of the head or the server's answer to it says, the row may know alone. */
export function parseHouseholdRow({ data, houseNum, itemId }: TableRow<'familyFile'>): Household | undefined {
  const household = parseHousehold(data)
  return (
    household && {
      ...household,
      houseNum: toText(houseNum || household.houseNum),
      ...((household.id || itemId) && { id: household.id || itemId }),
    }
  )
}

/** As the server wants it after a change here. */
function signed(household: Household): Household {
  // The merge with the server's households takes the later version, whatever this device's clock says.
  const now = Math.max(Date.now(), (parseTime(household.updateTime, 'local') ?? 0) + 1000)
  return {
    ...household,
    infoModStat: CHANGED_LOCALLY,
    handeTime: formatTime(now),
    familyMemberList: household.familyMemberList.map((member) => ({ ...member, modState: CHANGED_LOCALLY })),
  }
}

const columnsOf = (edit: RecordEdit) => (record: StoredRecord, row?: TableRow<'familyFile'>) => {
  const household = signed(record as Household)
  const summary = {
    ...Object.fromEntries(SUMMARY.map((column) => [column, household[column] ?? ''])),
    familyMembers: buildFamilySignMembersText(household.familyMemberList),
  } as Record<(typeof SUMMARY)[number], unknown>
  // What was refused is no longer what is here.
  const isCorrected = row?.uploadStatus === '上传失败' && isEdited(edit)
  const isSame =
    row !== undefined &&
    row.reason !== FORM_LOST_REASON &&
    !isCorrected &&
    SUMMARY.every((column) => row[column] === summary[column])
  return {
    ...summary,
    itemId: toText(household.id),
    assesDoc: toText(household.assesDoc),
    signingTime: resolveFamilyContractLatestTermEndTimestamp(household.contractFormList),
    createDate: Date.now(),
    ...(isSame && { uploadStatus: row.uploadStatus || '未上传', reason: toText(row.reason) }),
    data: JSON.stringify(household),
  }
}

export async function saveHousehold(edit: RecordEdit): Promise<SavedRow> {
  const saved = await saveRecord({
    table: 'familyFile',
    edit,
    toRecord: parseHouseholdRow,
    columns: columnsOf(edit),
    deletedMessage: HOUSEHOLD_DELETED_MESSAGE,
  })
  if (!isEdited(edit)) return saved
  // The next contract asks whether the household was corrected since the last one.
  return { ...saved, record: { ...saved.record, handeTime: formatTime(Date.now()) } }
}
