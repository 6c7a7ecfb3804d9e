/** What pulse oximeters send: the standard record, or a stream of frames of their own. */
import { keepInRange, keepPossiblePulse, readDateTime, readShortFloat, readUint16 } from '../gatt'

export interface OximeterValues {
  /** In percent. */
  spo2: number | null
  /** Beats a minute. */
  pr: number | null
  /** Perfusion index. */
  pi: number | null
}

export function parseStandardRecord(bytes: Uint8Array): OximeterValues | undefined {
  const whole = (at: number) => Math.round(readShortFloat(bytes, at) ?? 0)
  const spo2 = whole(1)
  const pr = keepPossiblePulse(whole(3)) ?? null
  if (spo2 > 100 || !(spo2 > 0 || pr)) return undefined
  return { spo2: keepInRange(spo2, 1, 100) ?? null, pr, pi: null }
}

/** By the oximeter's own clock, in ms. Only records of single measurements tell it, and may have been stored. */
export const parseSpotCheckTime = (bytes: Uint8Array) => (bytes[0]! & 1 ? readDateTime(bytes, 5) : undefined)

const HEAD = [0xaa, 0x55] as const
/** Head, type and length stand before a frame's data. */
const DATA_AT = 4
const LONGEST_DATA = 64

/** Asks for values several times a second. */
export const REQUEST_VALUES = [...HEAD, 0x01, 0x02, 0x01, 0x00] as const

/** One frame's data: its kind, oxygen, pulse and perfusion. Without a finger there is no oxygen, and no reading. */
export function parseOximeterValues(data: Uint8Array): OximeterValues | undefined {
  const [kind, spo2] = data
  if (kind !== 1 || !spo2 || spo2 > 100 || data.length < 3) return undefined
  const pr = readUint16(data, 2) ?? data[2]!
  return { spo2, pr: keepPossiblePulse(pr) ?? null, pi: data[4] ? data[4] / 10 : null }
}

/** Puts together what arrives in pieces, and finds the next frame after anything else. */
export function createFrameReader() {
  let rest: number[] = []
  return (bytes: Uint8Array): Uint8Array[] => {
    rest.push(...bytes)
    const frames: Uint8Array[] = []
    while (rest.length) {
      const start = rest.findIndex(
        (byte, i) => byte === HEAD[0] && (i + 1 === rest.length || rest[i + 1] === HEAD[1]),
      )
      rest = start < 0 ? [] : rest.slice(start)
      const length = rest[DATA_AT - 1]
      if (length === undefined) break
      if (length < 1 || length > LONGEST_DATA) rest = rest.slice(HEAD.length)
      else if (rest.length < DATA_AT + length) break
      else {
        // The last byte that the length counts says nothing.
        frames.push(Uint8Array.from(rest.slice(DATA_AT, DATA_AT + length - 1)))
        rest = rest.slice(DATA_AT + length)
      }
    }
    return frames
  }
}
