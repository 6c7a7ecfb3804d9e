/** Special archives wait in lists in storage until the platform has taken them. */

import { platform } from '@/platform'
import {
  parseSpecialArchiveStorageRows,
  type SpecialArchiveEntry,
  type SpecialArchiveKey,
} from '@/records/special-archives'
import { deepEqual } from '@/sync/merge/compare'
import { extractUploadFailMsg, getItemData, isFailItem, type UploadResultItem } from './results'

export interface SpecialArchiveWritebackSummary {
  success: number
  fail: number
  /** What the storage holds now; empty when it can't be read. */
  list: SpecialArchiveEntry[]
}

interface Refusal {
  certNumId: unknown
  reason: string
}

/** When one refusal and one archive are left they belong together, whatever ID number the refusal names. */
function applyFailReasonToSpecialArchiveList(
  list: readonly SpecialArchiveEntry[],
  refusals: readonly Refusal[],
): SpecialArchiveEntry[] {
  const isOnlyPair = list.length === 1 && refusals.length === 1
  return list.map((entry) => {
    const refusal = refusals.findLast(({ certNumId }) => isOnlyPair || certNumId === entry.certNumId)
    return refusal ? { ...entry, reason: refusal.reason, uploadStatusTxt: '未上传' } : entry
  })
}

/** Accepted archives leave the list, except those that were changed since they were sent. */
export function writeBackSpecialArchives(
  key: SpecialArchiveKey,
  results: readonly UploadResultItem[],
  sent: readonly SpecialArchiveEntry[],
): SpecialArchiveWritebackSummary {
  const refused = results.filter(isFailItem)
  const counts = { success: results.length - refused.length, fail: refused.length }
  const stored = platform.storage.get(key)
  if (!stored) return { ...counts, list: [] }
  let entries: SpecialArchiveEntry[]
  try {
    entries = parseSpecialArchiveStorageRows(stored, key)
  } catch (error) {
    console.error('JSON解析失败', error)
    return { ...counts, list: [] }
  }
  const accepted = results
    .filter((result) => !isFailItem(result))
    .map((result) => getItemData(result).certNumId)
    .filter(Boolean)
  const left = entries.filter(
    (entry) => !accepted.includes(entry.certNumId) || !sent.some((one) => deepEqual(one, entry)),
  )
  const refusals = refused.map((result) => ({
    certNumId: getItemData(result).certNumId,
    reason: extractUploadFailMsg(result),
  }))
  const list = applyFailReasonToSpecialArchiveList(left, refusals)
  platform.storage.set(key, JSON.stringify(list))
  return { ...counts, list }
}
