/** What a hypertension visit has measured, for the diabetes visit of the same resident that follows at once. */
import { isSameIdNumber } from '@/common/id-card'
import { isRecord } from '@/common/values'
import type { FormRecord } from '@/forms/types'
import { platform } from '@/platform'

const KEY = 'lastFollowupSigns'
const FRESH_MS = 30 * 60_000

export function rememberSigns(record: FormRecord): void {
  const { certNumId, height = '', weight = '', bodyMassIndex = '' } = record
  platform.storage.set(KEY, { certNumId, height, weight, bodyMassIndex, time: Date.now() })
}

export function recentSigns(certNumId: string): FormRecord {
  const signs = platform.storage.get(KEY)
  const isFresh = isRecord(signs) && Date.now() - Number(signs.time ?? 0) <= FRESH_MS
  return isFresh && isSameIdNumber(certNumId, signs.certNumId) ? signs : {}
}
