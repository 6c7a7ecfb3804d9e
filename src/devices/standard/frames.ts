/**
 * Parses the standard messages of thermometers, scales and glucose meters. The functions return undefined if the
 * measurement failed.
 */
import { keepInRange, readDateTime, readFloat, readShortFloat, readUint16 } from '../gatt'

/**
 * `clock` is the time of the measurement by the device's own clock, in ms. `number` is the record number, if the device
 * has one.
 */
type ParsedReading<Values> = { clock?: number; number?: number; values: Values } | undefined

const round = (value: number, digits: number) => Number(value.toFixed(digits))

export function parseTemperature(bytes: Uint8Array): ParsedReading<{ value: number }> {
  const [flags = 0] = bytes
  const reportedValue = readFloat(bytes, 1)
  if (reportedValue === undefined) return undefined
  const isFahrenheit = flags & 1
  const value = keepInRange(round(isFahrenheit ? (reportedValue - 32) / 1.8 : reportedValue, 1), 25, 45)
  if (value === undefined) return undefined
  const clockTime = flags & 2 ? readDateTime(bytes, 5) : undefined
  return { clock: clockTime, values: { value } }
}

const KG_PER_POUND = 0.45359237
const CM_PER_INCH = 2.54
const WEIGHING_FAILED_CODE = 0xffff

export function parseWeight(bytes: Uint8Array): ParsedReading<{ weight: number; high?: number }> {
  const [flags = 0] = bytes
  const rawWeight = readUint16(bytes, 1)
  if (!rawWeight || rawWeight === WEIGHING_FAILED_CODE) return undefined
  const isImperial = flags & 1
  const weight = keepInRange(isImperial ? rawWeight * 0.01 * KG_PER_POUND : rawWeight * 0.005, 1, 300)
  if (!weight) return undefined
  let byteOffset = 3
  const clockTime = flags & 2 ? readDateTime(bytes, byteOffset) : undefined
  if (flags & 2) byteOffset += 7
  // Skips the user ID.
  if (flags & 4) byteOffset += 1
  const rawHeight = flags & 8 ? readUint16(bytes, byteOffset + 2) : undefined
  const heightCm =
    rawHeight && keepInRange(round(rawHeight * 0.1 * (isImperial ? CM_PER_INCH : 1), 1), 30, 250)
  return { clock: clockTime, values: { weight: round(weight, 1), ...(heightCm && { high: heightCm }) } }
}

const MG_DL_PER_MMOL_L = 18.016
/** All error bits except those for a low battery and a wrong clock. */
const FAILURE_FLAGS = 0b0111_1111_1110
const CONTROL_SOLUTION_CODE = 10

/** Returns the blood glucose in mmol/L. */
export function parseGlucose(bytes: Uint8Array): ParsedReading<{ value: number }> {
  const [flags = 0] = bytes
  const baseTime = readDateTime(bytes, 3)
  let byteOffset = 10
  let offsetMinutes = 0
  if (flags & 1) {
    const rawOffset = readUint16(bytes, byteOffset) ?? 0
    offsetMinutes = rawOffset < 0x8000 ? rawOffset : rawOffset - 0x10000
    byteOffset += 2
  }
  // The byte after the concentration must exist, too: it tells blood from control solution.
  const isComplete = bytes.length >= byteOffset + (flags & 8 ? 5 : 3)
  const concentration = flags & 2 && isComplete ? readShortFloat(bytes, byteOffset) : undefined
  if (!concentration || concentration < 0) return undefined
  const isInMolesPerLitre = flags & 4
  const sampleType = (bytes[byteOffset + 2] ?? 0) & 0x0f
  const statusFlags = flags & 8 ? (readUint16(bytes, byteOffset + 3) ?? 0) : 0
  if (sampleType === CONTROL_SOLUTION_CODE || statusFlags & FAILURE_FLAGS) return undefined
  const mmolPerLitre = isInMolesPerLitre
    ? concentration * 1_000
    : (concentration * 100_000) / MG_DL_PER_MMOL_L
  const value = keepInRange(round(mmolPerLitre, 1), 0.1, 60)
  if (!value) return undefined
  return {
    clock: baseTime && baseTime + offsetMinutes * 60_000,
    number: readUint16(bytes, 1),
    values: { value },
  }
}
