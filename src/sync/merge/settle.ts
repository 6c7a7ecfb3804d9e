/** Decides what a downloaded record means for the stored row that it belongs to. */
import { generateLocalRowId } from '@/common/row-id'
import { isBlank } from '@/common/values'
import { mergeRecords } from '@/records/join'
import { addPreservedFields, parseRecord, type StoredRecord } from '@/records/stored'
import { isSameValue } from '@/records/versions'
import { toColumns } from '../download/to-rows'
import { deepEqual, sameVal } from './compare'
import { countMembers, mergeHouseholds } from './households'
import { isAboutOtherResidents } from './keys'
import type { LocalRow, LocalRowWithStatus, MemberShrinkConflict, ServerRow, SyncedTable } from './types'

export type MergeDecision =
  | { outcome: 'inserted' | 'updated'; row: LocalRow }
  /** With the digest, where the row has lost it. */
  | { outcome: 'unchanged'; row?: LocalRow }
  | Kept

interface Kept {
  outcome: 'kept'
  /** The row with what the server has to add; nothing when it has that already. */
  row?: LocalRow
  conflict?: MemberShrinkConflict
}

type Columns = Readonly<Record<string, unknown>>

/** The last two say when a row was written; without a time of its own a record gets a new one each time it comes. */
const NOT_COMPARED = ['data', 'serverData', 'digest', 'lastTime', 'createDate']

const holds = (row: Columns, columns: Columns) =>
  Object.keys(columns).every((name) => NOT_COMPARED.includes(name) || sameVal(row[name], columns[name]))

const isSameText = (one: unknown, other: unknown) =>
  one === other || deepEqual(parseRecord(one), parseRecord(other))

const CONFIRMED = { uploadStatus: '已上传', reason: '', serverData: null }

/** Nothing when the row has these columns already. */
function change(
  { hasRevertMark }: SyncedTable,
  local: LocalRowWithStatus,
  columns: Columns,
): LocalRow | undefined {
  const { isChanged, isTurnedBack, ...known } = local
  const row = { ...known, ...columns }
  const isKnown =
    holds(known, row) && isSameText(known.data, row.data) && isSameText(known.serverData, row.serverData)
  return isKnown ? undefined : { ...row, ...(hasRevertMark && { syncOrphanRevertedToNotUploadedAt: null }) }
}

export function assignServerId({ id, data }: { id: number; data?: unknown }, itemId: unknown) {
  const form = parseRecord(data)
  return { id, itemId, data: form ? JSON.stringify({ ...form, id: itemId }) : data }
}

/** The server's record with what only the device has of it; the very text of the row when that says the same. */
function dataOf(table: SyncedTable['table'], record: ServerRow, local: LocalRowWithStatus): unknown {
  const { data } = local
  // Nobody's signature gets below another's record.
  if (isAboutOtherResidents(local, record)) return record.data
  const server = record.data === data ? undefined : parseRecord(record.data)
  if (!server) return data
  const own = parseRecord(data) ?? {}
  const theirs = addPreservedFields(table, server, own)
  if (deepEqual(theirs, own)) return data
  return theirs === server ? record.data : JSON.stringify(theirs)
}

const toRate = ({ compeleteRate }: StoredRecord) => Number(compeleteRate) || 0

/** A row with something that wasn't sent keeps that, and takes what the server has to add. */
function join(
  entry: SyncedTable,
  record: ServerRow,
  local: LocalRowWithStatus,
  sent: readonly StoredRecord[],
): Columns {
  const { table, headKey } = entry
  const itemId = isBlank(record.itemId) ? local.itemId : record.itemId
  const own = parseRecord(local.data)
  const server = parseRecord(record.data)
  // Nobody can say what an unreadable record holds, so nothing is laid over it.
  if (!own || !server) return { itemId }
  const known = parseRecord(local.serverData)
  const theirs = addPreservedFields(table, server, known ?? {})
  const joined = (headKey ? mergeHouseholds : mergeRecords)(own, theirs, [known, ...sent])
  if (isSameValue(joined, theirs)) return { ...record, ...CONFIRMED, itemId, data: JSON.stringify(theirs) }
  // Neither of them counts what the other one adds.
  if (toRate(theirs) > toRate(joined)) joined.compeleteRate = theirs.compeleteRate
  return { ...toColumns(table, joined), itemId, serverData: JSON.stringify(theirs) }
}

/** Of an uploaded household the server returns fewer people than the last time: somebody has to decide about that. */
function findConflict(localRow: LocalRowWithStatus, serverRow: ServerRow): MemberShrinkConflict | undefined {
  if (localRow.uploadStatus !== '已上传' && !localRow.isTurnedBack) return undefined
  const data = localRow.serverData ?? localRow.data
  if (isAboutOtherResidents({ ...localRow, data }, serverRow)) return undefined
  const localMemberCount = countMembers(parseRecord(data) ?? {})
  const serverMemberCount = countMembers(parseRecord(serverRow.data) ?? {})
  if (serverMemberCount < 0 || serverMemberCount >= localMemberCount) return undefined
  return { localRow, serverRow, localMemberCount, serverMemberCount }
}

export function decideMerge(
  entry: SyncedTable,
  record: ServerRow,
  local?: LocalRowWithStatus,
  /** How the row may have reached the server, though that was never answered. */
  sent: readonly StoredRecord[] = [],
): MergeDecision {
  if (!local) return { outcome: 'inserted', row: { id: generateLocalRowId(), ...record } }
  if (local.digest && local.digest === record.digest) return { outcome: 'unchanged' }
  const data = local.isChanged ? undefined : dataOf(entry.table, record, local)
  if (data === local.data && holds(local, { ...record, uploadStatus: local.uploadStatus })) {
    return local.isTurnedBack
      ? { outcome: 'kept', row: change(entry, local, CONFIRMED) }
      : { outcome: 'unchanged', row: { id: local.id, digest: record.digest } }
  }
  const conflict = entry.headKey && findConflict(local, record)
  if (conflict)
    return { outcome: 'kept', row: change(entry, local, assignServerId(local, record.itemId)), conflict }
  if (local.isChanged) return { outcome: 'kept', row: change(entry, local, join(entry, record, local, sent)) }
  return { outcome: 'updated', row: { ...record, id: local.id, data } }
}
