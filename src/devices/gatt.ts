/** Services, characteristics and number formats of the Bluetooth standards. */
import type { GattCharacteristic, GattService } from '@/platform'

/** Completes the short UUID of a standard service or characteristic. */
export const toFullUuid = (shortUuid: number): string =>
  `0000${shortUuid.toString(16).padStart(4, '0')}-0000-1000-8000-00805f9b34fb`

export const findCharacteristic = (
  services: readonly GattService[],
  serviceUuid: string,
  characteristicUuid: string,
): GattCharacteristic | undefined =>
  services
    .find((candidate) => candidate.uuid === serviceUuid)
    ?.characteristics.find((candidate) => candidate.uuid === characteristicUuid)

export function readUint16(bytes: Uint8Array, byteOffset: number): number | undefined {
  return byteOffset + 2 <= bytes.length ? bytes[byteOffset]! + bytes[byteOffset + 1]! * 256 : undefined
}

/** Returns undefined for values outside the range, which devices send if a measurement is disturbed. */
export const keepInRange = (value: number | null | undefined, lowest: number, highest: number) =>
  typeof value === 'number' && value >= lowest && value <= highest ? value : undefined

/** `value` is in beats per minute. */
export const keepPlausiblePulse = (value: number | null | undefined) => keepInRange(value, 20, 250)

const applyExponent = (mantissa: number, exponent: number) =>
  exponent < 0 ? mantissa / 10 ** -exponent : mantissa * 10 ** exponent

/** Reads a 16-bit medical float (SFLOAT). Its special values, such as "not a number" and infinity, become undefined. */
export function readShortFloat(bytes: Uint8Array, byteOffset: number): number | undefined {
  const rawValue = readUint16(bytes, byteOffset)
  if (rawValue === undefined || (rawValue >= 0x07fe && rawValue <= 0x0802)) return undefined
  const mantissa = rawValue & 0x0fff
  const exponent = rawValue >> 12
  return applyExponent(
    mantissa < 0x800 ? mantissa : mantissa - 0x1000,
    exponent < 8 ? exponent : exponent - 16,
  )
}

/** Reads a 32-bit medical float. Its special values become undefined. */
export function readFloat(bytes: Uint8Array, byteOffset: number): number | undefined {
  if (byteOffset + 4 > bytes.length) return undefined
  const mantissa = bytes[byteOffset]! + bytes[byteOffset + 1]! * 0x100 + bytes[byteOffset + 2]! * 0x10000
  if (mantissa >= 0x7ffffe && mantissa <= 0x800002) return undefined
  const exponent = bytes[byteOffset + 3]!
  return applyExponent(
    mantissa < 0x800000 ? mantissa : mantissa - 0x1000000,
    exponent < 128 ? exponent : exponent - 256,
  )
}

/**
 * Reads the seven bytes of a date and time, in ms. Returns 0 if the clock was never set or the frame is cut off, because
 * undefined would mean that the device has no clock.
 */
export function readDateTime(bytes: Uint8Array, byteOffset: number): number {
  const year = readUint16(bytes, byteOffset)
  const [month, day, hours, minutes, seconds] = bytes.slice(byteOffset + 2, byteOffset + 7)
  if (!year || !month || !day || seconds === undefined) return 0
  const time = new Date(year, month - 1, day, hours, minutes, seconds)
  // `Date` would turn 32 January into 1 February.
  return time.getDate() === day ? time.getTime() : 0
}

/**
 * The characteristic through which stored records are requested, with the requests for all and for the last one. The
 * records arrive in the same way as new measurements.
 */
export const RECORD_ACCESS_CONTROL_POINT = {
  characteristic: toFullUuid(0x2a52),
  all: [1, 1],
  last: [1, 6],
} as const

const BATTERY_UUIDS = { service: toFullUuid(0x180f), level: toFullUuid(0x2a19) } as const

export const BATTERY_SERVICE = BATTERY_UUIDS.service

export const findBatteryCharacteristic = (services: readonly GattService[]) =>
  findCharacteristic(services, BATTERY_UUIDS.service, BATTERY_UUIDS.level)

export const readBatteryLevel = ([level]: Uint8Array): number | undefined =>
  level !== undefined && level <= 100 ? level : undefined
