import type { TableRow } from '@/database/schema'
import type { FormRecord } from './types'
import { getResidentIdentity, isOtherResident } from './use-resident-change'

/**
 * Returns a warning if an uploaded record was reassigned to another resident. The server isn't told, and may keep the
 * former resident's record.
 */
export function getFormerResidentWarning(
  formerRow: TableRow<'pushDatas' | 'chineseMedicine'> | undefined,
  record: FormRecord,
): string | undefined {
  if (formerRow?.statusName !== '已上传') return undefined
  const formerResident = getResidentIdentity(formerRow)
  if (!isOtherResident(formerResident, getResidentIdentity(record))) return undefined
  return `保存成功\n平台上可能还留有${formerResident.residentName || formerResident.certNumId}的这份记录，请在平台上核对`
}
