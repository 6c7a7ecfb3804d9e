/** The check-up results of a few days, as the server has them. */
import dayjs from 'dayjs'
import { fetchBodyCheck } from '@/api/endpoints'
import { isSameIdNumber } from '@/common/id-card'
import { toRecords, toText } from '@/common/values'
import { getLoginInfo } from '@/config/cache'
import { type Archive, type HistoryEntry, hasDisease } from '@/records/archive'
import { withLocalKeys } from '@/records/server-names'
import { parseRecord, type StoredRecord } from '@/records/stored'

/** What was measured, and the resident's archive as the server holds it. */
export interface PulledCheckup extends StoredRecord {
  certNumId: string
  followupDate?: string
  basicInfoVO: Archive
}

export interface CheckupQuery {
  from: string
  to: string
  /** The device on which the check-ups were recorded. */
  ip: string
}

const LONGEST_RANGE_DAYS = 5

/** What the doctor still has to put right; the empty text when nothing is missing. */
export function validateCheckupQuery({ from, to, ip }: CheckupQuery): string {
  if (!from || !to) return '请选择日期'
  if (!ip) return '请选择IP'
  const { account, passwordMd5 } = getLoginInfo()
  if (!account || !passwordMd5) return '用户信息缺失，请重新登录'
  return dayjs(to).diff(from, 'day') > LONGEST_RANGE_DAYS ? '请选择日期范围小于五天' : ''
}

export interface FetchedCheckups {
  checkups: PulledCheckup[]
  /** Names of those that can't be given to anybody. */
  skipped: string[]
}

/** Nothing when the doctor was told why. */
export async function fetchCheckups({ from, to, ip }: CheckupQuery): Promise<FetchedCheckups | undefined> {
  const reply = await fetchBodyCheck({ phyExamDateGe: from, phyExamDateLe: to, ip })
  if (reply === undefined) return undefined
  const fetched: FetchedCheckups = { checkups: [], skipped: [] }
  for (const result of toRecords(reply)) {
    const basicInfoVO = withLocalKeys('profile', parseRecord(result.basicInfoVO) ?? {})
    const certNumId = toText(basicInfoVO.certNumId)
    // An archive that came with another person's check-up would take the place of the wrong one.
    const isOwn = certNumId && isSameIdNumber(certNumId, result.certNumId || certNumId)
    if (isOwn) fetched.checkups.push({ ...result, certNumId, basicInfoVO })
    else fetched.skipped.push(toText(basicInfoVO.residentName || result.residentName) || '未命名')
  }
  return fetched
}

export const suffersFrom = ({ basicInfoVO }: PulledCheckup, code: string): boolean =>
  hasDisease(toRecords<HistoryEntry>(basicInfoVO.basicInfoHistoryList), code)
