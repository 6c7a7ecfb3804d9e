/** Downloads one kind of records, merges them into its table and removes duplicates. */
import { explainFailure, type SyncServer } from '@/api/server'
import { translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { hasAnyValue, isRecord, toRecords } from '@/common/values'
import { waitForSqliteReady } from '@/database/ready'
import { getResumeCursor } from '@/database/resume-cursor'
import { withLocalKeys } from '@/records/server-keys'
import { saveServerAsSource } from '../another-server/sources'
import type { HouseholdConflicts } from '../conflicts/resolve'
import { releaseDoubtfulRows } from '../doubt-reasons'
import { prepareSyncDedupe } from '../merge/duplicates'
import { mergeSyncRows } from '../merge/merge-rows'
import { countMissingRowsByGrid, revertSyncedOrphansToNotUploaded } from '../merge/missing-rows'
import { findOwnGrids, saveGridOwners, trackReturnedRecords } from '../merge/seen-records'
import type { ServerRow } from '../merge/types'
import type { KindProgress } from '../progress'
import { createDownloadCoverageCheck, readUnansweredAttempts, type UploadAttempt } from '../upload-attempts'
import { createArchiveFinder, createArchiveValueFiller } from './archives'
import type { DownloadKind } from './kinds'
import { type DownloadedPage, downloadPages, PAGE_SIZE } from './pages'
import type { ServerRecord } from './to-rows'

/**
 * The download fails if more than this many incomplete pages in a row contain no new record. A few are normal, because
 * some servers filter records after dividing them into pages.
 */
const REPEATED_PAGE_LIMIT = 10

const DOWNLOAD_RESUMED_MESSAGE =
  '这次接着上次中断的地方下载。服务器上更早下载的记录如有更正，再同步一次就能取得。'

const SHARED_SERVER_ID_MESSAGE = '服务器给两位居民的记录用了同一个编号，只保存了第一条，请联系服务器管理员'

export interface DownloadResult {
  /** The number of uploaded rows that were set back to "未上传", because the server no longer returns them. */
  reverted: number
  /** Households that the doctor has to decide about. */
  conflicts: HouseholdConflicts
}

interface PageContent {
  /** Converted while earlier pages are still being saved. */
  rows: Promise<ServerRow[]>
  /** The number of received records, including unreadable ones. */
  received: number
}

function parsePage(kind: DownloadKind, payload: unknown): { content: PageContent; isIncomplete: boolean } {
  const { subject, lists } = kind
  const payloadRecord = isRecord(payload) ? payload : undefined
  const receivedLists = lists.map(({ name, mayBeMissing }): unknown[] => {
    const list = name ? payloadRecord?.[name] : payload
    if (Array.isArray(list)) return list
    if (mayBeMissing && payloadRecord) return []
    throw new Error(`${subject}同步：接口响应${name ? `缺少 ${name}` : '不是数组'}`)
  })
  const records = receivedLists.map((list, i) =>
    toRecords(list)
      .filter(hasAnyValue)
      .map((record) => withLocalKeys(lists[i]!.kind, record)),
  )
  const rows = convertToRows(kind, records)
  // Avoids an unhandled rejection. The failure is handled when the page is saved.
  rows.catch(() => {})
  return {
    content: { rows, received: records.flat().length },
    isIncomplete: receivedLists.every((list) => list.length < PAGE_SIZE),
  }
}

/** Skips unreadable records, so that the others of their page are saved. */
async function convertToRows(
  { lists, fromArchives }: DownloadKind,
  recordsByList: ServerRecord[][],
): Promise<ServerRow[]> {
  await waitForSqliteReady()
  const withArchiveValues = await createArchiveValueFiller(recordsByList.flat(), fromArchives ?? [])
  return lists.flatMap(({ toRow }, i) =>
    recordsByList[i]!.flatMap((record) => {
      try {
        return withArchiveValues(toRow)(record)
      } catch (error) {
        console.warn('服务器的记录无法读取', error)
        return []
      }
    }),
  )
}

/**
 * Returns the IDs of rows whose unanswered upload is settled: if the server has received the record, this download has
 * returned it.
 */
async function findResolvedUploadRowIds(
  { fromArchives = [] }: DownloadKind,
  server: SyncServer,
  returnedRecords: ReturnType<typeof trackReturnedRecords>,
  attempts: readonly UploadAttempt[],
): Promise<number[]> {
  const usesArchiveGrids = fromArchives.includes('divisionId')
  const returnedGrids = returnedRecords.grids.keys()
  const ownGrids = usesArchiveGrids ? findOwnGrids(server.account, returnedGrids) : new Set(returnedGrids)
  const isCovered = createDownloadCoverageCheck(server, ownGrids)
  // The server may list a visit in the grid of its resident, so this grid has to be covered, too.
  const findArchive = await createArchiveFinder(usesArchiveGrids ? attempts.map(({ sent }) => sent) : [])
  const isResidentCovered = ({ sent }: UploadAttempt) => {
    const { divisionId } = findArchive(sent)
    return !divisionId || ownGrids.has(divisionId)
  }
  return attempts
    .filter(
      (attempt) =>
        isCovered(attempt) && isResidentCovered(attempt) && !returnedRecords.isEarlier(attempt.sent),
    )
    .map(({ id }) => id)
}

export async function downloadRecordsOfKind(
  kind: DownloadKind,
  server: SyncServer,
  progress: KindProgress,
): Promise<DownloadResult> {
  const { entry, path, covers, subject } = kind
  const returnedRecords = trackReturnedRecords(entry)
  /** Records that can only be merged after the last page. */
  const postponedRows: ServerRow[] = []
  // A download that resumes an interrupted one doesn't return the first pages, so it can't show what is missing.
  const mayBePartialDownload = getResumeCursor(entry.table) !== undefined
  const unansweredAttempts = readUnansweredAttempts(entry.table).filter(
    ({ kind: attemptKind }) => !attemptKind || kind.lists.some((list) => list.kind === attemptKind),
  )
  const downloadResult: DownloadResult = { reverted: 0, conflicts: { shrunk: [], duplicate: [] } }
  let unsavedRowCount = 0
  let saveErrorText = ''
  let newPageCount = 0
  let repeatedPageCount = 0
  progress.state = 'running'
  progress.text = ''

  /**
   * Saves all pages in one transaction, because each transaction waits for the disk. If it fails, saves each page
   * separately.
   */
  async function savePages(pages: readonly ServerRow[][]): Promise<void> {
    const rows = pages.flat()
    try {
      const mergeResult = await mergeSyncRows(entry, rows, returnedRecords.isDeletedOnServer)
      if (rows.length) saveServerAsSource(server)
      progress.saved += mergeResult.inserted + mergeResult.updated + mergeResult.kept + mergeResult.unchanged
      downloadResult.conflicts.shrunk.push(...mergeResult.memberShrinkConflicts)
      postponedRows.push(...mergeResult.postponed)
    } catch (error) {
      if (pages.length > 1) {
        for (const page of pages) await savePages([page])
        return
      }
      console.error(`${subject}保存失败`, error)
      unsavedRowCount += rows.length
      progress.saveFail += rows.length
      saveErrorText = translateError(error).slice(0, 100)
      progress.failMsg = saveErrorText
    }
  }

  async function checkAndSavePages(pages: readonly DownloadedPage<PageContent>[]) {
    const rowsByPage: ServerRow[][] = []
    let isRepeated = false
    let isPastLastPage = false
    for (const { number, total, content, isIncomplete } of pages) {
      const { received } = content
      const pageRows = await content.rows
      if (returnedRecords.add(pageRows)) {
        newPageCount++
        repeatedPageCount = 0
      } else if (newPageCount > 1 && !total) {
        isPastLastPage = true
        break
      } else repeatedPageCount++
      isRepeated ||= repeatedPageCount > (isIncomplete ? REPEATED_PAGE_LIMIT : 0)
      const unreadableRecordCount = received - pageRows.length
      progress.pages = total
      progress.downloaded += received
      if (received) progress.current = Math.max(progress.current, number)
      if (unreadableRecordCount) {
        progress.saveFail += unreadableRecordCount
        progress.failMsg ||= '服务器返回了无法读取的记录，已跳过'
      }
      const validRows = pageRows.filter((row) => !returnedRecords.isMixedUp(row))
      if (validRows.length < pageRows.length) {
        progress.saveFail += pageRows.length - validRows.length
        progress.failMsg = SHARED_SERVER_ID_MESSAGE
      }
      rowsByPage.push(validRows)
    }
    await savePages(rowsByPage)
    return { isSaved: !unsavedRowCount && !postponedRows.length, isRepeated, isPastLastPage }
  }

  try {
    const isResumed = await downloadPages(server, {
      kind: entry.table,
      path,
      read: (payload) => parsePage(kind, payload),
      store: checkAndSavePages,
    })
    if (isResumed) progress.note = DOWNLOAD_RESUMED_MESSAGE
  } catch (error) {
    progress.state = 'failed'
    progress.text = explainFailure(error)
    $toast(`同步${subject}出错了!${progress.text}`)
    return downloadResult
  }
  const coveredCondition = covers && returnedRecords.withoutEarlier(covers)
  const missingCountByGrid = await countMissingRowsByGrid(entry, returnedRecords.ids, coveredCondition)
  returnedRecords.end(!mayBePartialDownload, missingCountByGrid)
  if (postponedRows.length) await savePages([postponedRows.splice(0)])
  if (!mayBePartialDownload && !unsavedRowCount) {
    await releaseDoubtfulRows(
      entry.table,
      await findResolvedUploadRowIds(kind, server, returnedRecords, unansweredAttempts),
    )
  }
  if (coveredCondition && !mayBePartialDownload) {
    const handedOverGrids = saveGridOwners(entry.table, server.account, returnedRecords.grids.keys())
    // Usually nothing is missing. Then no row has to be checked.
    const missingCondition = missingCountByGrid.size ? coveredCondition : 'false'
    const downloadSummary = { ...returnedRecords, handedOver: handedOverGrids }
    downloadResult.reverted = await revertSyncedOrphansToNotUploaded(
      entry,
      downloadSummary,
      missingCondition,
      covers,
    )
  }
  downloadResult.conflicts.duplicate = await prepareSyncDedupe(entry, returnedRecords.isDeletedOnServer)
  progress.state = unsavedRowCount ? 'failed' : 'done'
  progress.text = unsavedRowCount ? `有 ${unsavedRowCount} 条没有保存：${saveErrorText}` : '已同步完成'
  return downloadResult
}
