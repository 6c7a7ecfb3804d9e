/** Records who changed what, when and on which device. Entries are collected for a moment and written together. */
import { formatTime } from '@/common/dates'
import { getLoginInfo, getUserInfo } from '@/config/cache'
import { addModel } from '../connection'
import { findFirstNonBlank } from '../journal/reader'
import { getAuditConfigSync } from './config'
import { getDeviceInfo } from './device'
import { computeDiff, serializeForAuditLog } from './serialize'

const FLUSH_BATCH_SIZE = 10
const FLUSH_INTERVAL = 300

export type AuditAction = 'insert' | 'update' | 'delete' | 'query'

export interface AuditEvent {
  actionType: AuditAction
  tableName: string
  recordId?: string
  /** Describes the record for people, such as "王芳 / X1". */
  recordDesc?: string
  oldData?: unknown
  newData?: unknown
  detail?: unknown
  /** Records the event even if the configuration excludes it. */
  force?: boolean
}

type AuditEntry = Record<string, string | number>

/**
 * Entries exist only in memory until a flush takes them over.
 */
let pendingEntries: AuditEntry[] = []
let flushTimer: ReturnType<typeof setTimeout> | undefined

function getUserColumns() {
  const user = getUserInfo()
  const doctor = user.doctorInfo
  const accounts = [getLoginInfo().account, user.account]
  return {
    user_id: findFirstNonBlank([user.id, doctor?.id, ...accounts]),
    user_name: findFirstNonBlank([doctor?.name, user.doctorName, user.name, ...accounts, '未知用户']),
  }
}

/**
 * Everything except the device information is evaluated before the first wait. The entry thus
 * keeps the user, time and data of the moment of the call, even if the caller changes its objects
 * afterwards.
 */
async function createAuditEntry(event: AuditEvent): Promise<AuditEntry> {
  const { actionType, tableName, recordId = '', recordDesc = '', oldData, newData, detail, force } = event
  const { detailMaxLen, queryDetailEnabled } = getAuditConfigSync()
  const toAuditText = (value: unknown) => serializeForAuditLog(value, detailMaxLen)
  const diff = actionType === 'update' ? computeDiff(oldData, newData) : []
  const now = Date.now()
  return {
    ...getUserColumns(),
    action_type: actionType,
    table_name: tableName,
    record_id: recordId,
    record_desc: recordDesc,
    old_data: toAuditText(oldData),
    new_data: toAuditText(newData),
    diff_data: diff.length ? toAuditText(diff) : '',
    detail: actionType !== 'query' || queryDetailEnabled || force ? toAuditText(detail) : '',
    create_time: now,
    create_time_str: formatTime(now),
    device_info: await getDeviceInfo(),
  }
}

/**
 * Entries about the log's own table are refused even with `force`. With the default configuration,
 * an insert is recorded and a query is not.
 */
function shouldRecordEvent({ actionType, tableName, force }: AuditEvent): boolean {
  if (!tableName || tableName === 'audit_log') return false
  const { enabled, auditQueryEnabled } = getAuditConfigSync()
  return force || (enabled && (actionType !== 'query' || auditQueryEnabled))
}

/** Returns true if the event is recorded. Never fails, because a record must be saved even without its audit entry. */
export async function recordAuditLog(event: AuditEvent): Promise<boolean> {
  if (!shouldRecordEvent(event)) return false
  try {
    const entry = await createAuditEntry(event)
    pendingEntries.push(entry)
  } catch (error) {
    console.warn('[AuditLog] 记录审计日志失败:', error)
    return false
  }
  // The tenth entry starts a write without waiting for it, so a result of true means collected,
  // not yet stored. A running timer is kept rather than restarted: entries at 0 ms and 200 ms are
  // both written at 300 ms.
  if (pendingEntries.length >= FLUSH_BATCH_SIZE) void flushAuditLogs()
  else flushTimer ??= setTimeout(flushAuditLogs, FLUSH_INTERVAL)
  return true
}

export async function flushAuditLogs(): Promise<void> {
  clearTimeout(flushTimer)
  flushTimer = undefined
  // The list is swapped before the first wait. Entries that arrive during the write go to the new
  // list and start their own timer, so none is written twice or lost.
  const entries = pendingEntries
  pendingEntries = []
  if (!entries.length) return
  try {
    await addModel('audit_log', entries)
  } catch (error) {
    console.warn('[AuditLog] 批量写入失败，降级逐条:', error)
    // One bad entry can make the joint insert fail, so each gets its own attempt. An entry that
    // fails again is dropped without a message, and the loop goes on to the next.
    for (const entry of entries) await addModel('audit_log', entry).catch(() => {})
  }
}
