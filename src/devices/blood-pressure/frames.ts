/** Parses the messages of blood-pressure monitors: standard measurements and manufacturer-specific notices. */
import { keepInRange, keepPlausiblePulse, readDateTime, readShortFloat, readUint16 } from '../gatt'
import type { MeasuredValues } from '../types'

const MMHG_PER_KPA = 7.50062
/** Shortest and longest time for inflating and deflating the cuff. */
export const MIN_MEASUREMENT_MS = 20_000
export const MAX_MEASUREMENT_MS = 50_000
/** In mmHg. Cuffs don't reach more. */
const MAX_PRESSURE_MMHG = 300

const MEASUREMENT_ISSUE_TEXTS: readonly (readonly [bit: number, text: string])[] = [
  [1, '袖带缠绕过松'],
  [0, '测量中身体移动'],
  [2, '脉搏不齐'],
  [3, '脉率超出范围'],
  [5, '测量位置不正确'],
]

export interface BloodPressureFrame {
  /** Pressures are in whole mmHg. Values that weren't measured are undefined. */
  systolic?: number
  diastolic?: number
  meanArterial?: number
  pulse?: number
  /** Time of the measurement by the monitor's own clock, in ms. 0 if it was never set. */
  clock?: number
  issues: string[]
}

export function parseBloodPressureFrame(bytes: Uint8Array): BloodPressureFrame | undefined {
  const [flags = 0] = bytes
  if (bytes.length < 7) return undefined
  const hasFlag = (bit: number) => Boolean(flags & (1 << bit))
  const readRoundedValue = (at: number, factor = 1) => Math.round((readShortFloat(bytes, at) ?? 0) * factor)
  const readPressure = (at: number) =>
    keepInRange(readRoundedValue(at, hasFlag(0) ? MMHG_PER_KPA : 1), 1, MAX_PRESSURE_MMHG)

  // A frame may be cut off. Incomplete fields are undefined.
  let byteOffset = 7
  const readField = <Value>(bit: number, length: number, read: (at: number) => Value): Value | undefined => {
    if (!hasFlag(bit)) return undefined
    byteOffset += length
    return byteOffset <= bytes.length ? read(byteOffset - length) : undefined
  }
  const clockTime = hasFlag(1) ? (readField(1, 7, (start) => readDateTime(bytes, start)) ?? 0) : undefined
  const pulse = readField(2, 2, (start) => keepPlausiblePulse(readRoundedValue(start)))
  readField(3, 1, () => undefined)
  const statusFlags = readField(4, 2, (start) => readUint16(bytes, start)) ?? 0

  return {
    systolic: readPressure(1),
    diastolic: readPressure(3),
    meanArterial: readPressure(5),
    pulse,
    clock: clockTime,
    issues: MEASUREMENT_ISSUE_TEXTS.filter(([bit]) => statusFlags & (1 << bit)).map(([, text]) => text),
  }
}

/** Returns undefined unless both pressures are plausible. */
export function toBloodPressureValues(frame: BloodPressureFrame): MeasuredValues['YUWELL-BPM'] | undefined {
  const { systolic, diastolic, pulse, meanArterial, issues } = frame
  if (!systolic || !diastolic || diastolic >= systolic) return undefined
  return { highPressure: systolic, lowPressure: diastolic, heart: pulse, meanArterial, issues }
}

export const MONITOR_COMMANDS = { start: [0x01, 0x03, 0x5a], stop: [0x01, 0x03, 0xa5] } as const

const MEASUREMENT_FAILURE_TEXTS: Readonly<Record<number, readonly [reason: string, fix: string]>> = {
  4: ['脉搏检测错误', '重新佩戴袖带后测量'],
  5: ['袖带绑法不对或漏气', '重新佩戴或更换袖带后重测'],
  6: ['手臂身体乱动', '保持静止后重新测量'],
  7: ['袖带太松或气接头松脱', '系紧袖带、插紧气接头后重测'],
  8: ['压力超过量程', '检查气管是否弯折，勿触碰袖带'],
}

export interface MeasurementFailure {
  message: string
  fix: string
  /** The monitor's error code, for support. */
  tag: string
}

/** Parses a notice that the monitor sends on its own channel during a measurement. */
export function parseMonitorNotice(bytes: Uint8Array): 'started' | MeasurementFailure | undefined {
  if (bytes[0] === 0x05) return 'started'
  if (bytes[0] !== 0x01) return undefined
  const errorCode = bytes.length >= 4 ? bytes.at(-1)! : undefined
  const tag = errorCode === undefined ? '' : `error-${errorCode}`
  const failureTexts = MEASUREMENT_FAILURE_TEXTS[errorCode ?? -1]
  if (!failureTexts) return { message: '测量异常', fix: '请重新测量', tag }
  return { message: `测量异常：${failureTexts[0]}`, fix: failureTexts[1], tag }
}
