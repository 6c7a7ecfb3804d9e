/** Passes the body measurements of a hypertension visit on to the diabetes visit that follows for the same resident. */
import { parseDay, timeSince, today } from '@/common/dates'
import { isSameIdNumber } from '@/common/id-card'
import { isRecord, toText } from '@/common/values'
import type { Form, FormRecord } from '@/forms/types'
import { platform } from '@/platform'

const LAST_MEASUREMENTS_KEY = 'lastFollowupSigns'
const MAX_MEASUREMENT_AGE_MS = 30 * 60_000

export function saveBodyMeasurements({ record, origins }: Pick<Form, 'record' | 'origins'>): void {
  const { certNumId, height = '', weight = '', bodyMassIndex = '' } = record
  // The day of the measurement. The weight may be copied from an earlier visit, and the visit itself may be from an
  // earlier day.
  const day = origins.weight?.day ?? (parseDay(record.followupDate) || today())
  platform.storage.set(LAST_MEASUREMENTS_KEY, {
    certNumId,
    height,
    weight,
    bodyMassIndex,
    day,
    time: Date.now(),
  })
}

export function readRecentBodyMeasurements(
  certNumId: string,
): { record: FormRecord; day: string } | undefined {
  const measurements = platform.storage.get(LAST_MEASUREMENTS_KEY)
  const isRecent =
    isRecord(measurements) && timeSince(Number(measurements.time ?? 0)) <= MAX_MEASUREMENT_AGE_MS
  if (!isRecent || !isSameIdNumber(certNumId, measurements.certNumId)) return undefined
  return { record: measurements, day: toText(measurements.day) || today() }
}
