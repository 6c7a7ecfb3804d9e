/**
 * Finds and deletes duplicate archives of residents. The server keeps one archive of each resident, so the others can't
 * be uploaded.
 */
import { isBlank } from '@/common/values'
import { IN_LIST_SQL } from '@/database/batches'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition, softDeleteModel } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'

export interface ProfileRow {
  id: number
  /** The ID number in capitals and without spaces, so that it is the same for all archives of a resident. */
  normalizedCertNumId: string
  residentName: string | null
  uploadStatus: string | null
  /** The server identifier. */
  itemId: string | number | null
  lastTime: number | null
  compeleteRate: string | null
  reason: string | null
  data: string | null
}

export interface ProfileDuplicateGroup {
  normalizedCertNumId: string
  /** Sorted by their last change, the latest first. */
  rows: ProfileRow[]
  keeperId: number
}

/** Result of trying to upload an archive. */
export interface UploadTestState {
  state: 'testing' | 'uploadable' | 'not-uploadable'
  reasonText: string
}

export const isServerLinkedProfileRow = ({ itemId }: Pick<ProfileRow, 'itemId'>): boolean => !isBlank(itemId)

/** Returns the archive that the server has, or else the latest one. */
export const pickDefaultKeeperProfileRowId = (rows: readonly ProfileRow[]): number =>
  (rows.find(isServerLinkedProfileRow) ?? rows[0]!).id

const ID_NUMBER_SQL = 'upper(trim(certNumId))'
const PROFILE_COLUMNS_SQL = `id, ${ID_NUMBER_SQL} AS normalizedCertNumId, residentName, uploadStatus, itemId, lastTime, compeleteRate, reason, data`

export async function collectActiveProfileDuplicateGroups(): Promise<ProfileDuplicateGroup[]> {
  const rows = await sqlModel<ProfileRow>(
    `SELECT ${PROFILE_COLUMNS_SQL} FROM profile JOIN (
       SELECT id, count(*) OVER (PARTITION BY ${ID_NUMBER_SQL}) AS copies FROM profile
       WHERE trim(certNumId) != '' AND ${notDeletedCondition()}
     ) USING (id)
     WHERE copies > 1 ORDER BY copies DESC, normalizedCertNumId, ifnull(lastTime, 0) DESC, id DESC`,
  )
  const rowsByIdNumber = new Map<string, ProfileRow[]>()
  for (const row of rows) {
    const groupRows = rowsByIdNumber.get(row.normalizedCertNumId)
    if (groupRows) groupRows.push(row)
    else rowsByIdNumber.set(row.normalizedCertNumId, [row])
  }
  return [...rowsByIdNumber].map(([normalizedCertNumId, rows]) => ({
    normalizedCertNumId,
    rows,
    keeperId: pickDefaultKeeperProfileRowId(rows),
  }))
}

export async function readProfileRow(id: number): Promise<ProfileRow | undefined> {
  const [row] = await sqlModel<ProfileRow>(
    `SELECT ${PROFILE_COLUMNS_SQL} FROM profile WHERE id = ? AND ${notDeletedCondition()}`,
    [id],
  )
  return row
}

/**
 * Deletes all archives except those to keep. Deletes none and returns false if an archive has changed since the doctor
 * saw it: an edit or a resident's only archive could be lost.
 */
export function softDeleteDuplicateProfileRows(groups: readonly ProfileDuplicateGroup[]): Promise<boolean> {
  const displayedRows = groups.flatMap(({ rows }) => rows)
  const idsToDelete = groups.flatMap(({ rows, keeperId }) =>
    rows.map(({ id }) => id).filter((id) => id !== keeperId),
  )
  return runInTransaction(async (tx) => {
    const storedRows = await tx.sqlModel<ProfileRow>(
      `SELECT ${PROFILE_COLUMNS_SQL} FROM profile WHERE id ${IN_LIST_SQL} AND ${notDeletedCondition()}`,
      [displayedRows.map(({ id }) => id)],
    )
    const storedContents = new Set(storedRows.map((row) => JSON.stringify(row)))
    if (displayedRows.some((row) => !storedContents.has(JSON.stringify(row)))) return false
    const journalEntry = { action: 'batch_delete', table: 'profile', id: idsToDelete } as const
    await softDeleteModel('profile', `id ${IN_LIST_SQL}`, journalEntry, [idsToDelete], tx)
    return true
  })
}

export interface ProfileDuplicateRowMark {
  markTag: string
  markCls: 'ok' | 'blue' | 'warn' | 'danger' | 'plain'
  markReasonText: string
  displayStatusText: string
}

export const ARCHIVE_EXISTS_MESSAGE = '后台已有该证号的档案'
const ARCHIVE_MAY_REAPPEAR_MESSAGE =
  '后台仍有该档案，本地清理后下次同步可能重新出现；彻底去重需在后台平台删除'

export function buildProfileDuplicateRowMark(
  row: ProfileRow,
  isKeeper: boolean,
  uploadTest?: UploadTestState,
): ProfileDuplicateRowMark {
  const displayStatusText = row.uploadStatus || '未上传'
  const createMark = (markTag: string, markCls: ProfileDuplicateRowMark['markCls'], markReasonText = '') => ({
    markTag,
    markCls,
    markReasonText,
    displayStatusText,
  })
  const isAcceptedByServer = uploadTest?.state === 'uploadable'
  if (isKeeper && isAcceptedByServer)
    return { ...createMark('保留 · 已上传后台', 'ok'), displayStatusText: '已上传（本次测试）' }
  if (isKeeper)
    return isServerLinkedProfileRow(row)
      ? createMark('保留 · 已上传后台', 'ok')
      : createMark('保留 · 建议上传', 'blue')
  if (isServerLinkedProfileRow(row)) return createMark('建议清理', 'warn', ARCHIVE_MAY_REAPPEAR_MESSAGE)
  if (uploadTest?.state === 'not-uploadable')
    return createMark('不能上传', 'danger', uploadTest.reasonText || ARCHIVE_EXISTS_MESSAGE)
  if (row.uploadStatus === '上传失败' && row.reason) return createMark('不能上传', 'danger', row.reason)
  return createMark('建议清理', 'plain')
}
