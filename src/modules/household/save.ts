import { formatTime, parseTime } from '@/common/dates'
import { toText } from '@/common/values'
import { FORM_LOST_REASON } from '@/database/recovery'
import type { TableRow } from '@/database/schema'
import {
  buildFamilySignMembersText,
  CHANGED_LOCALLY_STATE,
  type Household,
  parseHousehold,
  resolveFamilyContractLatestTermEndTimestamp,
} from '@/records/household'
import { isEdited, type RecordEdit, type SavedRow, saveRecord } from '@/records/store-record'
import type { StoredRecord } from '@/records/stored-record'

/**
 * Keys that the server shows in its lists. Only a change to one of them resets the upload status. Other changes are
 * still uploaded: `serverData` marks the household as unsent.
 */
const SERVER_LIST_KEYS = [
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

/** Adds the house number and the server identifier from the row's columns, because `data` may lack them. */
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

/** Sets the marks that tell the server what was changed, and the time of the change. */
function markAsChanged(household: Household): Household {
  // When households are merged, the later version wins. So the time must be later than the server's, even if this
  // device's clock is slow.
  const changeTime = Math.max(Date.now(), (parseTime(household.updateTime, 'local') ?? 0) + 1000)
  return {
    ...household,
    infoModStat: CHANGED_LOCALLY_STATE,
    handeTime: formatTime(changeTime),
    familyMemberList: household.familyMemberList.map((member) => ({
      ...member,
      modState: CHANGED_LOCALLY_STATE,
    })),
  }
}

const createColumnBuilder = (edit: RecordEdit) => (record: StoredRecord, row?: TableRow<'familyFile'>) => {
  const household = markAsChanged(record as Household)
  const serverListValues = {
    ...Object.fromEntries(SERVER_LIST_KEYS.map((column) => [column, household[column] ?? ''])),
    familyMembers: buildFamilySignMembersText(household.familyMemberList),
  } as Record<(typeof SERVER_LIST_KEYS)[number], unknown>
  const isRefusalOutdated = row?.uploadStatus === '上传失败' && isEdited(edit)
  const keepsUploadStatus =
    row !== undefined &&
    row.reason !== FORM_LOST_REASON &&
    !isRefusalOutdated &&
    SERVER_LIST_KEYS.every((column) => row[column] === serverListValues[column])
  return {
    ...serverListValues,
    itemId: toText(household.id),
    assesDoc: toText(household.assesDoc),
    signingTime: resolveFamilyContractLatestTermEndTimestamp(household.contractFormList),
    createDate: Date.now(),
    ...(keepsUploadStatus && { uploadStatus: row.uploadStatus || '未上传', reason: toText(row.reason) }),
    data: JSON.stringify(household),
  }
}

export async function saveHousehold(edit: RecordEdit): Promise<SavedRow> {
  const savedRow = await saveRecord({
    table: 'familyFile',
    edit,
    toRecord: parseHouseholdRow,
    columns: createColumnBuilder(edit),
    deletedMessage: HOUSEHOLD_DELETED_MESSAGE,
  })
  if (!isEdited(edit)) return savedRow
  // `createNextContract` needs this time to tell whether the household's telephone number is newer than the last
  // contract.
  return { ...savedRow, record: { ...savedRow.record, handeTime: formatTime(Date.now()) } }
}
