/** Parses the messages of pulse oximeters: those of the Bluetooth standard, and manufacturer-specific frames. */
import { keepInRange, keepPlausiblePulse, readDateTime, readShortFloat, readUint16 } from '../gatt'

export interface ParsedOximeterValues {
  /** In percent. */
  spo2: number | null
  /** In beats per minute. */
  pr: number | null
  /** Perfusion index. */
  pi: number | null
}

export function parseStandardValues(bytes: Uint8Array): ParsedOximeterValues | undefined {
  const readRoundedValue = (at: number) => Math.round(readShortFloat(bytes, at) ?? 0)
  const spo2 = readRoundedValue(1)
  const pr = keepPlausiblePulse(readRoundedValue(3)) ?? null
  if (spo2 > 100 || !(spo2 > 0 || pr)) return undefined
  return { spo2: keepInRange(spo2, 1, 100) ?? null, pr, pi: null }
}

/** Returns the time of a spot check by the oximeter's own clock, in ms, or undefined if the record has none. */
export const parseSpotCheckTime = (bytes: Uint8Array) => (bytes[0]! & 1 ? readDateTime(bytes, 5) : undefined)

const FRAME_HEADER = [0xaa, 0x55] as const
/** Each frame begins with the header, a type and a length. */
const DATA_OFFSET = 4
const MAX_DATA_LENGTH = 64

/** Makes the oximeter send its values several times a second. */
export const VALUES_REQUEST = [...FRAME_HEADER, 0x01, 0x02, 0x01, 0x00] as const

/**
 * Parses a frame's data: type, oxygen saturation, pulse and perfusion index. Returns undefined if no finger is inserted.
 */
export function parseOximeterValues(data: Uint8Array): ParsedOximeterValues | undefined {
  const [frameType, spo2] = data
  if (frameType !== 1 || !spo2 || spo2 > 100 || data.length < 3) return undefined
  const pr = readUint16(data, 2) ?? data[2]!
  return { spo2, pr: keepPlausiblePulse(pr) ?? null, pi: data[4] ? data[4] / 10 : null }
}

/** Returns a function that finds the frames in received chunks and returns their data. Other bytes are skipped. */
export function createFrameReader() {
  let buffer: number[] = []
  return (bytes: Uint8Array): Uint8Array[] => {
    buffer.push(...bytes)
    const frames: Uint8Array[] = []
    while (buffer.length) {
      const frameStart = buffer.findIndex(
        (byte, i) =>
          byte === FRAME_HEADER[0] && (i + 1 === buffer.length || buffer[i + 1] === FRAME_HEADER[1]),
      )
      buffer = frameStart < 0 ? [] : buffer.slice(frameStart)
      const dataLength = buffer[DATA_OFFSET - 1]
      if (dataLength === undefined) break
      if (dataLength < 1 || dataLength > MAX_DATA_LENGTH) buffer = buffer.slice(FRAME_HEADER.length)
      else if (buffer.length < DATA_OFFSET + dataLength) break
      else {
        // The length includes a last byte that isn't data.
        frames.push(Uint8Array.from(buffer.slice(DATA_OFFSET, DATA_OFFSET + dataLength - 1)))
        buffer = buffer.slice(DATA_OFFSET + dataLength)
      }
    }
    return frames
  }
}
