/** What the spirometer sends: tests as lines of text, vital signs as a few bytes. Two of its lines want an answer. */
import { formatTime } from '@/common/dates'
import type { CopdLungFunctionRecord, DataQuality } from '../types'

type Measured = Omit<CopdLungFunctionRecord, 'isNewTest' | 'timestamp' | 'quality'>

const NOTHING: Measured = {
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

/** What no person's lungs exceed: litres, litres a second, for `pef` a minute, and seconds. */
const HIGHEST = {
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

/** Good lungs do better than is expected of most people. */
const HIGHEST_PERCENT = 250

const PLAUSIBLE = {
  heartRate: [30, 220],
  spO2: [70, 100],
  respiratoryFrequency: [5, 60],
  temperature: [30, 45],
} as const

/** A test that was just made, and the summary of a stored one. */
const TEST_LINE = 'db_ax_fvc'
const SUMMARY_LINE = 'db_sk_report_info_b1'
/** Where the values stand in these lines. */
const PLACES: Readonly<Record<string, Partial<Record<keyof typeof HIGHEST, number>>>> = {
  [TEST_LINE]: { pef: 2, fev1: 3, fvc: 4, fev025: 5, mef75: 6, mef50: 7, mef25: 8, mmef: 9, fet: 11 },
  [SUMMARY_LINE]: { pef: 13, fev1: 14, fvc: 15, mef75: 16, mef50: 17, mef25: 18, mmef: 19 },
}
/** Only lines as long as this say how the test compares with what is expected. */
const FULL_LINE = 20

const finite = (value: number) => (Number.isFinite(value) ? value : null)
const between = (value: number | null, lowest: number, highest: number) =>
  value !== null && value >= lowest && value <= highest ? value : null

function readLine(line: string): Measured {
  const fields = line.replaceAll('\r\n', '').replaceAll(',da', '').slice(1).split(',')
  const decimal = (at: number) => finite(Number.parseFloat(fields[at] ?? ''))
  const whole = (at: number) => finite(Number.parseInt(fields[at] ?? '', 10))

  const [protocol = ''] = fields
  const record: Measured = { ...NOTHING, protocol }
  const places = PLACES[protocol]
  if (!places) return record
  for (const [key, at] of Object.entries(places) as [keyof typeof HIGHEST, number][]) {
    record[key] = between(decimal(at), 0, HIGHEST[key])
  }
  if (record.pef !== null) record.pef = Math.trunc(record.pef)
  if (protocol !== TEST_LINE) return record

  const tenths = whole(14)
  record.temperature = between(tenths === null ? decimal(14) : tenths / 10, ...PLAUSIBLE.temperature)
  record.heartRate = between(whole(17), ...PLAUSIBLE.heartRate)
  record.testQuality = whole(20)
  record.fev1Fvc = ratio(record.fev1, record.fvc, decimal(10))
  if (fields.length >= FULL_LINE) {
    record.fev1Percent = between(whole(16), 0, HIGHEST_PERCENT)
    record.pefPercent = between(whole(18), 0, HIGHEST_PERCENT)
    record.fev1FvcPercent = record.fev1Fvc === null ? null : Math.round(record.fev1Fvc * 100)
  }
  return record
}

/** The device's own ratio is in percent or not, as it likes; ours is exact. */
function ratio(fev1: number | null, fvc: number | null, own: number | null): number | null {
  if (fev1 !== null && fvc) return fev1 / fvc
  return own !== null && own > 1 && own <= 100 ? own / 100 : own
}

function readVitalSigns(bytes: Uint8Array): Measured | undefined {
  // Letters alone are the rest of a line whose beginning nobody heard.
  if (bytes.length < 6 || isText(bytes)) return undefined
  const start = bytes.length >= 8 ? 2 : 0
  const view = new DataView(bytes.buffer, bytes.byteOffset + start)
  return {
    ...NOTHING,
    heartRate: between(view.getUint16(0), ...PLAUSIBLE.heartRate),
    spO2: between(view.getUint8(2), ...PLAUSIBLE.spO2),
    respiratoryFrequency: between(view.getUint8(3), ...PLAUSIBLE.respiratoryFrequency),
    temperature: between(view.getUint16(4) / 10, ...PLAUSIBLE.temperature),
  }
}

const isText = (bytes: Uint8Array) => bytes.every((byte) => byte >= 0x20 || byte === 0x0a || byte === 0x0d)
const toText = (bytes: Uint8Array) => String.fromCharCode(...bytes)
const toBytes = (text: string) => Uint8Array.from(text, (letter) => letter.charCodeAt(0))

const LINE = /#[^#]*?,da(?=[\r\n#]|$)/g

/** Few devices can send a whole line at once. Puts its pieces together, and hands over what else comes as it is. */
export function createMessageReader() {
  let rest = ''
  return (bytes: Uint8Array): Uint8Array[] => {
    const text = toText(bytes)
    if (!isText(bytes) || !(rest || text.includes('#'))) return [bytes]
    const received = rest + text
    const last = received.slice(received.lastIndexOf('#'))
    rest = last.match(LINE) ? '' : last
    return (received.match(LINE) ?? []).map(toBytes)
  }
}

/** Nothing when the bytes are too few to mean anything. */
export function parseSpirometerFrame(bytes: Uint8Array): CopdLungFunctionRecord | undefined {
  const text = toText(bytes)
  const measured = text.startsWith('#') ? readLine(text) : readVitalSigns(bytes)
  if (!measured) return undefined
  const isNewTest = measured.protocol === TEST_LINE
  return { ...measured, isNewTest, timestamp: Date.now(), quality: assess(measured) }
}

/** Some lines only introduce the device or want an answer. */
export const hasMeasuredValues = (record: CopdLungFunctionRecord) =>
  Object.entries(NOTHING).some(([key, nothing]) => nothing === null && record[key as keyof Measured] !== null)

/** What the spirometer tells when it connects may be its last test. Vital signs, which name no protocol, are new. */
export const mayBeOldTest = ({ protocol, isNewTest }: CopdLungFunctionRecord) =>
  Boolean(protocol) && !isNewTest

const VITAL_SIGNS = [
  ['heartRate', '心率数据缺失'],
  ['spO2', '血氧数据缺失'],
  ['respiratoryFrequency', '呼吸频率数据缺失'],
  ['temperature', '体温数据缺失'],
] as const

function assess(measured: Measured): DataQuality {
  const missing = VITAL_SIGNS.filter(([key]) => measured[key] === null)
  const issues: string[] = missing.map(([, words]) => words)
  const { heartRate, spO2 } = measured
  if (heartRate && (heartRate < 50 || heartRate > 150)) issues.push('心率数据异常')
  if (spO2 && spO2 < 90) issues.push('血氧偏低')
  const strange = issues.length - missing.length
  const score = Math.max(0, 25 * (VITAL_SIGNS.length - missing.length) - 10 * strange)
  const level = score >= 80 ? 'excellent' : score >= 60 ? 'good' : score >= 40 ? 'fair' : 'poor'
  return { score, level, issues }
}

/** The device goes on only after it has been answered. The figures are what it expects to hear. */
export function buildReplyTo(bytes: Uint8Array, identity: string): number[] | undefined {
  const text = toText(bytes)
  const [command] = text.replaceAll('\r\n', '').replaceAll(',da', '').split(',')
  const start = `${command},0b1,${identity},B8.01,1`
  let answer = ''
  if (command === `#${SUMMARY_LINE}`) answer = `${start},11,1,0,0,0,0,da`
  if (command === '#db_sk_b1_ip') {
    answer = `${start},20,1,234,1.23,1.24,0.01,-0.01,0.01,0,25,175,70,0,${formatTime(Date.now())},0,da`
  }
  return answer ? [...answer].map((letter) => letter.charCodeAt(0) & 0xff) : undefined
}
