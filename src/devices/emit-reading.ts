/*
 * Flattens the device's id and name, the times and the values into one reading and emits it as
 * `getBleValue`; where keys are equal, the values win.
 */
import { platform } from '@/platform'
import type { DeviceSession } from './connection/driver'
import './events'
import type { MeasurementTimes } from './measurement-times'
import type { DeviceReading, MeasuredValues, ReadingType } from './types'

export function emitReading<Type extends ReadingType>(
  devType: Type,
  { deviceId, name }: DeviceSession,
  values: MeasuredValues[Type],
  times: MeasurementTimes,
): void {
  const reading = { devType, deviceId, name, ...times, ...values }
  platform.events.emit('getBleValue', { data: reading as DeviceReading })
}
