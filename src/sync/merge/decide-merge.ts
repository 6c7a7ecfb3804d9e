/** Decides how to merge a downloaded record into its row. */
import { generateLocalRowId } from '@/common/row-ids'
import { isBlank } from '@/common/values'
import { mergeRecords } from '@/records/merge'
import { addPreservedFields, parseRecord, type StoredRecord } from '@/records/stored-record'
import { isSameValue } from '@/records/versions'
import { toColumns } from '../download/to-rows'
import { deepEqual, sameVal } from './compare'
import { countMembers, mergeHouseholds } from './households'
import { haveDifferentResidents } from './keys'
import type { LocalRow, LocalRowWithStatus, MemberShrinkConflict, ServerRow, SyncedTable } from './types'

export type MergeDecision =
  | { outcome: 'inserted' | 'updated'; row: LocalRow }
  /** Contains only the new digest. Undefined if there is nothing to store. */
  | { outcome: 'unchanged'; row?: LocalRow }
  | KeptDecision

interface KeptDecision {
  outcome: 'kept'
  /** The row with the server's additions. Undefined if there are none. */
  row?: LocalRow
  conflict?: MemberShrinkConflict
}

type ColumnValues = Readonly<Record<string, unknown>>

/** `data` and `serverData` are compared as records. `lastTime` and `createDate` may be the time of the download. */
const IGNORED_COLUMNS = ['data', 'serverData', 'digest', 'lastTime', 'createDate']

const hasSameColumnValues = (row: ColumnValues, columns: ColumnValues) =>
  Object.keys(columns).every((name) => IGNORED_COLUMNS.includes(name) || sameVal(row[name], columns[name]))

const isSameJson = (one: unknown, other: unknown) =>
  one === other || deepEqual(parseRecord(one), parseRecord(other))

const UPLOADED_ROW_VALUES = { uploadStatus: '已上传', reason: '', serverData: null }

/** Returns the row with the new values, or undefined if they are the same. */
function createChangedRow(
  { hasRevertMark }: SyncedTable,
  localRow: LocalRowWithStatus,
  newValues: ColumnValues,
): LocalRow | undefined {
  const { isChanged, isTurnedBack, ...localColumns } = localRow
  const changedRow = { ...localColumns, ...newValues }
  const isUnchanged =
    hasSameColumnValues(localColumns, changedRow) &&
    isSameJson(localColumns.data, changedRow.data) &&
    isSameJson(localColumns.serverData, changedRow.serverData)
  return isUnchanged
    ? undefined
    : { ...changedRow, ...(hasRevertMark && { syncOrphanRevertedToNotUploadedAt: null }) }
}

export function withServerId({ id, data }: { id: number; data?: unknown }, itemId: unknown) {
  const record = parseRecord(data)
  return { id, itemId, data: record ? JSON.stringify({ ...record, id: itemId }) : data }
}

/**
 * Returns the server's record with the fields that only the device has. If nothing differs, returns the stored text
 * itself.
 */
function getMergedData(
  table: SyncedTable['table'],
  serverRow: ServerRow,
  localRow: LocalRowWithStatus,
): unknown {
  const { data } = localRow
  // Drops the former resident's signature if the record is about another resident now.
  if (haveDifferentResidents(localRow, serverRow)) return serverRow.data
  const serverRecord = serverRow.data === data ? undefined : parseRecord(serverRow.data)
  if (!serverRecord) return data
  const localRecord = parseRecord(data) ?? {}
  const completedRecord = addPreservedFields(table, serverRecord, localRecord)
  if (deepEqual(completedRecord, localRecord)) return data
  return completedRecord === serverRecord ? serverRow.data : JSON.stringify(completedRecord)
}

const getCompleteness = ({ compeleteRate }: StoredRecord) => Number(compeleteRate) || 0

/** Merges the server's record into a row, and keeps the row's unsent changes. */
function mergeUnsentRow(
  entry: SyncedTable,
  serverRow: ServerRow,
  localRow: LocalRowWithStatus,
  sentVersions: readonly StoredRecord[],
): ColumnValues {
  const { table, headKey } = entry
  const itemId = isBlank(serverRow.itemId) ? localRow.itemId : serverRow.itemId
  const localRecord = parseRecord(localRow.data)
  const downloadedRecord = parseRecord(serverRow.data)
  // If either version is unreadable, the local one stays, because it may have unsent changes.
  if (!localRecord || !downloadedRecord) return { itemId }
  const lastServerRecord = parseRecord(localRow.serverData)
  const serverRecord = addPreservedFields(table, downloadedRecord, lastServerRecord ?? {})
  const mergedRecord = (headKey ? mergeHouseholds : mergeRecords)(localRecord, serverRecord, [
    lastServerRecord,
    ...sentVersions,
  ])
  if (isSameValue(mergedRecord, serverRecord))
    return { ...serverRow, ...UPLOADED_ROW_VALUES, itemId, data: JSON.stringify(serverRecord) }
  // Takes the higher completeness, because neither version counts what the other one adds.
  if (getCompleteness(serverRecord) > getCompleteness(mergedRecord))
    mergedRecord.compeleteRate = serverRecord.compeleteRate
  return { ...toColumns(table, mergedRecord), itemId, serverData: JSON.stringify(serverRecord) }
}

/** Returns a conflict if the server has lost members of an uploaded household. */
function findMemberShrinkConflict(
  localRow: LocalRowWithStatus,
  serverRow: ServerRow,
): MemberShrinkConflict | undefined {
  if (localRow.uploadStatus !== '已上传' && !localRow.isTurnedBack) return undefined
  const lastServerData = localRow.serverData ?? localRow.data
  if (haveDifferentResidents({ ...localRow, data: lastServerData }, serverRow)) return undefined
  const localMemberCount = countMembers(parseRecord(lastServerData) ?? {})
  const serverMemberCount = countMembers(parseRecord(serverRow.data) ?? {})
  if (serverMemberCount < 0 || serverMemberCount >= localMemberCount) return undefined
  return { localRow, serverRow, localMemberCount, serverMemberCount }
}

export function decideMerge(
  entry: SyncedTable,
  serverRow: ServerRow,
  localRow?: LocalRowWithStatus,
  /** Versions of the row that were uploaded without getting a reply. */
  sentVersions: readonly StoredRecord[] = [],
): MergeDecision {
  if (!localRow) return { outcome: 'inserted', row: { id: generateLocalRowId(), ...serverRow } }
  if (localRow.digest && localRow.digest === serverRow.digest) return { outcome: 'unchanged' }
  const mergedData = localRow.isChanged ? undefined : getMergedData(entry.table, serverRow, localRow)
  if (
    mergedData === localRow.data &&
    hasSameColumnValues(localRow, { ...serverRow, uploadStatus: localRow.uploadStatus })
  ) {
    return localRow.isTurnedBack
      ? { outcome: 'kept', row: createChangedRow(entry, localRow, UPLOADED_ROW_VALUES) }
      : { outcome: 'unchanged', row: { id: localRow.id, digest: serverRow.digest } }
  }
  const conflict = entry.headKey && findMemberShrinkConflict(localRow, serverRow)
  if (conflict)
    return {
      outcome: 'kept',
      row: createChangedRow(entry, localRow, withServerId(localRow, serverRow.itemId)),
      conflict,
    }
  if (localRow.isChanged)
    return {
      outcome: 'kept',
      row: createChangedRow(entry, localRow, mergeUnsentRow(entry, serverRow, localRow, sentVersions)),
    }
  return { outcome: 'updated', row: { ...serverRow, id: localRow.id, data: mergedData } }
}
