/** Groups the operations in the journal by record, and merges the versions of each record. */
import { getRowIdColumn } from '../business-tables'
import type { JournalOp } from '../journal/reader'
import { type DataRecord, isRecord, LARGE_DATA_PLACEHOLDER } from '../journal/snapshot'
import { getIdNumberColumn, getRecordIdentifiers } from './record-identifiers'

export interface JournaledRecord {
  table: string
  recordId: string
  /** From oldest to newest. */
  versions: JournalOp[]
  /** The doctor's last version. If only recoveries wrote the record, it is the last of theirs. */
  latest: JournalOp
}

/** Splits an operation on several rows into one operation per row. The row IDs are a list or its JSON text. */
function splitByRow(op: JournalOp): JournalOp[] {
  const { table, snapshotObj } = op
  if (!isRecord(snapshotObj)) return [op]
  const idColumn = getRowIdColumn(table)
  const idValue = snapshotObj[idColumn]
  const rowIds = typeof idValue === 'string' && /^\[[\d,]+\]$/.test(idValue) ? JSON.parse(idValue) : idValue
  if (!Array.isArray(rowIds)) return [op]
  return rowIds
    .filter((id) => typeof id === 'number')
    .map((id) => ({ ...op, recordId: String(id), snapshotObj: { ...snapshotObj, [idColumn]: id } }))
}

/** Returns an empty text if the operation doesn't identify a record, such as one on a batch of records. */
function getRecordKey({ table, snapshotObj }: JournalOp): string {
  const { rowIds, others } = getRecordIdentifiers(table, isRecord(snapshotObj) ? snapshotObj : {})
  const [identifier] = [...rowIds, ...others]
  return identifier ? [table, identifier.condition, ...identifier.values].join('|').toUpperCase() : ''
}

/** Returns the records sorted by table. */
export function aggregateByRecord(ops: readonly JournalOp[]): JournaledRecord[] {
  const versionsByRecord = new Map<string, JournalOp[]>()
  for (const op of ops.flatMap(splitByRow)) {
    const recordKey = getRecordKey(op)
    const versions = versionsByRecord.get(recordKey)
    if (versions) versions.push(op)
    else if (recordKey) versionsByRecord.set(recordKey, [op])
  }
  const records = [...versionsByRecord.values()].map((versions) => {
    const { table, recordId } = versions[0]!
    const latestVersion = versions.findLast(({ source }) => source !== 'restore') ?? versions.at(-1)!
    return { table, recordId, versions, latest: latestVersion }
  })
  return records.sort((a, b) => a.table.localeCompare(b.table))
}

export const isDeleted = ({ latest }: JournaledRecord): boolean =>
  latest.action === 'delete' || latest.action === 'physical_delete'

/** The merged versions of a record. Most versions only have the columns that they changed. */
export interface MergedRecord {
  values: DataRecord
  /** Columns whose last value was too long for the journal. */
  lost: Set<string>
  /** True if the record had photos or signatures, which the journal doesn't store. */
  lacksPictures: boolean
  /** ID numbers of the resident in all versions, in capitals. They differ if the number was corrected. */
  owners: string[]
}

export function mergeVersions({ table, versions }: JournaledRecord): MergedRecord {
  const mergedRecord: MergedRecord = { values: {}, lost: new Set(), lacksPictures: false, owners: [] }
  const isFromRecovery = ({ source }: JournalOp) => source === 'restore'
  // Versions written by recoveries come first, so that the doctor's versions overwrite them.
  const sortedVersions = versions.toSorted((a, b) => Number(isFromRecovery(b)) - Number(isFromRecovery(a)))
  for (const { snapshotObj, degraded } of sortedVersions) {
    if (!isRecord(snapshotObj)) continue
    const { __omitted: omitted, ...version } = snapshotObj
    for (const [column, value] of Object.entries(version)) {
      mergedRecord.values[column] = value
      mergedRecord.lost.delete(column)
    }
    if (Array.isArray(omitted)) for (const column of omitted) mergedRecord.lost.add(String(column))
    if (degraded && !('data' in version)) mergedRecord.lost.add('data')
    const ownerIdNumber = version[getIdNumberColumn(table)]
    if (ownerIdNumber) mergedRecord.owners.push(String(ownerIdNumber).toUpperCase())
  }
  for (const [column, value] of Object.entries(mergedRecord.values)) {
    if (typeof value !== 'string' || !value.includes(LARGE_DATA_PLACEHOLDER)) continue
    mergedRecord.values[column] = value.replaceAll(LARGE_DATA_PLACEHOLDER, '')
    mergedRecord.lacksPictures = true
  }
  return mergedRecord
}
