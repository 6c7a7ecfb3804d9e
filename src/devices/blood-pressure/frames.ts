/** What blood-pressure monitors send, by the Bluetooth standard and beyond it. */
import { keepInRange, keepPossiblePulse, readDateTime, readShortFloat, readUint16 } from '../gatt'
import type { MeasuredValues } from '../types'

const MMHG_PER_KPA = 7.50062
/** No cuff is filled and emptied sooner, and hardly one later. */
export const SHORTEST_MEASUREMENT_MS = 20_000
export const LONGEST_MEASUREMENT_MS = 50_000
/** No cuff goes further. */
const HIGHEST_PRESSURE = 300

const ISSUES: readonly (readonly [bit: number, words: string])[] = [
  [1, '袖带缠绕过松'],
  [0, '测量中身体移动'],
  [2, '脉搏不齐'],
  [3, '脉率超出范围'],
  [5, '测量位置不正确'],
]

export interface PressureFrame {
  /** In whole mmHg. Absent is what wasn't measured. */
  systolic?: number
  diastolic?: number
  meanArterial?: number
  pulse?: number
  /** By the monitor's own clock, in ms. */
  clock?: number
  issues: string[]
}

export function parsePressureFrame(bytes: Uint8Array): PressureFrame | undefined {
  const [flags = 0] = bytes
  if (bytes.length < 7) return undefined
  const has = (bit: number) => Boolean(flags & (1 << bit))
  const whole = (at: number, factor = 1) => Math.round((readShortFloat(bytes, at) ?? 0) * factor)
  const pressure = (at: number) => keepInRange(whole(at, has(0) ? MMHG_PER_KPA : 1), 1, HIGHEST_PRESSURE)

  // A frame may end early. What would stand behind the cut can't be told from other fields any more.
  let at = 7
  const field = <Value>(bit: number, length: number, read: (at: number) => Value): Value | undefined => {
    if (!has(bit)) return undefined
    at += length
    return at <= bytes.length ? read(at - length) : undefined
  }
  const clock = has(1) ? (field(1, 7, (start) => readDateTime(bytes, start)) ?? 0) : undefined
  const pulse = field(2, 2, (start) => keepPossiblePulse(whole(start)))
  field(3, 1, () => undefined)
  const status = field(4, 2, (start) => readUint16(bytes, start)) ?? 0

  return {
    systolic: pressure(1),
    diastolic: pressure(3),
    meanArterial: pressure(5),
    pulse,
    clock,
    issues: ISSUES.filter(([bit]) => status & (1 << bit)).map(([, words]) => words),
  }
}

/** A result without both pressures is none. */
export function toPressureValues(frame: PressureFrame): MeasuredValues['YUWELL-BPM'] | undefined {
  const { systolic, diastolic, pulse, meanArterial, issues } = frame
  if (!systolic || !diastolic || diastolic >= systolic) return undefined
  return { highPressure: systolic, lowPressure: diastolic, heart: pulse, meanArterial, issues }
}

export const MONITOR_COMMANDS = { start: [0x01, 0x03, 0x5a], stop: [0x01, 0x03, 0xa5] } as const

const FAILURES: Readonly<Record<number, readonly [reason: string, fix: string]>> = {
  4: ['脉搏检测错误', '重新佩戴袖带后测量'],
  5: ['袖带绑法不对或漏气', '重新佩戴或更换袖带后重测'],
  6: ['手臂身体乱动', '保持静止后重新测量'],
  7: ['袖带太松或气接头松脱', '系紧袖带、插紧气接头后重测'],
  8: ['压力超过量程', '检查气管是否弯折，勿触碰袖带'],
}

export interface Failure {
  message: string
  fix: string
  /** The monitor's own code, for support. */
  tag: string
}

/** What the monitor says on its own channel while it measures. */
export function parseMonitorNotice(bytes: Uint8Array): 'started' | Failure | undefined {
  if (bytes[0] === 0x05) return 'started'
  if (bytes[0] !== 0x01) return undefined
  const code = bytes.length >= 4 ? bytes.at(-1)! : undefined
  const tag = code === undefined ? '' : `error-${code}`
  const known = FAILURES[code ?? -1]
  if (!known) return { message: '测量异常', fix: '请重新测量', tag }
  return { message: `测量异常：${known[0]}`, fix: known[1], tag }
}
