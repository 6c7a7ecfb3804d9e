/** Brings one kind of records onto the device and tidies its table. */

import { explainFailure, type Server } from '@/api/server'
import { translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { isRecord } from '@/common/values'
import { waitForSqliteReady } from '@/database/ready'
import type { HouseholdConflicts } from '../conflicts/resolve'
import { prepareSyncDedupe } from '../merge/duplicates'
import { mergeSyncRows } from '../merge/merge-rows'
import { revertSyncedOrphansToNotUploaded } from '../merge/orphans'
import type { ServerRow } from '../merge/types'
import type { KindProgress } from '../progress'
import { forgetUnanswered, unansweredRows } from '../unanswered'
import type { RecordKind } from './kinds'
import { findLocalArchives } from './local-archives'
import { downloadPages, PAGE_SIZE, type TakenPage } from './pages'
import { getResumeCursor } from './resume-cursor'
import type { ServerRecord } from './rows'

export interface KindResult {
  /** Uploaded rows that the platform no longer knows. */
  reverted: number
  /** Households that somebody has to decide about. */
  conflicts: HouseholdConflicts
}

/** The records of each list of a page. */
function readLists({ subject, lists }: RecordKind, payload: unknown): ServerRecord[][] {
  const members = isRecord(payload) ? payload : undefined
  return lists.map(({ name, mayBeMissing }) => {
    const list = name ? members?.[name] : payload
    if (Array.isArray(list)) return list
    if (mayBeMissing && members) return []
    throw new Error(`${subject}同步：接口响应${name ? `缺少 ${name}` : '不是数组'}`)
  })
}

async function toRows({ lists, needsArchives }: RecordKind, records: ServerRecord[][]): Promise<ServerRow[]> {
  const archives = needsArchives
    ? await findLocalArchives(records.flat().map(({ certNumId }) => certNumId))
    : undefined
  return lists.flatMap(({ toRow }, i) =>
    records[i]!.map((record) => toRow(record, archives?.get(record.certNumId))),
  )
}

export async function downloadKind(
  kind: RecordKind,
  server: Server,
  progress: KindProgress,
): Promise<KindResult> {
  const { entry, path, covers, subject } = kind
  const seenIds = new Set<string>()
  const wasInterrupted = getResumeCursor(entry.table) !== undefined
  const unanswered = unansweredRows(entry.table)
  const result: KindResult = { reverted: 0, conflicts: { shrunk: [], duplicate: [] } }
  progress.state = 'running'

  async function takePage(payload: unknown, page: number, pages?: number): Promise<TakenPage> {
    await waitForSqliteReady()
    const records = readLists(kind, payload)
    const count = records.flat().length
    progress.pages = pages
    progress.downloaded += count
    if (count) progress.current = Math.max(progress.current, page)

    const rows = await toRows(kind, records)
    for (const { itemId } of rows) if (itemId) seenIds.add(String(itemId))
    const isLast = records.every((list) => list.length < PAGE_SIZE)
    try {
      const merged = await mergeSyncRows(entry, rows)
      progress.saved += merged.inserted + merged.updated + merged.kept + merged.unchanged
      result.conflicts.shrunk.push(...merged.memberShrinkConflicts)
      return { isLast, isSaved: true }
    } catch (error) {
      console.error(`${subject}第 ${page} 页保存失败`, error)
      progress.saveFail += count
      progress.failMsg = translateError(error).slice(0, 100) || '插入数据错误了'
      return { isLast, isSaved: false }
    }
  }

  try {
    await downloadPages(server, { kind: entry.table, path, takePage })
  } catch (error) {
    progress.state = 'failed'
    progress.text = explainFailure(error)
    $toast(`同步${subject}出错了!${progress.text}`)
    return result
  }
  // Only a download from the first page on can tell what is missing on the platform.
  if (covers && !wasInterrupted) {
    result.reverted = await revertSyncedOrphansToNotUploaded(entry, seenIds, covers)
  }
  if (!wasInterrupted && !progress.saveFail) forgetUnanswered(entry.table, unanswered)
  result.conflicts.duplicate = await prepareSyncDedupe(entry)
  progress.state = progress.saveFail ? 'failed' : 'done'
  progress.text = progress.saveFail ? `有 ${progress.saveFail} 条没有保存，请再次同步` : '已同步完成'
  return result
}
