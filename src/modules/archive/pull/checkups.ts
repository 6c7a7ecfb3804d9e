/** Fetches check-up results from the server. */
import dayjs from 'dayjs'
import { fetchBodyCheck } from '@/api/endpoints'
import { isSameIdNumber } from '@/common/id-card'
import { toRecords, toText } from '@/common/values'
import { getLoginInfo } from '@/config/cache'
import { type Archive, hasDisease, type MedicalHistoryEntry } from '@/records/archive'
import { withLocalKeys } from '@/records/server-keys'
import { parseRecord, type StoredRecord } from '@/records/stored-record'

/** The results of a check-up, with the resident's archive from the server. */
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

const MAX_RANGE_DAYS = 5

/** Returns a message for the doctor if the query is incomplete or covers too many days. */
export function validateCheckupQuery({ from, to, ip }: CheckupQuery): string {
  if (!from || !to) return '请选择日期'
  if (!ip) return '请选择IP'
  const { account, passwordMd5 } = getLoginInfo()
  if (!account || !passwordMd5) return '用户信息缺失，请重新登录'
  return dayjs(to).diff(from, 'day') > MAX_RANGE_DAYS ? '请选择日期范围小于五天' : ''
}

export interface FetchedCheckups {
  checkups: PulledCheckup[]
  /** Names of residents whose check-ups can't be assigned to an archive. */
  skipped: string[]
}

/** Returns undefined if the request failed. The doctor has already seen an error message then. */
export async function fetchCheckups({ from, to, ip }: CheckupQuery): Promise<FetchedCheckups | undefined> {
  const reply = await fetchBodyCheck({ phyExamDateGe: from, phyExamDateLe: to, ip })
  if (reply === undefined) return undefined
  const fetchedCheckups: FetchedCheckups = { checkups: [], skipped: [] }
  for (const result of toRecords(reply)) {
    const basicInfoVO = withLocalKeys('profile', parseRecord(result.basicInfoVO) ?? {})
    const certNumId = toText(basicInfoVO.certNumId)
    // Skips results with another resident's archive, because they would be saved for the wrong resident.
    const isSameResident = certNumId && isSameIdNumber(certNumId, result.certNumId || certNumId)
    if (isSameResident) fetchedCheckups.checkups.push({ ...result, certNumId, basicInfoVO })
    else fetchedCheckups.skipped.push(toText(basicInfoVO.residentName || result.residentName) || '未命名')
  }
  return fetchedCheckups
}

export const hasResidentDisease = ({ basicInfoVO }: PulledCheckup, code: string): boolean =>
  hasDisease(toRecords<MedicalHistoryEntry>(basicInfoVO.basicInfoHistoryList), code)
