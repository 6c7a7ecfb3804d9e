/** Files with entries that were removed from the audit log because it was too large. */
import { formatSize } from '@/common/text'
import { getTrustedTime } from '@/config/host-settings'
import { fileLogger } from '@/logging/file-logger'
import { type FileEntry, platform, type SqlRow } from '@/platform'
import { type AuditConfig, DAY_MS, loadAuditConfig } from './config'

const ARCHIVE_FOLDER = 'audit_archive'

interface AuditArchive extends FileEntry {
  /** When the file was written, in milliseconds. */
  time: number
}

const getTotalBytes = (archives: readonly AuditArchive[]) =>
  archives.reduce((total, { size }) => total + size, 0)

export const archiveRowsToFile = (rows: readonly SqlRow[]): Promise<void> =>
  platform.files.append(`${ARCHIVE_FOLDER}/audit_log_${Date.now()}.json`, JSON.stringify(rows))

async function listArchives(): Promise<AuditArchive[]> {
  const files = await platform.files.list(ARCHIVE_FOLDER)
  return files.flatMap((file) => {
    const [, time] = /^audit_log_(\d{10,})\.json$/.exec(file.name) ?? []
    return time ? { ...file, time: Number(time) } : []
  })
}

/** Selects the oldest archives for removal until age, number and size are within the limits. The newest always stays. */
export function planArchiveCleanup(archives: readonly AuditArchive[], limits: Partial<AuditConfig>) {
  const {
    archiveRetentionDays: days = 0,
    archiveMaxFiles: maxFiles = 0,
    archiveMaxBytes: maxBytes = 0,
  } = limits
  const archivesToKeep = [...archives].sort((a, b) => a.time - b.time || a.name.localeCompare(b.name))
  const archivesToRemove: AuditArchive[] = []
  const exceedsLimits = () =>
    (days > 0 && archivesToKeep[0]!.time < getTrustedTime() - days * DAY_MS) ||
    (maxFiles > 0 && archivesToKeep.length > maxFiles) ||
    (maxBytes > 0 && getTotalBytes(archivesToKeep) > maxBytes)
  while (archivesToKeep.length > 1 && exceedsLimits()) archivesToRemove.push(archivesToKeep.shift()!)
  return { remove: archivesToRemove, keep: archivesToKeep }
}

/** Deletes the archives beyond the limits. A failure is only logged, because the next start tries again. */
export async function cleanupAuditArchives(): Promise<void> {
  try {
    const archives = await listArchives()
    const { remove } = planArchiveCleanup(archives, await loadAuditConfig())
    for (const { name } of remove) await platform.files.remove(`${ARCHIVE_FOLDER}/${name}`)
    if (!remove.length) return
    const cleanupCounts = {
      scanned: archives.length,
      removed: remove.length,
      freedBytes: getTotalBytes(remove),
    }
    fileLogger.warn(
      'AUDIT-ARCHIVE',
      `[AuditLog] 归档清理：删除 ${cleanupCounts.removed}/${cleanupCounts.scanned} 个归档文件，释放 ${formatSize(cleanupCounts.freedBytes)}`,
      cleanupCounts,
    )
  } catch (error) {
    console.warn('[AuditLog] 归档清理失败:', error)
  }
}
