/** Files with the entries that the audit log had no more room for. */
import { formatSize } from '@/common/text'
import { getTrustedTime } from '@/config/host-settings'
import { fileLogger } from '@/logging/file-logger'
import { type FileEntry, platform, type SqlRow } from '@/platform'
import { type AuditConfig, DAY_MS, loadAuditConfig } from './config'

const FOLDER = 'audit_archive'

interface Archive extends FileEntry {
  /** When it was written. */
  time: number
}

const bytesOf = (archives: readonly Archive[]) => archives.reduce((total, { size }) => total + size, 0)

export const archiveRowsToFile = (rows: readonly SqlRow[]): Promise<void> =>
  platform.files.append(`${FOLDER}/audit_log_${Date.now()}.json`, JSON.stringify(rows))

async function listArchives(): Promise<Archive[]> {
  const files = await platform.files.list(FOLDER)
  return files.flatMap((file) => {
    const [, time] = /^audit_log_(\d{10,})\.json$/.exec(file.name) ?? []
    return time ? { ...file, time: Number(time) } : []
  })
}

/** The oldest have to go while there are too old, too many or too large ones; the newest always stays. */
export function planArchiveCleanup(archives: readonly Archive[], limits: Partial<AuditConfig>) {
  const {
    archiveRetentionDays: days = 0,
    archiveMaxFiles: maxFiles = 0,
    archiveMaxBytes: maxBytes = 0,
  } = limits
  const keep = [...archives].sort((a, b) => a.time - b.time || a.name.localeCompare(b.name))
  const remove: Archive[] = []
  const isTooMuch = () =>
    (days > 0 && keep[0]!.time < getTrustedTime() - days * DAY_MS) ||
    (maxFiles > 0 && keep.length > maxFiles) ||
    (maxBytes > 0 && bytesOf(keep) > maxBytes)
  while (keep.length > 1 && isTooMuch()) remove.push(keep.shift()!)
  return { remove, keep }
}

/** A failure is reported; the next start tries again. */
export async function cleanupAuditArchives(): Promise<void> {
  try {
    const archives = await listArchives()
    const { remove } = planArchiveCleanup(archives, await loadAuditConfig())
    for (const { name } of remove) await platform.files.remove(`${FOLDER}/${name}`)
    if (!remove.length) return
    const counts = { scanned: archives.length, removed: remove.length, freedBytes: bytesOf(remove) }
    fileLogger.warn(
      'AUDIT-ARCHIVE',
      `[AuditLog] 归档清理：删除 ${counts.removed}/${counts.scanned} 个归档文件，释放 ${formatSize(counts.freedBytes)}`,
      counts,
    )
  } catch (error) {
    console.warn('[AuditLog] 归档清理失败:', error)
  }
}
