/** How a reading gets from a driver to the pages. */
import { platform } from '@/platform'
import type { Session } from './link/driver'
import './events'
import type { Times } from './times'
import type { DeviceReading, MeasuredValues, ReadingType } from './types'

/**
 * Merges session, times and values into one flat event. Values are spread last, so they would win
 * over equally named fields. The cast is needed because TypeScript can't match the generic type to
 * the union.
 */
export function report<Type extends ReadingType>(
  devType: Type,
  { deviceId, name }: Session,
  values: MeasuredValues[Type],
  times: Times,
): void {
  const data = { devType, deviceId, name, ...times, ...values }
  platform.events.emit('getBleValue', { data: data as DeviceReading })
}
