/** Residents with several archives on the device. The server keeps one of each, so the others can never go there. */
import { isBlank } from '@/common/values'
import { IN_LIST } from '@/database/batches'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition, softDeleteModel } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'

export interface ProfileRow {
  id: number
  /** The same for all archives of a resident. */
  normalizedCertNumId: string
  residentName: string | null
  uploadStatus: string | null
  /** The server's identifier. */
  itemId: string | number | null
  lastTime: number | null
  compeleteRate: string | null
  reason: string | null
  data: string | null
}

export interface ProfileDuplicateGroup {
  normalizedCertNumId: string
  /** The latest first. */
  rows: ProfileRow[]
  keeperId: number
}

/** What the server said when the archive was sent to find out whether it takes it. */
export interface UploadTestState {
  state: 'testing' | 'uploadable' | 'not-uploadable'
  reasonText: string
}

export const isServerLinkedProfileRow = ({ itemId }: Pick<ProfileRow, 'itemId'>): boolean => !isBlank(itemId)

/** The server's own one, else the latest. */
export const pickDefaultKeeperProfileRowId = (rows: readonly ProfileRow[]): number =>
  (rows.find(isServerLinkedProfileRow) ?? rows[0]!).id

const ID_NUMBER = 'upper(trim(certNumId))'
const COLUMNS = `id, ${ID_NUMBER} AS normalizedCertNumId, residentName, uploadStatus, itemId, lastTime, compeleteRate, reason, data`

export async function collectActiveProfileDuplicateGroups(): Promise<ProfileDuplicateGroup[]> {
  const rows = await sqlModel<ProfileRow>(
    `SELECT ${COLUMNS} FROM profile JOIN (
       SELECT id, count(*) OVER (PARTITION BY ${ID_NUMBER}) AS copies FROM profile
       WHERE trim(certNumId) != '' AND ${notDeletedCondition()}
     ) USING (id)
     WHERE copies > 1 ORDER BY copies DESC, normalizedCertNumId, ifnull(lastTime, 0) DESC, id DESC`,
  )
  const groups = new Map<string, ProfileRow[]>()
  for (const row of rows) {
    const known = groups.get(row.normalizedCertNumId)
    if (known) known.push(row)
    else groups.set(row.normalizedCertNumId, [row])
  }
  return [...groups].map(([normalizedCertNumId, rows]) => ({
    normalizedCertNumId,
    rows,
    keeperId: pickDefaultKeeperProfileRowId(rows),
  }))
}

export async function readProfileRow(id: number): Promise<ProfileRow | undefined> {
  const [row] = await sqlModel<ProfileRow>(
    `SELECT ${COLUMNS} FROM profile WHERE id = ? AND ${notDeletedCondition()}`,
    [id],
  )
  return row
}

/**
 * Deletes all archives that aren't kept, or answers false and deletes none: when one of the groups is no longer what
 * the doctor saw, an edit could be lost, or the only archive of a resident.
 */
export function softDeleteDuplicateProfileRows(groups: readonly ProfileDuplicateGroup[]): Promise<boolean> {
  const shown = groups.flatMap(({ rows }) => rows)
  const ids = groups.flatMap(({ rows, keeperId }) => rows.map(({ id }) => id).filter((id) => id !== keeperId))
  return runInTransaction(async (tx) => {
    const stored = await tx.sqlModel<ProfileRow>(
      `SELECT ${COLUMNS} FROM profile WHERE id ${IN_LIST} AND ${notDeletedCondition()}`,
      [shown.map(({ id }) => id)],
    )
    const unchanged = new Set(stored.map((row) => JSON.stringify(row)))
    if (shown.some((row) => !unchanged.has(JSON.stringify(row)))) return false
    const note = { action: 'batch_delete', table: 'profile', id: ids } as const
    await softDeleteModel('profile', `id ${IN_LIST}`, note, [ids], tx)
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
const WILL_RETURN = '后台仍有该档案，本地清理后下次同步可能重新出现；彻底去重需在后台平台删除'

export function buildProfileDuplicateRowMark(
  row: ProfileRow,
  isKeeper: boolean,
  test?: UploadTestState,
): ProfileDuplicateRowMark {
  const displayStatusText = row.uploadStatus || '未上传'
  const mark = (markTag: string, markCls: ProfileDuplicateRowMark['markCls'], markReasonText = '') => ({
    markTag,
    markCls,
    markReasonText,
    displayStatusText,
  })
  const isTaken = test?.state === 'uploadable'
  if (isKeeper && isTaken)
    return { ...mark('保留 · 已上传后台', 'ok'), displayStatusText: '已上传（本次测试）' }
  if (isKeeper)
    return isServerLinkedProfileRow(row) ? mark('保留 · 已上传后台', 'ok') : mark('保留 · 建议上传', 'blue')
  if (isServerLinkedProfileRow(row)) return mark('建议清理', 'warn', WILL_RETURN)
  if (test?.state === 'not-uploadable')
    return mark('不能上传', 'danger', test.reasonText || ARCHIVE_EXISTS_MESSAGE)
  if (row.uploadStatus === '上传失败' && row.reason) return mark('不能上传', 'danger', row.reason)
  return mark('建议清理', 'plain')
}
