/*
 * Collects the size of the database and the row counts of a fixed list of tables. It waits until
 * the database is ready, reads the size, then counts one table after another. An unreadable table
 * only loses its own count, while an earlier failure replaces the whole result with an empty one,
 * so callers get no rejection.
 */
import { sqlModel } from '../connection'
import { escapeSqliteStringLiteral as quote } from '../literals'
import { waitForSqliteReady } from '../ready'
import { getDbSize } from './vacuum'

const TABLE_LABELS = {
  pushDatas: '体检记录',
  profile: '个人档案',
  followUp: '随访',
  chineseMedicine: '中医',
  userBehaviorLog: '行为日志',
  dataOperationLog: '数据操作日志',
  requestLog: '请求日志',
  systemErrorLog: '错误日志',
}

export interface DatabaseHealth {
  fileSize: string
  totalPages: number
  pageSize: number
  /** `count` is -1 if the table can't be counted. */
  tables: { name: string; label: string; count: number }[]
}

/**
 * Changes to GB at 1000 MB, not at 1024: 1010 MB is shown as 1.0 GB.
 */
const formatFileSize = (bytes: number) =>
  bytes >= 1_048_576_000 ? `${(bytes / 1_073_741_824).toFixed(1)} GB` : `${(bytes / 1_048_576).toFixed(1)} MB`

async function countTableRows(table: string): Promise<number> {
  try {
    const [row] = await sqlModel(`SELECT count(*) AS cnt FROM ${quote(table)}`)
    return Number(row?.cnt ?? 0)
  } catch {
    // Differs from 0, so that an unreadable table isn't taken for an empty one.
    return -1
  }
}

export async function getDatabaseHealth(): Promise<DatabaseHealth> {
  try {
    await waitForSqliteReady()
    const { totalPages, pageSize } = await getDbSize()
    const tables: DatabaseHealth['tables'] = []
    for (const [name, label] of Object.entries(TABLE_LABELS)) {
      tables.push({ name, label, count: await countTableRows(name) })
    }
    return { fileSize: formatFileSize(totalPages * pageSize), totalPages, pageSize, tables }
  } catch {
    return { fileSize: '未知', totalPages: 0, pageSize: 0, tables: [] }
  }
}
