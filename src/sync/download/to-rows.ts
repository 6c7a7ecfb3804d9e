/** Turns the server's records, once they have our names, into rows of the local tables. */
import { parseTime } from '@/common/dates'
import { isBlank } from '@/common/values'
import type { BusinessTableName } from '@/database/business-tables'
import { buildFamilySignMembersText, resolveFamilyContractLatestTermEndTimestamp } from '@/records/household'
import { recordKinds } from '@/records/kinds'
import { withCurrentNames } from '@/records/people'
import { getServerId } from '@/records/stored'
import type { ServerRow } from '../merge/types'

export type ServerRecord = Readonly<Record<string, unknown>>

export type ToRow = (record: ServerRecord) => ServerRow

/** A day without a time begins in UTC, as everywhere in these columns. */
const toTime = (value: unknown): number | null => parseTime(value, 'utc') ?? null

const toTimeOrBlank = (value: unknown) => (isBlank(value) ? '' : toTime(value))
const toTimeOrNow = (value: unknown) => (isBlank(value) ? undefined : toTime(value)) ?? Date.now()

const pick = (record: ServerRecord, ...names: string[]) =>
  Object.fromEntries(names.map((name) => [name, record[name]]))

const uploaded = (record: ServerRecord): ServerRow => ({
  uploadStatus: '已上传',
  data: JSON.stringify(record),
})

export const toProfile: ToRow = (record) => ({
  ...uploaded(record),
  ...pick(record, 'infoNum', 'barcodeNum', 'certNumId', 'compeleteRate', 'divisionId', 'specPopClass'),
  itemId: getServerId(record),
  residentName: record.residentName || '',
  reason: '',
  lastTime: toTimeOrNow(record.updateTime),
})

/** The server knows people under the name that they had when a record was uploaded. */
const named =
  (toRow: ToRow): ToRow =>
  (record) =>
    toRow(withCurrentNames(record))

export const toFollowUp = (kind: 'hypertension' | 'diabetes') =>
  named((record) => ({
    ...uploaded(record),
    ...pick(record, 'certNumId', 'compeleteRate'),
    residentName: record.residentName || '',
    itemId: getServerId(record),
    type: recordKinds[kind].type,
    followupDate: toTime(record.followupDate),
    nextFlupDate: toTimeOrBlank(record.nextFlupDate),
    reason: '',
    lastTime: toTimeOrNow(record.updateTime || record.followupDate),
    divisionId: record.divisionId || '',
  }))

export const toCommonFollowUp = named((record) => ({
  ...uploaded(record),
  ...pick(record, 'residentId', 'visitId'),
  itemId: getServerId(record),
  residentName: record.residentName || '',
  certNumId: record.certNumId || '',
  followupDate: toTimeOrBlank(record.followupDate),
  followupDatePlan: toTimeOrBlank(record.followupDatePlan),
  nextFlupDate: toTimeOrBlank(record.nextFlupDate),
  divisionId: record.divisionId || '',
  lastTime: toTimeOrNow(record.updateTime || record.followupDate),
}))

export const toFamilyFile = named((record) => ({
  ...uploaded(record),
  ...pick(record, 'houseNum', 'headCertNum', 'headResidentName', 'assesDoc', 'familyPhone'),
  ...pick(record, 'signingStatus', 'detailAddr', 'divisionId', 'signFlag'),
  itemId: getServerId(record),
  familyMembers: buildFamilySignMembersText(record.familyMemberList),
  createDate: toTimeOrNow(record.handeTime || record.updateTime),
  signingTime: resolveFamilyContractLatestTermEndTimestamp(record.contractFormList),
  reason: '',
}))

export const toPersonSign = named((record) => ({
  ...uploaded(record),
  residentName: record.residentName || '',
  ...pick(record, 'certNumId', 'contractDocId', 'divisionId', 'residentType'),
  itemId: getServerId(record),
  signaTime: toTime(record.signaTime),
  validTermYear: toTime(record.validTermYear),
  lastTime: toTimeOrNow(record.updateTime),
  reason: '',
}))

const ROWS: Partial<Record<BusinessTableName, ToRow>> = {
  profile: toProfile,
  followUp: toFollowUp('hypertension'),
  commonFollowUp: toCommonFollowUp,
  familyFile: toFamilyFile,
  personSign: toPersonSign,
}

/** For a record that was asked for by itself. `type` says of which kind a visit is. */
export const toServerRow = (table: BusinessTableName, record: ServerRecord, type?: number): ServerRow => ({
  ...ROWS[table]!(record),
  ...(type !== undefined && { type }),
})

/** The columns that say what a record says. Of which kind a visit is, only its row knows. */
export function toColumns(table: BusinessTableName, record: ServerRecord) {
  const { uploadStatus, reason, lastTime, createDate, type, ...columns } = ROWS[table]!(record)
  return columns
}
