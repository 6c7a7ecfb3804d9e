/** What the journal tells of each record. */
import { keyOf } from '../business-tables'
import type { JournalOp } from '../journal/reader'
import { type DataRecord, isRecord, LARGE_DATA_PLACEHOLDER } from '../journal/snapshot'
import { getRecordIdentifiers, ownerColumnOf } from './marks'

export interface JournaledRecord {
  table: string
  recordId: string
  /** Oldest first. */
  versions: JournalOp[]
  /** The doctor's last one; the last of all when only recoveries wrote the record. */
  latest: JournalOp
}

/** An operation on several rows names them in a list, or in the JSON text of one. */
function perRow(op: JournalOp): JournalOp[] {
  const { table, snapshotObj } = op
  if (!isRecord(snapshotObj)) return [op]
  const key = keyOf(table)
  const named = snapshotObj[key]
  const ids = typeof named === 'string' && /^\[[\d,]+\]$/.test(named) ? JSON.parse(named) : named
  if (!Array.isArray(ids)) return [op]
  return ids
    .filter((id) => typeof id === 'number')
    .map((id) => ({ ...op, recordId: String(id), snapshotObj: { ...snapshotObj, [key]: id } }))
}

/** Empty for an operation that doesn't say whose it is, as one on a batch of records. */
function addressOf({ table, snapshotObj }: JournalOp): string {
  const { rowIds, others } = getRecordIdentifiers(table, isRecord(snapshotObj) ? snapshotObj : {})
  const [mark] = [...rowIds, ...others]
  return mark ? [table, mark.condition, ...mark.values].join('|').toUpperCase() : ''
}

/** Sorted by table. */
export function aggregateByRecord(entries: readonly JournalOp[]): JournaledRecord[] {
  const versionsByAddress = new Map<string, JournalOp[]>()
  for (const op of entries.flatMap(perRow)) {
    const address = addressOf(op)
    const versions = versionsByAddress.get(address)
    if (versions) versions.push(op)
    else if (address) versionsByAddress.set(address, [op])
  }
  const records = [...versionsByAddress.values()].map((versions) => {
    const { table, recordId } = versions[0]!
    const latest = versions.findLast(({ source }) => source !== 'restore') ?? versions.at(-1)!
    return { table, recordId, versions, latest }
  })
  return records.sort((a, b) => a.table.localeCompare(b.table))
}

export const isDeleted = ({ latest }: JournaledRecord): boolean =>
  latest.action === 'delete' || latest.action === 'physical_delete'

/** What the versions come to, laid over each other: many of them name only the columns that they changed. */
export interface Remains {
  values: DataRecord
  /** Columns whose last value found no room in the journal. */
  lost: Set<string>
  /** The journal keeps no photographs and signatures, neither as values nor inside a form. */
  lacksPictures: boolean
  /** The ID number in capitals, and those from before a correction. */
  owners: string[]
}

export function mergeVersions({ table, versions }: JournaledRecord): Remains {
  const remains: Remains = { values: {}, lost: new Set(), lacksPictures: false, owners: [] }
  const isRecovery = ({ source }: JournalOp) => source === 'restore'
  // What a recovery wrote completes the doctor's versions and never counts more than they do.
  const recoveriesFirst = versions.toSorted((a, b) => Number(isRecovery(b)) - Number(isRecovery(a)))
  for (const { snapshotObj, degraded } of recoveriesFirst) {
    if (!isRecord(snapshotObj)) continue
    const { __omitted: omitted, ...version } = snapshotObj
    for (const [column, value] of Object.entries(version)) {
      remains.values[column] = value
      remains.lost.delete(column)
    }
    if (Array.isArray(omitted)) for (const column of omitted) remains.lost.add(String(column))
    if (degraded && !('data' in version)) remains.lost.add('data')
    const owner = version[ownerColumnOf(table)]
    if (owner) remains.owners.push(String(owner).toUpperCase())
  }
  for (const [column, value] of Object.entries(remains.values)) {
    if (typeof value !== 'string' || !value.includes(LARGE_DATA_PLACEHOLDER)) continue
    remains.values[column] = value.replaceAll(LARGE_DATA_PLACEHOLDER, '')
    remains.lacksPictures = true
  }
  return remains
}
