/** What a hypertension visit has measured, for the diabetes visit of the same resident that follows at once. */
import { parseDay, timeSince, today } from '@/common/dates'
import { isSameIdNumber } from '@/common/id-card'
import { isRecord, toText } from '@/common/values'
import type { Form, FormRecord } from '@/forms/types'
import { platform } from '@/platform'

const KEY = 'lastFollowupSigns'
const FRESH_MS = 30 * 60_000

export function saveBodyMeasurements({ record, origins }: Pick<Form, 'record' | 'origins'>): void {
  const { certNumId, height = '', weight = '', bodyMassIndex = '' } = record
  // That visit may have begun with the weight of an earlier one, or be an earlier one that was corrected.
  const day = origins.weight?.day ?? (parseDay(record.followupDate) || today())
  platform.storage.set(KEY, { certNumId, height, weight, bodyMassIndex, day, time: Date.now() })
}

export function readRecentBodyMeasurements(
  certNumId: string,
): { record: FormRecord; day: string } | undefined {
  const signs = platform.storage.get(KEY)
  const isFresh = isRecord(signs) && timeSince(Number(signs.time ?? 0)) <= FRESH_MS
  if (!isFresh || !isSameIdNumber(certNumId, signs.certNumId)) return undefined
  return { record: signs, day: toText(signs.day) || today() }
}
