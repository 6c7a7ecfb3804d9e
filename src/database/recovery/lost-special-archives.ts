/** Special archives are journaled like other records, but belong into lists in storage. */
import {
  findSpecialArchive,
  isSpecialArchiveKey,
  type SpecialArchiveKey,
  upsertSpecialArchiveStorageEntry,
} from '../special-archives'
import { type JournaledRecord, mergeVersions } from './journaled-records'
import type { Outcome } from './lost-rows'

type LostArchive = JournaledRecord & { table: SpecialArchiveKey }

/**
 * Narrows `table` to a storage key, which the two functions below require of their argument.
 */
export const isSpecialArchive = (record: JournaledRecord): record is LostArchive =>
  isSpecialArchiveKey(record.table)

export const hasSpecialArchive = ({ table, recordId }: LostArchive): boolean =>
  !!findSpecialArchive(table, recordId)

export function restoreSpecialArchive(record: LostArchive): Outcome {
  // A stored archive wins over the journal, whatever its content, so that recovery doesn't replace
  // newer entries.
  if (hasSpecialArchive(record)) return { status: 'noop', reason: '已存在且无缺失字段' }
  const { data } = mergeVersions(record).values
  // Also covers an empty string, which `JSON.parse` would reject with an exception instead of a
  // result.
  if (!data) return { status: 'failed', reason: '日志中没有专档内容' }
  upsertSpecialArchiveStorageEntry(record.table, JSON.parse(String(data)))
  return { status: 'inserted' }
}
