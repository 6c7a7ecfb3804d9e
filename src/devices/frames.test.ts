/*
 * Runs the frame parsers on hand-written bytes, given as hex or text, without a connection. The
 * number formats come first, because several devices' frames carry them. Two kinds of rejection
 * are told apart: a frame that is of no use gives undefined, while a single missing or implausible
 * value is blanked and the rest of the reading stays. `toMatchObject` compares just the fields
 * listed, so rows may leave others out.
 */
import { describe, expect, it, vi } from 'vitest'
import { parseBloodPressureFrame, parseMonitorNotice, toBloodPressureValues } from './blood-pressure/frames'
import { readFloat, readShortFloat } from './gatt'
import { createFrameReader, parseOximeterValues, parseStandardValues } from './oximeter/frames'
import { buildReplyTo, parseSpirometerFrame } from './spirometer/frames'
import { parseGlucose, parseTemperature, parseWeight } from './standard/frames'

/**
 * Bytes must be separated by exactly one space: a doubled space gives NaN, which a `Uint8Array`
 * stores as 0.
 */
const parseHex = (hex: string) => Uint8Array.from(hex.split(' ').map((byte) => Number.parseInt(byte, 16)))
const toBytes = (text: string) => new TextEncoder().encode(text)

it.each([
  ['78 00', 120],
  ['72 f0', 11.4],
  ['ff 0f', -1],
  // Special values: "not a number", "not at this resolution" and the infinities.
  ['ff 07', undefined],
  ['00 08', undefined],
  ['fe 07', undefined],
  ['02 08', undefined],
])('reads the 16-bit float %s', (hex, value) => {
  // 72 f0 is 0xf072: mantissa 0x072 = 114 and exponent 0xf = -1, so 114 / 10 = 11.4. Dividing by a
  // whole power of ten gives the closest double, which is why `toBe` can ask for equality.
  expect(readShortFloat(parseHex(hex), 0)).toBe(value)
})

it.each([
  ['6d 01 00 ff', 36.5],
  ['ff ff 7f 00', undefined],
])('reads the 32-bit float %s', (hex, value) => {
  expect(readFloat(parseHex(hex), 0)).toBe(value)
})

describe('blood-pressure monitor', () => {
  it.each([
    ['in mmHg', '00 78 00 50 00 5d 00', { systolic: 120, diastolic: 80, meanArterial: 93 }],
    ['with the pulse', '04 78 00 50 00 5d 00 48 00', { systolic: 120, pulse: 72 }],
    ['in kPa', '05 a0 f0 6b f0 00 00 48 00', { systolic: 120, diastolic: 80, pulse: 72 }],
    ['without a result', '00 ff 07 ff 07 ff 07', { systolic: undefined, diastolic: undefined }],
    [
      'with time, user and status',
      '1e 78 00 50 00 5d 00 ea 07 05 01 08 1e 00 48 00 01 06 00',
      { clock: new Date(2026, 4, 1, 8, 30).getTime(), pulse: 72, issues: ['袖带缠绕过松', '脉搏不齐'] },
    ],
    [
      'that is cut off within its time',
      '06 78 00 50 00 5d 00 e8 07',
      { systolic: 120, clock: 0, pulse: undefined },
    ],
  ])('parses a measurement %s', (_, hex, values) => {
    // The first byte holds flags: 01 for kPa, 02 for a time, 04 for a pulse, 08 for a user and 10
    // for a status. In the kPa row a0 f0 means 160 / 10 = 16 kPa, or 120 mmHg. The cut-off frame
    // announces a time but ends after the year, hence clock 0.
    expect(parseBloodPressureFrame(parseHex(hex))).toMatchObject(values)
  })

  it.each([
    ['2045 mmHg', '00 fd 07 50 00 5d 00'],
    ['a systolic pressure below the diastolic one', '00 50 00 78 00 5d 00'],
  ])('returns no values for %s', (_, hex) => {
    // 0x07fd = 2045 lies just below the special values, so it is read as a number and has to be
    // rejected here.
    expect(toBloodPressureValues(parseBloodPressureFrame(parseHex(hex))!)).toBeUndefined()
  })

  it('parses the notices that a measurement has started or failed', () => {
    expect(parseMonitorNotice(parseHex('01 00 00 05'))).toEqual({
      message: '测量异常：袖带绑法不对或漏气',
      fix: '重新佩戴或更换袖带后重测',
      tag: 'error-5',
    })
    // The error code is the fourth byte. Without it the message is general and the tag empty. A 05
    // in the first byte is no error but a start.
    expect(parseMonitorNotice(parseHex('01'))).toMatchObject({ message: '测量异常', tag: '' })
    expect(parseMonitorNotice(parseHex('05'))).toBe('started')
  })
})

describe('oximeter', () => {
  it.each([
    ['in one piece', ['aa 55 01 06 01 62 48 00 0d 00']],
    ['in two chunks', ['aa 55 01 06', '01 62 48 00 0d 00']],
    ['split within its header', ['12 aa', '55 01 06 01 62 48 00 0d 00']],
    ['after other bytes', ['12 34 aa 55 01 00 aa 55 01 06 01 62 48 00 0d 00']],
  ])('finds a frame that arrives %s', (_, chunks) => {
    // A reader keeps unfinished bytes between calls, so each case needs its own, and its chunks
    // must go in by order of arrival.
    const readFrames = createFrameReader()
    const readings = chunks.flatMap((chunk) => readFrames(parseHex(chunk))).map(parseOximeterValues)
    expect(readings).toEqual([{ spo2: 98, pr: 72, pi: 1.3 }])
  })

  it.each([
    ['01 00 48 00', undefined],
    ['01 65 48 00', undefined],
    ['02 62 48 00', undefined],
    ['01 61 4b', { spo2: 97, pr: 75, pi: null }],
    ['01 61 ff ff', { spo2: 97, pr: null, pi: null }],
  ])('parses the frame data %s', (hex, reading) => {
    // The oxygen value decides: 0 or 0x65 = 101 drops the reading, whereas a pulse of ff ff or a
    // missing last value becomes null.
    expect(parseOximeterValues(parseHex(hex))).toEqual(reading)
  })

  it.each([
    ['00 d4 f3 c4 f3', { spo2: 98, pr: 96, pi: null }],
    ['00 ff 07 ff 07', undefined],
    ['00 d4 f3', { spo2: 98, pr: null, pi: null }],
  ])('parses the values %s in the standard Bluetooth format', (hex, reading) => {
    // d4 f3 is 980 / 10 = 98, and c4 f3 is 964 / 10 = 96.4, rounded to 96.
    expect(parseStandardValues(parseHex(hex))).toEqual(reading)
  })
})

describe('spirometer', () => {
  // Keys are field positions, counted with the protocol name as 0. Fields without a value stay
  // empty, so that later ones keep their place.
  const createTestLine = (values: Record<number, string>) =>
    toBytes(`#db_ax_fvc,${Array.from({ length: 20 }, (_, i) => values[i + 1] ?? '').join(',')},da\r\n`)

  it('parses a lung-function test', () => {
    const line = createTestLine({
      2: '412',
      3: '3.02',
      4: '3.00',
      10: '75',
      14: '365',
      16: '88',
      17: '72',
      18: '97',
    })
    // The ratio is calculated, 3.02 / 3.00 = 101 %, and overrides the 75 reported in field 10.
    // Temperature comes in tenths: 365 is 36.5.
    expect(parseSpirometerFrame(line)).toMatchObject({
      protocol: 'db_ax_fvc',
      pef: 412,
      fev1: 3.02,
      fvc: 3,
      fev1FvcPercent: 101,
      temperature: 36.5,
      heartRate: 72,
      fev1Percent: 88,
      pefPercent: 97,
      mef25: null,
      quality: { score: 50, level: 'fair', issues: ['血氧数据缺失', '呼吸频率数据缺失'] },
    })
  })

  it.each([
    ['75', 0.75],
    ['0.8', 0.8],
  ])('uses the reported ratio %s if it can’t be calculated', (reportedRatio, ratio) => {
    // An `fvc` of 0 rules out the division. The reported 75 is then taken as a percentage, 0.8 as
    // a fraction.
    expect(parseSpirometerFrame(createTestLine({ 3: '2', 4: '0', 10: reportedRatio }))?.fev1Fvc).toBe(ratio)
  })

  it.each([
    ['00 48 62 10 01 6d', { heartRate: 72, spO2: 98, respiratoryFrequency: 16, temperature: 36.5 }],
    ['00 00 00 48 45 10 01 6d', { heartRate: 72, spO2: null, respiratoryFrequency: 16 }],
  ])('parses the vital signs %s', (hex, signs) => {
    // Here the high byte comes first: 01 6d is 365, or 36.5. The 0x45 = 69 in the second row is
    // too low to be kept as `spO2`.
    expect(parseSpirometerFrame(parseHex(hex))).toMatchObject(signs)
  })

  it('drops implausible values', () => {
    const line = createTestLine({ 3: '302', 4: '-3', 14: '36.5', 17: '999' })
    expect(parseSpirometerFrame(line)).toMatchObject({
      fev1: null,
      fvc: null,
      temperature: null,
      heartRate: null,
    })
  })

  it('ignores the rest of a line whose beginning was missed', () => {
    expect(parseSpirometerFrame(toBytes('0,12,97,,75,da\r\n'))).toBeUndefined()
  })

  it('replies when the spirometer introduces itself', () => {
    // The reply contains the current time, so the clock is frozen before it is built. Real time
    // returns ahead of the expectation, whose failure would otherwise leave later tests with the
    // fake clock.
    vi.useFakeTimers({ now: new Date(2026, 4, 1, 8, 30) })
    const reply = buildReplyTo(toBytes('#db_sk_b1_ip,1,da\r\n'), 'A123456789')
    vi.useRealTimers()
    expect(String.fromCharCode(...reply!)).toBe(
      '#db_sk_b1_ip,0b1,A123456789,B8.01,1,20,1,234,1.23,1.24,0.01,-0.01,0.01,0,25,175,70,0,2026-05-01 08:30:00,0,da',
    )
    expect(buildReplyTo(toBytes('#db_ax_fvc,1,da'), 'A')).toBeUndefined()
  })
})

const MEASURED_AT = new Date(2026, 4, 1, 8, 30).getTime()

it.each([
  ['a temperature', parseTemperature, '00 6d 01 00 ff', { values: { value: 36.5 } }],
  ['a temperature in Fahrenheit', parseTemperature, '01 da 03 00 ff', { values: { value: 37 } }],
  ['an impossible temperature', parseTemperature, '00 84 03 00 ff', undefined],
  ['a failed temperature measurement', parseTemperature, '00 ff ff 7f 00', undefined],
  [
    'a weight',
    parseWeight,
    '02 10 36 ea 07 05 01 08 1e 00',
    { clock: MEASURED_AT, values: { weight: 69.2 } },
  ],
  ['a weight with the height', parseWeight, '08 10 36 e6 00 90 06', { values: { weight: 69.2, high: 168 } }],
  ['a failed weighing', parseWeight, '00 ff ff', undefined],
  ['an impossible weight', parseWeight, '00 fe ff', undefined],
  [
    'a blood glucose',
    parseGlucose,
    '03 01 00 ea 07 05 01 08 1e 00 00 00 64 b0 11',
    { clock: MEASURED_AT, values: { value: 5.6 } },
  ],
  ['an impossible blood glucose', parseGlucose, '06 01 00 ea 07 05 01 08 1e 00 50 f0 11', undefined],
  [
    'a blood glucose without the sample type',
    parseGlucose,
    '03 01 00 ea 07 05 01 08 1e 00 00 00 64 b0',
    undefined,
  ],
  ['a test with control solution', parseGlucose, '03 01 00 ea 07 05 01 08 1e 00 00 00 64 b0 1a', undefined],
  [
    'a blood glucose with a strip error',
    parseGlucose,
    '0a 01 00 ea 07 05 01 08 1e 00 64 b0 11 10 00',
    undefined,
  ],
])('returns a plausible value, or else undefined: %s', (_, parse, hex, expectedReading) => {
  // Weight counts in steps of 5 g: 10 36 is 13840, or 69.2 kg. Glucose 64 b0 is 100 / 10 ** 5 =
  // 0.001 kg/l, or 5.6 mmol/l.
  if (expectedReading) expect(parse(parseHex(hex))).toMatchObject(expectedReading)
  else expect(parse(parseHex(hex))).toBeUndefined()
})
