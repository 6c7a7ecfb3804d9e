import { describe, expect, it, vi } from 'vitest'
import { parseMonitorNotice, parsePressureFrame, toPressureValues } from './blood-pressure/frames'
import { readFloat, readShortFloat } from './gatt'
import { createFrameReader, parseOximeterValues, parseStandardRecord } from './oximeter/frames'
import { buildReplyTo, parseSpirometerFrame } from './spirometer/frames'
import { parseGlucose, parseTemperature, parseWeight } from './standard/frames'

const bytes = (hex: string) => Uint8Array.from(hex.split(' ').map((byte) => Number.parseInt(byte, 16)))
const letters = (text: string) => new TextEncoder().encode(text)

it.each([
  ['78 00', 120],
  ['72 f0', 11.4],
  ['ff 0f', -1],
  // Marks for "not a number", "not at this resolution" and the infinities.
  ['ff 07', undefined],
  ['00 08', undefined],
  ['fe 07', undefined],
  ['02 08', undefined],
])('reads the short number %s', (hex, value) => {
  expect(readShortFloat(bytes(hex), 0)).toBe(value)
})

it.each([
  ['6d 01 00 ff', 36.5],
  ['ff ff 7f 00', undefined],
])('reads the long number %s', (hex, value) => {
  expect(readFloat(bytes(hex), 0)).toBe(value)
})

describe('a blood-pressure monitor', () => {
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
    ['cut off in its time', '06 78 00 50 00 5d 00 e8 07', { systolic: 120, clock: 0, pulse: undefined }],
  ])('measures %s', (_, hex, values) => {
    expect(parsePressureFrame(bytes(hex))).toMatchObject(values)
  })

  it.each([
    ['2045 mmHg', '00 fd 07 50 00 5d 00'],
    ['pressures the wrong way round', '00 50 00 78 00 5d 00'],
  ])('has no result when it reports %s', (_, hex) => {
    expect(toPressureValues(parsePressureFrame(bytes(hex))!)).toBeUndefined()
  })

  it('says why it failed', () => {
    expect(parseMonitorNotice(bytes('01 00 00 05'))).toEqual({
      message: '测量异常：袖带绑法不对或漏气',
      fix: '重新佩戴或更换袖带后重测',
      tag: 'error-5',
    })
    expect(parseMonitorNotice(bytes('01'))).toMatchObject({ message: '测量异常', tag: '' })
    expect(parseMonitorNotice(bytes('05'))).toBe('started')
  })
})

describe('an oximeter', () => {
  it.each([
    ['whole', ['aa 55 01 06 01 62 48 00 0d 00']],
    ['in pieces', ['aa 55 01 06', '01 62 48 00 0d 00']],
    ['cut within its head', ['12 aa', '55 01 06 01 62 48 00 0d 00']],
    ['after others', ['12 34 aa 55 01 00 aa 55 01 06 01 62 48 00 0d 00']],
  ])('sends a frame %s', (_, pieces) => {
    const read = createFrameReader()
    const readings = pieces.flatMap((piece) => read(bytes(piece))).map(parseOximeterValues)
    expect(readings).toEqual([{ spo2: 98, pr: 72, pi: 1.3 }])
  })

  it.each([
    ['01 00 48 00', undefined],
    ['01 65 48 00', undefined],
    ['02 62 48 00', undefined],
    ['01 61 4b', { spo2: 97, pr: 75, pi: null }],
    ['01 61 ff ff', { spo2: 97, pr: null, pi: null }],
  ])('has the reading that %s stands for', (hex, reading) => {
    expect(parseOximeterValues(bytes(hex))).toEqual(reading)
  })

  it.each([
    ['00 d4 f3 c4 f3', { spo2: 98, pr: 96, pi: null }],
    ['00 ff 07 ff 07', undefined],
    ['00 d4 f3', { spo2: 98, pr: null, pi: null }],
  ])('sends the standard record %s', (hex, reading) => {
    expect(parseStandardRecord(bytes(hex))).toEqual(reading)
  })
})

describe('a spirometer', () => {
  const test = (values: Record<number, string>) =>
    letters(`#db_ax_fvc,${Array.from({ length: 20 }, (_, i) => values[i + 1] ?? '').join(',')},da\r\n`)

  it('sends a test of the lungs', () => {
    const line = test({ 2: '412', 3: '3.02', 4: '3.00', 10: '75', 14: '365', 16: '88', 17: '72', 18: '97' })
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
  ])('tells the ratio %s itself when it has no volume', (own, ratio) => {
    expect(parseSpirometerFrame(test({ 3: '2', 4: '0', 10: own }))?.fev1Fvc).toBe(ratio)
  })

  it.each([
    ['00 48 62 10 01 6d', { heartRate: 72, spO2: 98, respiratoryFrequency: 16, temperature: 36.5 }],
    ['00 00 00 48 45 10 01 6d', { heartRate: 72, spO2: null, respiratoryFrequency: 16 }],
  ])('sends the vital signs %s', (hex, signs) => {
    expect(parseSpirometerFrame(bytes(hex))).toMatchObject(signs)
  })

  it('has no result that no lungs can have', () => {
    const line = test({ 3: '302', 4: '-3', 14: '36.5', 17: '999' })
    expect(parseSpirometerFrame(line)).toMatchObject({
      fev1: null,
      fvc: null,
      temperature: null,
      heartRate: null,
    })
  })

  it('measures nothing with the rest of a line', () => {
    expect(parseSpirometerFrame(letters('0,12,97,,75,da\r\n'))).toBeUndefined()
  })

  it('is answered when it introduces itself', () => {
    vi.useFakeTimers({ now: new Date(2026, 4, 1, 8, 30) })
    const answer = buildReplyTo(letters('#db_sk_b1_ip,1,da\r\n'), 'A123456789')
    vi.useRealTimers()
    expect(String.fromCharCode(...answer!)).toBe(
      '#db_sk_b1_ip,0b1,A123456789,B8.01,1,20,1,234,1.23,1.24,0.01,-0.01,0.01,0,25,175,70,0,2026-05-01 08:30:00,0,da',
    )
    expect(buildReplyTo(letters('#db_ax_fvc,1,da'), 'A')).toBeUndefined()
  })
})

const MAY_FIRST = new Date(2026, 4, 1, 8, 30).getTime()

it.each([
  ['a thermometer', parseTemperature, '00 6d 01 00 ff', { values: { value: 36.5 } }],
  ['one in Fahrenheit', parseTemperature, '01 da 03 00 ff', { values: { value: 37 } }],
  ['one that lies in hot water', parseTemperature, '00 84 03 00 ff', undefined],
  ['one that failed', parseTemperature, '00 ff ff 7f 00', undefined],
  ['a scale', parseWeight, '02 10 36 ea 07 05 01 08 1e 00', { clock: MAY_FIRST, values: { weight: 69.2 } }],
  [
    'one that measures the height',
    parseWeight,
    '08 10 36 e6 00 90 06',
    { values: { weight: 69.2, high: 168 } },
  ],
  ['one that failed', parseWeight, '00 ff ff', undefined],
  ['one on which somebody else stands, too', parseWeight, '00 fe ff', undefined],
  [
    'a glucose meter',
    parseGlucose,
    '03 01 00 ea 07 05 01 08 1e 00 00 00 64 b0 11',
    { clock: MAY_FIRST, values: { value: 5.6 } },
  ],
  ['one that says 800', parseGlucose, '06 01 00 ea 07 05 01 08 1e 00 50 f0 11', undefined],
  [
    'one that is cut off before it says what was measured',
    parseGlucose,
    '03 01 00 ea 07 05 01 08 1e 00 00 00 64 b0',
    undefined,
  ],
  ['one with a control solution', parseGlucose, '03 01 00 ea 07 05 01 08 1e 00 00 00 64 b0 1a', undefined],
  ['one whose strip was wrong', parseGlucose, '0a 01 00 ea 07 05 01 08 1e 00 64 b0 11 10 00', undefined],
])('reads %s', (_, read, hex, measured) => {
  if (measured) expect(read(bytes(hex))).toMatchObject(measured)
  else expect(read(bytes(hex))).toBeUndefined()
})
