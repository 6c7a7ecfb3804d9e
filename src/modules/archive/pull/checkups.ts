/** The check-up results of a few days, as the server has them. */
import dayjs from 'dayjs'
import { fetchBodyCheck } from '@/api/endpoints'
import { recordsOf } from '@/common/values'
import { getLoginInfo } from '@/config/cache'
import { type Archive, type HistoryEntry, hasDisease } from '@/records/archive'
import { readRecord, type StoredRecord } from '@/records/stored'

/** What was measured, and the resident's archive as the server holds it. */
export interface Checkup extends StoredRecord {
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
export function checkQuery({ from, to, ip }: CheckupQuery): string {
  if (!from || !to) return '请选择日期'
  if (!ip) return '请选择IP'
  const { account, passwordMd5 } = getLoginInfo()
  if (!account || !passwordMd5) return '用户信息缺失，请重新登录'
  return dayjs(to).diff(from, 'day') > LONGEST_RANGE_DAYS ? '请选择日期范围小于五天' : ''
}

/** Nothing when the doctor was told why. A result without an archive is nobody's. */
export async function fetchCheckups({ from, to, ip }: CheckupQuery): Promise<Checkup[] | undefined> {
  const reply = await fetchBodyCheck({ phyExamDateGe: from, phyExamDateLe: to, ip })
  if (!reply) return undefined
  return recordsOf(reply).flatMap((result) => {
    const basicInfoVO = readRecord(result.basicInfoVO)
    const certNumId = String(result.certNumId || basicInfoVO?.certNumId || '')
    return basicInfoVO && certNumId ? [{ ...result, certNumId, basicInfoVO }] : []
  })
}

export const suffersFrom = ({ basicInfoVO }: Checkup, code: string): boolean =>
  hasDisease(recordsOf<HistoryEntry>(basicInfoVO.basicInfoHistoryList), code)
