/**
 * Parses the spirometer's messages. Tests are lines of text, vital signs are binary. Two kinds of lines require a reply.
 */
import { formatTime } from '@/common/dates'
import type { CopdLungFunctionRecord, SpirometerDataQuality } from '../types'

type SpirometerValues = Omit<CopdLungFunctionRecord, 'isNewTest' | 'timestamp' | 'quality'>

const NO_VALUES: SpirometerValues = {
  respiratoryFrequency: null,
  spO2: null,
  heartRate: null,
  temperature: null,
  pef: null,
  fev1: null,
  fev025: null,
  fvc: null,
  mef75: null,
  mef50: null,
  mef25: null,
  mmef: null,
  fet: null,
  fev1Fvc: null,
  fev1FvcPercent: null,
  fev1Percent: null,
  pefPercent: null,
  testQuality: null,
  protocol: '',
}

/** Highest plausible values: volumes in L, flows in L/s (`pef` in L/min) and `fet` in s. */
const MAX_VALUES = {
  pef: 1_200,
  fev1: 12,
  fvc: 12,
  fev025: 12,
  mef75: 20,
  mef50: 20,
  mef25: 20,
  mmef: 20,
  fet: 60,
} as const

/** Healthy lungs can exceed the expected value. */
const MAX_PERCENT_OF_EXPECTED = 250

const PLAUSIBLE_RANGES = {
  heartRate: [30, 220],
  spO2: [70, 100],
  respiratoryFrequency: [5, 60],
  temperature: [30, 45],
} as const

/** Protocol names of a new test and of the summary of a stored one. */
const TEST_PROTOCOL = 'db_ax_fvc'
const SUMMARY_PROTOCOL = 'db_sk_report_info_b1'
/** Position of each value in the comma-separated lines. */
const FIELD_INDEXES: Readonly<Record<string, Partial<Record<keyof typeof MAX_VALUES, number>>>> = {
  [TEST_PROTOCOL]: { pef: 2, fev1: 3, fvc: 4, fev025: 5, mef75: 6, mef50: 7, mef25: 8, mmef: 9, fet: 11 },
  [SUMMARY_PROTOCOL]: { pef: 13, fev1: 14, fvc: 15, mef75: 16, mef50: 17, mef25: 18, mmef: 19 },
}
/** Only lines with this many fields contain FEV1 and PEF in percent of the expected values. */
const FULL_LINE_FIELD_COUNT = 20

const toFiniteOrNull = (value: number) => (Number.isFinite(value) ? value : null)
const keepInRangeOrNull = (value: number | null, lowest: number, highest: number) =>
  value !== null && value >= lowest && value <= highest ? value : null

function parseLine(line: string): SpirometerValues {
  const fields = line.replaceAll('\r\n', '').replaceAll(',da', '').slice(1).split(',')
  const readDecimal = (at: number) => toFiniteOrNull(Number.parseFloat(fields[at] ?? ''))
  const readInteger = (at: number) => toFiniteOrNull(Number.parseInt(fields[at] ?? '', 10))

  const [protocol = ''] = fields
  const record: SpirometerValues = { ...NO_VALUES, protocol }
  const fieldIndexes = FIELD_INDEXES[protocol]
  if (!fieldIndexes) return record
  for (const [key, at] of Object.entries(fieldIndexes) as [keyof typeof MAX_VALUES, number][]) {
    record[key] = keepInRangeOrNull(readDecimal(at), 0, MAX_VALUES[key])
  }
  if (record.pef !== null) record.pef = Math.trunc(record.pef)
  if (protocol !== TEST_PROTOCOL) return record

  const temperatureInTenths = readInteger(14)
  record.temperature = keepInRangeOrNull(
    temperatureInTenths === null ? readDecimal(14) : temperatureInTenths / 10,
    ...PLAUSIBLE_RANGES.temperature,
  )
  record.heartRate = keepInRangeOrNull(readInteger(17), ...PLAUSIBLE_RANGES.heartRate)
  record.testQuality = readInteger(20)
  record.fev1Fvc = getFev1Ratio(record.fev1, record.fvc, readDecimal(10))
  if (fields.length >= FULL_LINE_FIELD_COUNT) {
    record.fev1Percent = keepInRangeOrNull(readInteger(16), 0, MAX_PERCENT_OF_EXPECTED)
    record.pefPercent = keepInRangeOrNull(readInteger(18), 0, MAX_PERCENT_OF_EXPECTED)
    record.fev1FvcPercent = record.fev1Fvc === null ? null : Math.round(record.fev1Fvc * 100)
  }
  return record
}

/** Returns FEV1/FVC as a fraction, calculated if possible. Devices report it as a fraction or in percent. */
function getFev1Ratio(fev1: number | null, fvc: number | null, reportedRatio: number | null): number | null {
  if (fev1 !== null && fvc) return fev1 / fvc
  return reportedRatio !== null && reportedRatio > 1 && reportedRatio <= 100
    ? reportedRatio / 100
    : reportedRatio
}

function parseVitalSigns(bytes: Uint8Array): SpirometerValues | undefined {
  // Text without a leading # is the rest of a line whose beginning was missed.
  if (bytes.length < 6 || isText(bytes)) return undefined
  const valuesOffset = bytes.length >= 8 ? 2 : 0
  const view = new DataView(bytes.buffer, bytes.byteOffset + valuesOffset)
  return {
    ...NO_VALUES,
    heartRate: keepInRangeOrNull(view.getUint16(0), ...PLAUSIBLE_RANGES.heartRate),
    spO2: keepInRangeOrNull(view.getUint8(2), ...PLAUSIBLE_RANGES.spO2),
    respiratoryFrequency: keepInRangeOrNull(view.getUint8(3), ...PLAUSIBLE_RANGES.respiratoryFrequency),
    temperature: keepInRangeOrNull(view.getUint16(4) / 10, ...PLAUSIBLE_RANGES.temperature),
  }
}

const isText = (bytes: Uint8Array) => bytes.every((byte) => byte >= 0x20 || byte === 0x0a || byte === 0x0d)
const toText = (bytes: Uint8Array) => String.fromCharCode(...bytes)
const toBytes = (text: string) => Uint8Array.from(text, (letter) => letter.charCodeAt(0))

const LINE_PATTERN = /#[^#]*?,da(?=[\r\n#]|$)/g

/** Returns a function that assembles lines from received chunks. Other messages pass unchanged. */
export function createMessageReader() {
  let incompleteLine = ''
  return (bytes: Uint8Array): Uint8Array[] => {
    const text = toText(bytes)
    if (!isText(bytes) || !(incompleteLine || text.includes('#'))) return [bytes]
    const receivedText = incompleteLine + text
    const lastLine = receivedText.slice(receivedText.lastIndexOf('#'))
    incompleteLine = lastLine.match(LINE_PATTERN) ? '' : lastLine
    return (receivedText.match(LINE_PATTERN) ?? []).map(toBytes)
  }
}

/** Returns undefined if the message contains neither a line nor vital signs. */
export function parseSpirometerFrame(bytes: Uint8Array): CopdLungFunctionRecord | undefined {
  const text = toText(bytes)
  const values = text.startsWith('#') ? parseLine(text) : parseVitalSigns(bytes)
  if (!values) return undefined
  const isNewTest = values.protocol === TEST_PROTOCOL
  return { ...values, isNewTest, timestamp: Date.now(), quality: assessDataQuality(values) }
}

/** Some lines contain no values: they introduce the device or request a reply. */
export const hasMeasuredValues = (record: CopdLungFunctionRecord) =>
  Object.entries(NO_VALUES).some(
    ([key, value]) => value === null && record[key as keyof SpirometerValues] !== null,
  )

/** Returns true if the test may have been made earlier. Vital signs are always new, and have no protocol name. */
export const mayBeOldTest = ({ protocol, isNewTest }: CopdLungFunctionRecord) =>
  Boolean(protocol) && !isNewTest

const MISSING_VITAL_SIGN_TEXTS = [
  ['heartRate', '心率数据缺失'],
  ['spO2', '血氧数据缺失'],
  ['respiratoryFrequency', '呼吸频率数据缺失'],
  ['temperature', '体温数据缺失'],
] as const

function assessDataQuality(values: SpirometerValues): SpirometerDataQuality {
  const missingVitalSigns = MISSING_VITAL_SIGN_TEXTS.filter(([key]) => values[key] === null)
  const issues: string[] = missingVitalSigns.map(([, text]) => text)
  const { heartRate, spO2 } = values
  if (heartRate && (heartRate < 50 || heartRate > 150)) issues.push('心率数据异常')
  if (spO2 && spO2 < 90) issues.push('血氧偏低')
  const abnormalValueCount = issues.length - missingVitalSigns.length
  const qualityScore = Math.max(
    0,
    25 * (MISSING_VITAL_SIGN_TEXTS.length - missingVitalSigns.length) - 10 * abnormalValueCount,
  )
  const qualityLevel =
    qualityScore >= 80 ? 'excellent' : qualityScore >= 60 ? 'good' : qualityScore >= 40 ? 'fair' : 'poor'
  return { score: qualityScore, level: qualityLevel, issues }
}

/**
 * Returns the reply that the device needs before it continues, or undefined if it needs none. The device expects the
 * fixed numbers.
 */
export function buildReplyTo(bytes: Uint8Array, deviceNameOrId: string): number[] | undefined {
  const text = toText(bytes)
  const [command] = text.replaceAll('\r\n', '').replaceAll(',da', '').split(',')
  const replyStart = `${command},0b1,${deviceNameOrId},B8.01,1`
  let reply = ''
  if (command === `#${SUMMARY_PROTOCOL}`) reply = `${replyStart},11,1,0,0,0,0,da`
  if (command === '#db_sk_b1_ip') {
    reply = `${replyStart},20,1,234,1.23,1.24,0.01,-0.01,0.01,0,25,175,70,0,${formatTime(Date.now())},0,da`
  }
  return reply ? [...reply].map((letter) => letter.charCodeAt(0) & 0xff) : undefined
}
