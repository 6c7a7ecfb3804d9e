/** Readings of the devices, which arrive while a form is open. */
import { shallowRef, watch } from 'vue'
import { formatDate, parseDay, today } from '@/common/dates'
import { $toast } from '@/common/toast'
import { isBlank } from '@/common/values'
import { findBoundDevice, getTypeTitle } from '@/devices/bind-list'
import type {
  CopdLungFunctionRecord,
  DeviceReading,
  DeviceType,
  MeasuredValues,
  OximeterRealtime,
  ReadingType,
} from '@/devices/types'
import { useLungTests, useReadings } from '@/devices/use-readings'
import type { Form, FormRecord } from '@/forms/types'

const nameOf = (devType: DeviceType) => findBoundDevice(devType)?.title || getTypeTitle(devType)

/** "10:32", on another day "12-20 10:32"; empty when nobody knows. */
function describeTime(time: number): string {
  if (!time) return ''
  const date = new Date(time)
  return formatDate(date, date.toDateString() === new Date().toDateString() ? 'HH:MM' : 'mm-dd HH:MM')
}

/** "10:32 血压计测得" */
export const describeReading = (devType: DeviceType, measuredAt: number) =>
  `${describeTime(measuredAt)} ${nameOf(devType)}测得`.trim()

/** A reading, whatever measured it. */
type Measured = MeasuredValues[ReadingType] & Pick<DeviceReading, 'devType' | 'measuredAt'>

function describeValues(reading: Measured): string {
  if ('highPressure' in reading) return `${reading.highPressure}/${reading.lowPressure}`
  if ('weight' in reading)
    return [reading.high && `${reading.high}cm`, `${reading.weight}kg`].filter(Boolean).join(' ')
  return String('value' in reading ? reading.value : reading.spo2)
}

/** What is measured now fills a record of today, as long as it isn't stored. Into any other one the doctor takes it. */
function takesReadings({ record, state }: Form): boolean {
  const day = parseDay(record.followupDate || state.day)
  return !state.saved && (!day || day >= today())
}

/**
 * What arrives while the doctor looks at an earlier visit waits until they are back. During a save it waits, too: only
 * then is it known whether the record is still open. When the doctor was deciding whose record it is, or the form has
 * got another resident meanwhile, it may be somebody else's.
 */
function onceFree<Measured>(form: Form, take: (measured: Measured, isOurs: boolean) => void) {
  const { state } = form
  const isBusy = () => state.locked === true || state.saving === true || state.undecided === true
  /** The last that is the resident's, and the last that may not be: neither takes the other's place. */
  const waiting = new Map<boolean, () => void>()
  watch(isBusy, (busy) => {
    if (busy) return
    const takes = [...waiting.values()]
    waiting.clear()
    for (const takeNow of takes) takeNow()
  })
  return (measured: Measured, isOurs: boolean) => {
    if (!isBusy()) return take(measured, isOurs)
    const { residentSince, undecided } = state
    if (!waiting.size && !state.saving && !undecided) $toast('已收到测量值，返回当前随访后填入')
    waiting.set(isOurs, () => take(measured, isOurs && !undecided && residentSince === state.residentSince))
  }
}

/** Many clocks leave the seconds out. */
const UNCERTAIN_MS = 60_000

/** What may be somebody else's stands beside its field until the doctor takes it, the newest alone. */
function createOffers(form: Form) {
  let offered: { key: string; measuredAt: number } | undefined
  const isOffered = () => offered !== undefined && form.suggestions[offered.key] !== undefined
  watch(
    () => form.state.residentSince,
    () => {
      for (const key of Object.keys(form.suggestions)) delete form.suggestions[key]
    },
  )
  return (reading: Measured, record: FormRecord, take: () => void) => {
    const [key] = Object.keys(record)
    const isKnown = Object.entries(record).every(([key, value]) => Number(form.record[key]) === Number(value))
    const { devType, measuredAt } = reading
    // Some forms keep a value that they don't ask for. There is nothing beside which it could stand.
    if (!key || isKnown || !form.shownKeys().includes(key)) return
    if (isOffered() && measuredAt && measuredAt < offered!.measuredAt - UNCERTAIN_MS) return
    if (!isOffered()) $toast(`收到${nameOf(devType)}的测量值，请核对后填入`)
    const text = `${describeReading(devType, measuredAt)} ${describeValues(reading)}`
    form.suggestions[key] = { text: measuredAt ? text : `${text}，时间不明`, take }
    offered = { key, measuredAt }
  }
}

/** Whom the form is about, and since when. */
const about = ({ record, state }: Form) => ({
  resident: () => String(record.certNumId ?? ''),
  since: () => Number(state.residentSince ?? 0),
})

/** Takes what `toRecord` makes of a reading. */
function takeReadings<Type extends ReadingType>(
  form: Form,
  devices: readonly Type[],
  toRecord: (reading: DeviceReading<Type>) => FormRecord,
  offer = createOffers(form),
  measure = form.enterValues,
): void {
  const receive = (reading: DeviceReading<Type>, isOurs: boolean) => {
    const record = toRecord(reading)
    const issues = 'issues' in reading ? reading.issues : []
    const origin = [describeReading(reading.devType, reading.measuredAt), ...issues].join('；')
    const take = () => measure(record, origin)
    const isFree = !Object.keys(record).some(form.isTyped)
    if (isOurs && isFree && takesReadings(form)) take()
    else offer(reading, record, take)
  }
  useReadings(devices, onceFree(form, receive), about(form))
}

interface PressureKeys {
  highPressure?: string
  lowPressure?: string
  heart?: string
}

/** Nobody cuffs more people ahead. */
const MOST_REPLACED = 3

/**
 * A second measurement takes the place of the first. In a full room it may be the next resident's already, so what it has
 * replaced stays readable beside it. The keys of one value stand together.
 */
function measureAgain(form: Form, parts: readonly string[][], values: FormRecord, text: string): void {
  const { record, origins } = form
  const known = parts.map((keys) => {
    const said = () => keys.map((key) => record[key]).join('/')
    const isOfToday = keys.every((key) => !isBlank(record[key]) && origins[key]?.day === undefined)
    return { keys, said, before: said(), isOfToday, replaced: origins[keys[0]!]?.replaced ?? [] }
  })
  form.enterValues(values, text)
  for (const { keys, said, before, isOfToday, replaced } of known) {
    const last = isOfToday && before !== said() ? [before, ...replaced].slice(0, MOST_REPLACED) : replaced
    if (last.length)
      for (const key of keys) if (origins[key]) origins[key] = { ...origins[key], replaced: last }
  }
}

/** Takes what was measured, under the keys that the form has for it at that moment. */
export function usePressureReadings(form: Form, keysNow: PressureKeys | (() => PressureKeys)): void {
  const keysOf = () => (typeof keysNow === 'function' ? keysNow() : keysNow)
  const toRecord = (reading: MeasuredValues['YUWELL-BPM']) => {
    const keys = keysOf()
    const values = Object.keys(keys) as (keyof PressureKeys)[]
    // Beside the pressure of a monitor, the pulse stays that the doctor has counted.
    const measured = values.filter(
      (value) => reading[value] && !(value === 'heart' && form.isTyped(String(keys.heart))),
    )
    return Object.fromEntries(measured.map((value) => [keys[value], String(reading[value])]))
  }
  const measure: Form['enterValues'] = (values, text) => {
    const { highPressure, lowPressure, heart } = keysOf()
    const parts = [[highPressure, lowPressure], [heart]].map((keys) =>
      keys.filter((key) => key !== undefined && key in values),
    )
    measureAgain(form, parts as string[][], values, text)
  }
  takeReadings(form, ['Bioland-BPM', 'YUWELL-BPM'], toRecord, undefined, measure)
}

export const useGlucoseReadings = (form: Form, key: string) =>
  takeReadings(form, ['Bioland-BGM'], ({ value }) => ({ [key]: String(value) }))

export const useTemperatureReadings = (form: Form, key: string) =>
  takeReadings(form, ['Bioland-IT'], ({ value }) => ({ [key]: String(value) }))

/** Centimetres and kilograms, of which a scale may give one alone. */
export const useBodyReadings = (
  form: Form,
  toRecord: (measured: { height?: number; weight?: number }) => FormRecord,
) => takeReadings(form, ['SH'], ({ high, weight }) => toRecord({ height: high, weight }))

/**
 * The oximeter reports as long as the finger is in it, and the form follows until it is saved. Its panel shows the last
 * values in any case. Answers what takes those over.
 */
export function useOxygenReadings(form: Form, toRecord: (spo2: number) => FormRecord) {
  takeReadings(
    form,
    ['PULSE-OXIMETER'],
    ({ spo2 }) => (spo2 ? toRecord(spo2) : {}),
    () => {},
  )
  return ({ spo2, updatedAt }: Pick<OximeterRealtime, 'spo2' | 'updatedAt'>) =>
    spo2 && form.enterValues(toRecord(spo2), describeReading('PULSE-OXIMETER', updatedAt))
}

/**
 * Each test that is made with the spirometer while the form is open. `toRecord` may ask the doctor about it. Answers the
 * last one that may be somebody else's: the spirometer's panel shows it all the same.
 */
export function useLungTestReadings(
  form: Form,
  toRecord: (test: CopdLungFunctionRecord) => Promise<FormRecord>,
) {
  const doubtful = shallowRef<CopdLungFunctionRecord>()
  const take = async (test: CopdLungFunctionRecord, isOurs: boolean) => {
    if (!isOurs) doubtful.value = test
    if (!isOurs || !takesReadings(form))
      return $toast(`收到${nameOf('COPD-RESP')}的测量值，请核对后点“使用当前数据”`)
    form.enterValues(await toRecord(test), describeReading('COPD-RESP', test.timestamp))
  }
  useLungTests(onceFree(form, take), about(form))
  return doubtful
}
