/** Decides what a downloaded record means for the stored row that it belongs to. */
import { generateLocalRowId } from '@/common/row-id'
import { isBlank } from '@/common/values'
import { addPreservedFields, readRecord } from '@/records/stored'
import { deepEqual, sameVal } from './compare'
import { countMembers, hasUnsentEdits } from './households'
import type { LocalRow, MemberShrinkConflict, ServerRow, StoredRow, SyncedTable } from './types'

export type Decision = { outcome: 'inserted' | 'updated'; row: LocalRow } | { outcome: 'unchanged' } | Kept

interface Kept {
  outcome: 'kept'
  /** The id of a row that holds exactly what the server returned. */
  confirmed?: number
  conflict?: MemberShrinkConflict
  /** It was found without its identifier, and the next record that is like it must not find it too. */
  identified?: IdentifiedRow
}

/** A row with the identifier under which the server knows its record. */
export interface IdentifiedRow {
  id: number
  /** Some tables have no column for it. */
  itemId?: unknown
  data: unknown
}

/** The last two say when a row was written; without a time of its own a record gets a new one each time it comes. */
const NOT_COMPARED = ['data', 'uploadStatus', 'lastTime', 'createDate']

interface Comparison {
  /** The record as it is to be stored. */
  data: unknown
  /** Whether the row holds that already. */
  isSame: boolean
  /** Whether the row has pictures or fields that the server lacks. */
  hasMore: boolean
}

function compare(table: string, local: LocalRow, server: ServerRow): Comparison {
  const hasSameColumns = Object.keys(server).every(
    (column) => NOT_COMPARED.includes(column) || sameVal(server[column], local[column]),
  )
  if (server.data === local.data) return { data: local.data, isSame: hasSameColumns, hasMore: false }
  const serverForm = readRecord(server.data)
  if (!serverForm) return { data: local.data, isSame: false, hasMore: true }
  const localForm = readRecord(local.data) ?? {}
  const form = addPreservedFields(table, serverForm, localForm)
  const hasMore = form !== serverForm
  return {
    data: hasMore ? JSON.stringify(form) : server.data,
    isSame: hasSameColumns && deepEqual(form, localForm),
    hasMore,
  }
}

/** Nothing when the server's household may replace the uploaded one. */
function keepHousehold(localRow: LocalRow, serverRow: ServerRow): Kept | undefined {
  const local = readRecord(localRow.data) ?? {}
  const server = readRecord(serverRow.data) ?? {}
  if (hasUnsentEdits(local, server)) return { outcome: 'kept' }
  const localMemberCount = countMembers(local)
  const serverMemberCount = countMembers(server)
  if (serverMemberCount < 0 || serverMemberCount >= localMemberCount) return undefined
  return { outcome: 'kept', conflict: { localRow, serverRow, localMemberCount, serverMemberCount } }
}

export function identify({ id, data }: { id: number; data?: unknown }, itemId: unknown): IdentifiedRow {
  const form = readRecord(data)
  return { id, itemId, data: form ? JSON.stringify({ ...form, id: itemId }) : data }
}

/** Nothing when the row says already what the server calls its record. */
function identifiedBy(entry: SyncedTable, record: ServerRow, local: StoredRow): IdentifiedRow | undefined {
  if (entry.itemId) {
    const isKnown = isBlank(record.itemId) || sameVal(local.itemId, record.itemId)
    return isKnown ? undefined : identify(local, record.itemId)
  }
  const form = readRecord(local.data)
  const serverId = form && isBlank(form.id) ? readRecord(record.data)?.id : undefined
  return isBlank(serverId) ? undefined : { id: local.id, data: JSON.stringify({ ...form, id: serverId }) }
}

export function settle(entry: SyncedTable, record: ServerRow, local?: StoredRow): Decision {
  const { table, headKey } = entry
  if (!local) return { outcome: 'inserted', row: { id: generateLocalRowId(), ...record } }
  const { data, isSame, hasMore } = compare(table, local, record)
  const identified = identifiedBy(entry, record, local)
  if (local.uploadStatus !== '已上传' && !local.isTurnedBack) {
    // A signature that was added here is still to be sent, though all else is the same.
    return { outcome: 'kept', confirmed: isSame && !hasMore ? local.id : undefined, identified }
  }
  if (isSame) return local.isTurnedBack ? { outcome: 'kept', confirmed: local.id } : { outcome: 'unchanged' }
  const kept = headKey && keepHousehold(local, record)
  return kept ? { ...kept, identified } : { outcome: 'updated', row: { ...record, id: local.id, data } }
}
