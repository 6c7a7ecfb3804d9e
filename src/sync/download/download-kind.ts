/** Brings one kind of records onto the device and tidies its table. */
import { explainFailure, type Server } from '@/api/server'
import { translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { hasAnyValue, isRecord, toRecords } from '@/common/values'
import { waitForSqliteReady } from '@/database/ready'
import { getResumeCursor } from '@/database/resume-cursor'
import { withLocalKeys } from '@/records/server-names'
import { saveServerAsSource } from '../another-server/sources'
import type { HouseholdConflicts } from '../conflicts/resolve'
import { releaseDoubtfulRows } from '../doubts'
import { prepareSyncDedupe } from '../merge/duplicates'
import { mergeSyncRows } from '../merge/merge-rows'
import { countMissingByGrid, revertSyncedOrphansToNotUploaded } from '../merge/orphans'
import { findOwnGrids, saveGridOwners, trackSeenRecords } from '../merge/seen'
import type { ServerRow } from '../merge/types'
import type { KindProgress } from '../progress'
import { createShownCheck, readUnansweredAttempts, type UploadAttempt } from '../unanswered'
import { createArchiveCompleter, findArchives } from './archives'
import type { DownloadKind } from './kinds'
import { type DownloadedPage, downloadPages, PAGE_SIZE } from './pages'
import type { ServerRecord } from './to-rows'

/** A server may leave out records after it has counted its pages, but not for ever. */
const MOST_EMPTY_PAGES = 10

const RESUMED = '这次接着上次中断的地方下载。服务器上更早下载的记录如有更正，再同步一次就能取得。'

const MIXED_UP = '服务器给两位居民的记录用了同一个编号，只保存了第一条，请联系服务器管理员'

export interface KindResult {
  /** Uploaded rows that the server no longer knows. */
  reverted: number
  /** Households that somebody has to decide about. */
  conflicts: HouseholdConflicts
}

interface Content {
  /** Made while earlier pages are still being stored. */
  rows: Promise<ServerRow[]>
  /** How many there were to make rows of. */
  received: number
}

function readPage(kind: DownloadKind, payload: unknown): { content: Content; isLast: boolean } {
  const { subject, lists } = kind
  const members = isRecord(payload) ? payload : undefined
  const received = lists.map(({ name, mayBeMissing }): unknown[] => {
    const list = name ? members?.[name] : payload
    if (Array.isArray(list)) return list
    if (mayBeMissing && members) return []
    throw new Error(`${subject}同步：接口响应${name ? `缺少 ${name}` : '不是数组'}`)
  })
  const records = received.map((list, i) =>
    toRecords(list)
      .filter(hasAnyValue)
      .map((record) => withLocalKeys(lists[i]!.kind, record)),
  )
  const rows = toRows(kind, records)
  // A failure counts when the page's turn has come, which it may never.
  rows.catch(() => {})
  return {
    content: { rows, received: records.flat().length },
    isLast: received.every((list) => list.length < PAGE_SIZE),
  }
}

/** One record that can't be read must not keep the others of its page away. */
async function toRows(
  { lists, fromArchives }: DownloadKind,
  records: ServerRecord[][],
): Promise<ServerRow[]> {
  await waitForSqliteReady()
  const completed = await createArchiveCompleter(records.flat(), fromArchives ?? [])
  return lists.flatMap(({ toRow }, i) =>
    records[i]!.flatMap((record) => {
      try {
        return completed(toRow)(record)
      } catch (error) {
        console.warn('服务器的记录无法读取', error)
        return []
      }
    }),
  )
}

/** The rows that are in doubt no longer: had their records arrived, this download would have shown them. */
async function findSettled(
  { fromArchives = [] }: DownloadKind,
  server: Server,
  seen: ReturnType<typeof trackSeenRecords>,
  unanswered: readonly UploadAttempt[],
): Promise<number[]> {
  const isByResident = fromArchives.includes('divisionId')
  const shown = seen.grids.keys()
  const grids = isByResident ? findOwnGrids(server.account, shown) : new Set(shown)
  const isShown = createShownCheck(server, grids)
  // The server may have a visit where it has the resident, whose move wasn't sent yet.
  const archiveOf = await findArchives(isByResident ? unanswered.map(({ sent }) => sent) : [])
  const isAtHome = ({ sent }: UploadAttempt) => {
    const { divisionId } = archiveOf(sent)
    return !divisionId || grids.has(divisionId)
  }
  return unanswered
    .filter((attempt) => isShown(attempt) && isAtHome(attempt) && !seen.isEarlier(attempt.sent))
    .map(({ id }) => id)
}

export async function downloadRecordsOfKind(
  kind: DownloadKind,
  server: Server,
  progress: KindProgress,
): Promise<KindResult> {
  const { entry, path, covers, subject } = kind
  const seen = trackSeenRecords(entry)
  /** Records that can't be placed before the last page. */
  const open: ServerRow[] = []
  const wasInterrupted = getResumeCursor(entry.table) !== undefined
  const unanswered = readUnansweredAttempts(entry.table).filter(
    ({ kind: sent }) => !sent || kind.lists.some((list) => list.kind === sent),
  )
  const result: KindResult = { reverted: 0, conflicts: { shrunk: [], duplicate: [] } }
  let unsaved = 0
  let whyUnsaved = ''
  let pagesWithNew = 0
  let pagesWithoutNew = 0
  progress.state = 'running'
  progress.text = ''

  /** Pages are stored together, because each transaction waits for the disk; one that fails, by itself. */
  async function save(pages: readonly ServerRow[][]): Promise<void> {
    const rows = pages.flat()
    try {
      const merged = await mergeSyncRows(entry, rows, seen.isDeletedOnServer)
      if (rows.length) saveServerAsSource(server)
      progress.saved += merged.inserted + merged.updated + merged.kept + merged.unchanged
      result.conflicts.shrunk.push(...merged.memberShrinkConflicts)
      open.push(...merged.open)
    } catch (error) {
      if (pages.length > 1) {
        for (const page of pages) await save([page])
        return
      }
      console.error(`${subject}保存失败`, error)
      unsaved += rows.length
      progress.saveFail += rows.length
      whyUnsaved = translateError(error).slice(0, 100)
      progress.failMsg = whyUnsaved
    }
  }

  async function store(pages: readonly DownloadedPage<Content>[]) {
    const rows: ServerRow[][] = []
    let isRepeated = false
    let isBehindLast = false
    for (const { number, total, content, isLast } of pages) {
      const { received } = content
      const page = await content.rows
      if (seen.add(page)) {
        pagesWithNew++
        pagesWithoutNew = 0
      } else if (pagesWithNew > 1 && !total) {
        isBehindLast = true
        break
      } else pagesWithoutNew++
      isRepeated ||= pagesWithoutNew > (isLast ? MOST_EMPTY_PAGES : 0)
      const unreadable = received - page.length
      progress.pages = total
      progress.downloaded += received
      if (received) progress.current = Math.max(progress.current, number)
      if (unreadable) {
        progress.saveFail += unreadable
        progress.failMsg ||= '服务器返回了无法读取的记录，已跳过'
      }
      const sound = page.filter((row) => !seen.isMixedUp(row))
      if (sound.length < page.length) {
        progress.saveFail += page.length - sound.length
        progress.failMsg = MIXED_UP
      }
      rows.push(sound)
    }
    await save(rows)
    return { isSaved: !unsaved && !open.length, isRepeated, isBehindLast }
  }

  try {
    const isResumed = await downloadPages(server, {
      kind: entry.table,
      path,
      read: (payload) => readPage(kind, payload),
      store,
    })
    if (isResumed) progress.note = RESUMED
  } catch (error) {
    progress.state = 'failed'
    progress.text = explainFailure(error)
    $toast(`同步${subject}出错了!${progress.text}`)
    return result
  }
  const covered = covers && seen.withoutEarlier(covers)
  const missing = await countMissingByGrid(entry, seen.ids, covered)
  seen.end(!wasInterrupted, missing)
  if (open.length) await save([open.splice(0)])
  if (!wasInterrupted && !unsaved) {
    await releaseDoubtfulRows(entry.table, await findSettled(kind, server, seen, unanswered))
  }
  if (covered && !wasInterrupted) {
    // Mostly everything is there, and no row has to be looked at again.
    const handedOver = saveGridOwners(entry.table, server.account, seen.grids.keys())
    const condition = missing.size ? covered : 'false'
    const shown = { ...seen, handedOver }
    result.reverted = await revertSyncedOrphansToNotUploaded(entry, shown, condition, covers)
  }
  result.conflicts.duplicate = await prepareSyncDedupe(entry, seen.isDeletedOnServer)
  progress.state = unsaved ? 'failed' : 'done'
  progress.text = unsaved ? `有 ${unsaved} 条没有保存：${whyUnsaved}` : '已同步完成'
  return result
}
