import type { TableRow } from '@/database/schema'
import type { FormRecord } from './types'
import { getResidentIdentity, isOtherResident } from './use-resident-change'

/** Nothing tells the server that a record was another resident's before, and it may go on keeping theirs. */
export function getFormerResidentWarning(
  before: TableRow<'pushDatas' | 'chineseMedicine'> | undefined,
  now: FormRecord,
): string | undefined {
  if (before?.statusName !== '已上传') return undefined
  const former = getResidentIdentity(before)
  if (!isOtherResident(former, getResidentIdentity(now))) return undefined
  return `保存成功\n平台上可能还留有${former.residentName || former.certNumId}的这份记录，请在平台上核对`
}
