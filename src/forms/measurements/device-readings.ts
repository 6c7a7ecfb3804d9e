/** Fills the readings of measuring devices into the open form. */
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

const getDeviceName = (devType: DeviceType) => findBoundDevice(devType)?.title || getTypeTitle(devType)

/** Returns "10:32", or "12-20 10:32" for another day. Empty if the time is unknown. */
function formatReadingTime(time: number): string {
  if (!time) return ''
  const date = new Date(time)
  return formatDate(date, date.toDateString() === new Date().toDateString() ? 'HH:MM' : 'mm-dd HH:MM')
}

/** Returns a text such as "10:32 血压计测得". */
export const describeReadingOrigin = (devType: DeviceType, measuredAt: number) =>
  `${formatReadingTime(measuredAt)} ${getDeviceName(devType)}测得`.trim()

type AnyReading = MeasuredValues[ReadingType] & Pick<DeviceReading, 'devType' | 'measuredAt'>

function describeMeasuredValues(reading: AnyReading): string {
  if ('highPressure' in reading) return `${reading.highPressure}/${reading.lowPressure}`
  if ('weight' in reading)
    return [reading.high && `${reading.high}cm`, `${reading.weight}kg`].filter(Boolean).join(' ')
  return String('value' in reading ? reading.value : reading.spo2)
}

/** Adds what a blood pressure monitor noticed: "10:32 血压计测得；脉搏不齐". */
const addIssues = (text: string, reading: AnyReading) =>
  [text, ...('issues' in reading ? reading.issues : [])].join('；')

/**
 * Returns whether readings can be filled in without a question: the record is of today, and the doctor hasn't saved it
 * since opening it.
 */
function canFillInWithoutAsking({ record, state }: Form): boolean {
  const day = parseDay(record.followupDate || state.day)
  return !state.saved && (!day || day >= today())
}

/**
 * Returns a handler that delays readings during a save, while the form is locked, and while the doctor is asked whose
 * record it is. If the resident may have changed meanwhile, the reading no longer counts as certain.
 */
function delayReadingsWhileBusy<Reading>(
  form: Form,
  onReading: (reading: Reading, isFromResident: boolean) => void,
) {
  const { state } = form
  const isFormBusy = () => state.locked === true || state.saving === true || state.undecided === true
  /** The handlers of the last reading that certainly belongs to the resident, and of the last one that may not. */
  const pendingHandlers = new Map<boolean, () => void>()
  watch(isFormBusy, (busy) => {
    if (busy) return
    const handlers = [...pendingHandlers.values()]
    pendingHandlers.clear()
    for (const handler of handlers) handler()
  })
  return (reading: Reading, isFromResident: boolean) => {
    if (!isFormBusy()) return onReading(reading, isFromResident)
    const { residentSince, undecided } = state
    if (!pendingHandlers.size && !state.saving && !undecided) $toast('已收到测量值，返回当前随访后填入')
    pendingHandlers.set(isFromResident, () =>
      onReading(reading, isFromResident && !undecided && residentSince === state.residentSince),
    )
  }
}

/** The clocks of many devices have no seconds. */
const CLOCK_TOLERANCE_MS = 60_000

/**
 * Returns a function that suggests a reading beside its field, because it may belong to another resident. Ignores
 * readings that are older than the current suggestion.
 */
function createReadingSuggester(form: Form) {
  let lastSuggestion: { key: string; measuredAt: number } | undefined
  const isLastSuggestionShown = () =>
    lastSuggestion !== undefined && form.suggestions[lastSuggestion.key] !== undefined
  watch(
    () => form.state.residentSince,
    () => {
      for (const key of Object.keys(form.suggestions)) delete form.suggestions[key]
    },
  )
  return (reading: AnyReading, values: FormRecord, onAccept: () => void) => {
    const [key] = Object.keys(values)
    const isAlreadyEntered = Object.entries(values).every(
      ([key, value]) => Number(form.record[key]) === Number(value),
    )
    const { devType, measuredAt } = reading
    // Some forms store a value without having a field that could show the suggestion.
    if (!key || isAlreadyEntered || !form.shownKeys().includes(key)) return
    if (isLastSuggestionShown() && measuredAt && measuredAt < lastSuggestion!.measuredAt - CLOCK_TOLERANCE_MS)
      return
    if (!isLastSuggestionShown()) $toast(`收到${getDeviceName(devType)}的测量值，请核对后填入`)
    const text = `${describeReadingOrigin(devType, measuredAt)} ${describeMeasuredValues(reading)}`
    form.suggestions[key] = {
      text: addIssues(measuredAt ? text : `${text}，时间不明`, reading),
      take: onAccept,
    }
    lastSuggestion = { key, measuredAt }
  }
}

/** Returns the resident of the open record for `useReadings`, and since when the form is about this resident. */
const getPageResident = ({ record, state }: Form) => ({
  resident: () => String(record.certNumId ?? ''),
  since: () => Number(state.residentSince ?? 0),
})

/**
 * Fills in readings of these devices, as converted by `toRecord`. If the doctor has to decide, the reading is only
 * suggested.
 */
function useFormReadings<Type extends ReadingType>(
  form: Form,
  deviceTypes: readonly Type[],
  toRecord: (reading: DeviceReading<Type>) => FormRecord,
  suggestReading = createReadingSuggester(form),
  enterValues = form.enterValues,
): void {
  const onReading = (reading: DeviceReading<Type>, isFromResident: boolean) => {
    const values = toRecord(reading)
    const originText = addIssues(describeReadingOrigin(reading.devType, reading.measuredAt), reading)
    const fillIn = () => enterValues(values, originText)
    const canOverwrite = !Object.keys(values).some(form.isTyped)
    if (isFromResident && canOverwrite && canFillInWithoutAsking(form)) fillIn()
    else suggestReading(reading, values, fillIn)
  }
  useReadings(deviceTypes, delayReadingsWhileBusy(form, onReading), getPageResident(form))
}

interface PressureReadingKeys {
  highPressure?: string
  lowPressure?: string
  heart?: string
}

/** In a busy room, this many residents may be measured before the doctor opens the next form. */
const MAX_REPLACED_READINGS = 3

/**
 * Enters a reading, and shows the one that it replaces beside it: in a busy room, the new reading may already belong to
 * the next resident. Each of the `keyGroups` holds one value, such as both pressures.
 */
function replaceReading(
  form: Form,
  keyGroups: readonly string[][],
  values: FormRecord,
  origin: string,
): void {
  const { record, origins } = form
  const formerValueGroups = keyGroups.map((keys) => {
    const getText = () => keys.map((key) => record[key]).join('/')
    const isOfToday = keys.every((key) => !isBlank(record[key]) && origins[key]?.day === undefined)
    return { keys, getText, formerText: getText(), isOfToday, replaced: origins[keys[0]!]?.replaced ?? [] }
  })
  form.enterValues(values, origin)
  for (const { keys, getText, formerText, isOfToday, replaced } of formerValueGroups) {
    const replacedReadings =
      isOfToday && formerText !== getText()
        ? [formerText, ...replaced].slice(0, MAX_REPLACED_READINGS)
        : replaced
    if (replacedReadings.length)
      for (const key of keys) if (origins[key]) origins[key] = { ...origins[key], replaced: replacedReadings }
  }
}

/**
 * Fills in blood pressure and pulse. `pressureKeys` is a function if the keys depend on what the form already contains.
 */
export function usePressureReadings(
  form: Form,
  pressureKeys: PressureReadingKeys | (() => PressureReadingKeys),
): void {
  const getPressureKeys = () => (typeof pressureKeys === 'function' ? pressureKeys() : pressureKeys)
  const toRecord = (reading: MeasuredValues['YUWELL-BPM']) => {
    const keys = getPressureKeys()
    const valueNames = Object.keys(keys) as (keyof PressureReadingKeys)[]
    // A pulse that the doctor has typed isn't replaced by that of the blood pressure monitor.
    const namesToFill = valueNames.filter(
      (valueName) => reading[valueName] && !(valueName === 'heart' && form.isTyped(String(keys.heart))),
    )
    return Object.fromEntries(namesToFill.map((valueName) => [keys[valueName], String(reading[valueName])]))
  }
  const enterPressure: Form['enterValues'] = (values, origin) => {
    const { highPressure, lowPressure, heart } = getPressureKeys()
    const keyGroups = [[highPressure, lowPressure], [heart]].map((keys) =>
      keys.filter((key) => key !== undefined && key in values),
    )
    replaceReading(form, keyGroups as string[][], values, origin)
  }
  useFormReadings(form, ['Bioland-BPM', 'YUWELL-BPM'], toRecord, undefined, enterPressure)
}

export const useGlucoseReadings = (form: Form, key: string) =>
  useFormReadings(form, ['Bioland-BGM'], ({ value }) => ({ [key]: String(value) }))

export const useTemperatureReadings = (form: Form, key: string) =>
  useFormReadings(form, ['Bioland-IT'], ({ value }) => ({ [key]: String(value) }))

/** Fills in height in centimetres and weight in kilograms. Some scales send only one of them. */
export const useHeightAndWeightReadings = (
  form: Form,
  toRecord: (measured: { height?: number; weight?: number }) => FormRecord,
) => useFormReadings(form, ['SH'], ({ high, weight }) => toRecord({ height: high, weight }))

/**
 * Updates the oxygen saturation until the record is saved, because an oximeter sends values continuously. Returns a
 * function that fills in the values shown in the panel of the oximeter.
 */
export function useOxygenReadings(form: Form, toRecord: (spo2: number) => FormRecord) {
  useFormReadings(
    form,
    ['PULSE-OXIMETER'],
    ({ spo2 }) => (spo2 ? toRecord(spo2) : {}),
    () => {},
  )
  return ({ spo2, updatedAt }: Pick<OximeterRealtime, 'spo2' | 'updatedAt'>) =>
    spo2 && form.enterValues(toRecord(spo2), describeReadingOrigin('PULSE-OXIMETER', updatedAt))
}

/**
 * Fills in the tests that are made with the spirometer while the form is open. Returns the last test that may belong to
 * another resident, so that the panel of the spirometer can show it.
 */
export function useLungTestReadings(
  form: Form,
  toRecord: (test: CopdLungFunctionRecord) => Promise<FormRecord>,
) {
  const doubtfulTest = shallowRef<CopdLungFunctionRecord>()
  const onTest = async (test: CopdLungFunctionRecord, isFromResident: boolean) => {
    if (!isFromResident) doubtfulTest.value = test
    if (!isFromResident || !canFillInWithoutAsking(form))
      return $toast(`收到${getDeviceName('COPD-RESP')}的测量值，请核对后点“使用当前数据”`)
    form.enterValues(await toRecord(test), describeReadingOrigin('COPD-RESP', test.timestamp))
  }
  useLungTests(delayReadingsWhileBusy(form, onTest), getPageResident(form))
  return doubtfulTest
}
