/** What thermometers, scales and glucose meters send by the Bluetooth standards. Nothing when they mark a failure. */
import { keepInRange, readDateTime, readFloat, readShortFloat, readUint16 } from '../gatt'

/** `clock` is when it was measured by the device's own clock, in ms. Some devices number what they have stored. */
type Measured<Values> = { clock?: number; number?: number; values: Values } | undefined

const round = (value: number, digits: number) => Number(value.toFixed(digits))

export function parseTemperature(bytes: Uint8Array): Measured<{ value: number }> {
  const [flags = 0] = bytes
  const own = readFloat(bytes, 1)
  if (own === undefined) return undefined
  const isFahrenheit = flags & 1
  const value = keepInRange(round(isFahrenheit ? (own - 32) / 1.8 : own, 1), 25, 45)
  if (value === undefined) return undefined
  const clock = flags & 2 ? readDateTime(bytes, 5) : undefined
  return { clock, values: { value } }
}

const KG_PER_POUND = 0.45359237
const CM_PER_INCH = 2.54
const NOT_WEIGHED = 0xffff

export function parseWeight(bytes: Uint8Array): Measured<{ weight: number; high?: number }> {
  const [flags = 0] = bytes
  const steps = readUint16(bytes, 1)
  if (!steps || steps === NOT_WEIGHED) return undefined
  const isImperial = flags & 1
  const weight = keepInRange(isImperial ? steps * 0.01 * KG_PER_POUND : steps * 0.005, 1, 300)
  if (!weight) return undefined
  let at = 3
  const clock = flags & 2 ? readDateTime(bytes, at) : undefined
  if (flags & 2) at += 7
  // Whose weight it is stands in between.
  if (flags & 4) at += 1
  const height = flags & 8 ? readUint16(bytes, at + 2) : undefined
  const high = height && keepInRange(round(height * 0.1 * (isImperial ? CM_PER_INCH : 1), 1), 30, 250)
  return { clock, values: { weight: round(weight, 1), ...(high && { high }) } }
}

const MG_DL_PER_MMOL_L = 18.016
/** All that a meter can report but a low battery and a wrong clock. */
const FAILED = 0b0111_1111_1110
const CONTROL_SOLUTION = 10

/** In mmol/L. */
export function parseGlucose(bytes: Uint8Array): Measured<{ value: number }> {
  const [flags = 0] = bytes
  const baseTime = readDateTime(bytes, 3)
  let at = 10
  let minutes = 0
  if (flags & 1) {
    const offset = readUint16(bytes, at) ?? 0
    minutes = offset < 0x8000 ? offset : offset - 0x10000
    at += 2
  }
  // What was measured stands behind it: blood, or the solution for testing the meter.
  const isWhole = bytes.length >= at + (flags & 8 ? 5 : 3)
  const concentration = flags & 2 && isWhole ? readShortFloat(bytes, at) : undefined
  if (!concentration || concentration < 0) return undefined
  const isMolar = flags & 4
  const sample = (bytes[at + 2] ?? 0) & 0x0f
  const status = flags & 8 ? (readUint16(bytes, at + 3) ?? 0) : 0
  if (sample === CONTROL_SOLUTION || status & FAILED) return undefined
  const own = isMolar ? concentration * 1_000 : (concentration * 100_000) / MG_DL_PER_MMOL_L
  const value = keepInRange(round(own, 1), 0.1, 60)
  if (!value) return undefined
  return { clock: baseTime && baseTime + minutes * 60_000, number: readUint16(bytes, 1), values: { value } }
}
