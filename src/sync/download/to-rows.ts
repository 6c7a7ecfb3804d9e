/** Converts server records, which already have the local keys, into rows of the local tables. */
import { parseTime } from '@/common/dates'
import { isBlank } from '@/common/values'
import type { BusinessTableName } from '@/database/business-tables'
import { buildFamilySignMembersText, resolveFamilyContractLatestTermEndTimestamp } from '@/records/household'
import { recordKinds } from '@/records/kinds'
import { withCurrentNames } from '@/records/resident-names'
import { getServerId } from '@/records/stored-record'
import type { ServerRow } from '../merge/types'

export type ServerRecord = Readonly<Record<string, unknown>>

export type RowConverter = (record: ServerRecord) => ServerRow

/** A day without a time becomes midnight in UTC, as in all these columns. */
const toTime = (value: unknown): number | null => parseTime(value, 'utc') ?? null

const toTimeOrBlank = (value: unknown) => (isBlank(value) ? '' : toTime(value))
const toTimeOrNow = (value: unknown) => (isBlank(value) ? undefined : toTime(value)) ?? Date.now()

const pickColumns = (record: ServerRecord, ...names: string[]) =>
  Object.fromEntries(names.map((name) => [name, record[name]]))

const getCommonColumns = (record: ServerRecord): ServerRow => ({
  uploadStatus: '已上传',
  data: JSON.stringify(record),
})

export const toProfileRow: RowConverter = (record) => ({
  ...getCommonColumns(record),
  ...pickColumns(record, 'infoNum', 'barcodeNum', 'certNumId', 'compeleteRate', 'divisionId', 'specPopClass'),
  itemId: getServerId(record),
  residentName: record.residentName || '',
  reason: '',
  lastTime: toTimeOrNow(record.updateTime),
})

/** Replaces former names of residents, because the server keeps the name that a record was uploaded with. */
const withNameCorrection =
  (toRow: RowConverter): RowConverter =>
  (record) =>
    toRow(withCurrentNames(record))

export const createVisitRowConverter = (kind: 'hypertension' | 'diabetes') =>
  withNameCorrection((record) => ({
    ...getCommonColumns(record),
    ...pickColumns(record, 'certNumId', 'compeleteRate'),
    residentName: record.residentName || '',
    itemId: getServerId(record),
    type: recordKinds[kind].type,
    followupDate: toTime(record.followupDate),
    nextFlupDate: toTimeOrBlank(record.nextFlupDate),
    reason: '',
    lastTime: toTimeOrNow(record.updateTime || record.followupDate),
    divisionId: record.divisionId || '',
  }))

export const toCommonFollowUpRow = withNameCorrection((record) => ({
  ...getCommonColumns(record),
  ...pickColumns(record, 'residentId', 'visitId'),
  itemId: getServerId(record),
  residentName: record.residentName || '',
  certNumId: record.certNumId || '',
  followupDate: toTimeOrBlank(record.followupDate),
  followupDatePlan: toTimeOrBlank(record.followupDatePlan),
  nextFlupDate: toTimeOrBlank(record.nextFlupDate),
  divisionId: record.divisionId || '',
  lastTime: toTimeOrNow(record.updateTime || record.followupDate),
}))

export const toFamilyFileRow = withNameCorrection((record) => ({
  ...getCommonColumns(record),
  ...pickColumns(record, 'houseNum', 'headCertNum', 'headResidentName', 'assesDoc', 'familyPhone'),
  ...pickColumns(record, 'signingStatus', 'detailAddr', 'divisionId', 'signFlag'),
  itemId: getServerId(record),
  familyMembers: buildFamilySignMembersText(record.familyMemberList),
  createDate: toTimeOrNow(record.handeTime || record.updateTime),
  signingTime: resolveFamilyContractLatestTermEndTimestamp(record.contractFormList),
  reason: '',
}))

export const toPersonSignRow = withNameCorrection((record) => ({
  ...getCommonColumns(record),
  residentName: record.residentName || '',
  ...pickColumns(record, 'certNumId', 'contractDocId', 'divisionId', 'residentType'),
  itemId: getServerId(record),
  signaTime: toTime(record.signaTime),
  validTermYear: toTime(record.validTermYear),
  lastTime: toTimeOrNow(record.updateTime),
  reason: '',
}))

const ROW_CONVERTERS: Partial<Record<BusinessTableName, RowConverter>> = {
  profile: toProfileRow,
  followUp: createVisitRowConverter('hypertension'),
  commonFollowUp: toCommonFollowUpRow,
  familyFile: toFamilyFileRow,
  personSign: toPersonSignRow,
}

/** Converts a record that was requested alone. `type` is the kind of a visit, which such a record doesn't contain. */
export const toServerRow = (table: BusinessTableName, record: ServerRecord, type?: number): ServerRow => ({
  ...ROW_CONVERTERS[table]!(record),
  ...(type !== undefined && { type }),
})

/** Returns the columns that follow from a record's content. Status, times and the kind of a visit don't. */
export function toColumns(table: BusinessTableName, record: ServerRecord) {
  const { uploadStatus, reason, lastTime, createDate, type, ...columns } = ROW_CONVERTERS[table]!(record)
  return columns
}
