/** Services, characteristics and numbers as the Bluetooth standards have them. */
import type { GattCharacteristic, GattService } from '@/platform'

/** The standards give short numbers to their services and characteristics. */
export const toFullUuid = (short: number): string =>
  `0000${short.toString(16).padStart(4, '0')}-0000-1000-8000-00805f9b34fb`

export const findCharacteristic = (
  services: readonly GattService[],
  service: string,
  characteristic: string,
): GattCharacteristic | undefined =>
  services
    .find((candidate) => candidate.uuid === service)
    ?.characteristics.find((candidate) => candidate.uuid === characteristic)

/** Nothing when there are fewer than two bytes left. */
export function readUint16(bytes: Uint8Array, at: number): number | undefined {
  return at + 2 <= bytes.length ? bytes[at]! + bytes[at + 1]! * 256 : undefined
}

/** Nothing for what no person can have: a device that is disturbed says so in many ways. */
export const keepInRange = (value: number | null | undefined, lowest: number, highest: number) =>
  typeof value === 'number' && value >= lowest && value <= highest ? value : undefined

/** Beats a minute. */
export const keepPossiblePulse = (value: number | null | undefined) => keepInRange(value, 20, 250)

const scaled = (mantissa: number, exponent: number) =>
  exponent < 0 ? mantissa / 10 ** -exponent : mantissa * 10 ** exponent

/** A short medical number. Some values only say that there is none: not measured, too large, too small. */
export function readShortFloat(bytes: Uint8Array, at: number): number | undefined {
  const word = readUint16(bytes, at)
  if (word === undefined || (word >= 0x07fe && word <= 0x0802)) return undefined
  const mantissa = word & 0x0fff
  const exponent = word >> 12
  return scaled(mantissa < 0x800 ? mantissa : mantissa - 0x1000, exponent < 8 ? exponent : exponent - 16)
}

/** A long medical number, with the same marks. */
export function readFloat(bytes: Uint8Array, at: number): number | undefined {
  if (at + 4 > bytes.length) return undefined
  const mantissa = bytes[at]! + bytes[at + 1]! * 0x100 + bytes[at + 2]! * 0x10000
  if (mantissa >= 0x7ffffe && mantissa <= 0x800002) return undefined
  const exponent = bytes[at + 3]!
  return scaled(
    mantissa < 0x800000 ? mantissa : mantissa - 0x1000000,
    exponent < 128 ? exponent : exponent - 256,
  )
}

/**
 * Seven bytes on the device's own clock, in ms. 0 when it was never set or the frame ends early: such a device may have
 * stored as much as any other, so that it isn't one without a clock.
 */
export function readDateTime(bytes: Uint8Array, at: number): number {
  const year = readUint16(bytes, at)
  const [month, day, hours, minutes, seconds] = bytes.slice(at + 2, at + 7)
  if (!year || !month || !day || seconds === undefined) return 0
  const time = new Date(year, month - 1, day, hours, minutes, seconds)
  // The 40th would count as a day of the next month.
  return time.getDate() === day ? time.getTime() : 0
}

/** Asks a device for what it has stored; the answers come like new measurements. */
export const RECORD_ACCESS_CONTROL_POINT = {
  characteristic: toFullUuid(0x2a52),
  all: [1, 1],
  last: [1, 6],
} as const

const BATTERY = { service: toFullUuid(0x180f), level: toFullUuid(0x2a19) } as const

export const BATTERY_SERVICE = BATTERY.service

export const findBattery = (services: readonly GattService[]) =>
  findCharacteristic(services, BATTERY.service, BATTERY.level)

export const readBatteryLevel = ([level]: Uint8Array): number | undefined =>
  level !== undefined && level <= 100 ? level : undefined
