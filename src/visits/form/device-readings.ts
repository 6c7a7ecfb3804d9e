/** Readings of the devices, which arrive while a form is open. */
import { watch } from 'vue'
import { formatDate } from '@/common/dates'
import { $toast } from '@/common/toast'
import { findBoundRow, getTypeTitle } from '@/devices/bind-list'
import type { CopdLungFunctionRecord, DeviceReading, DeviceType, ReadingType } from '@/devices/types'
import { useLungTests, useReadings } from '@/devices/use-readings'
import type { Form, FormRecord } from '@/forms/types'

/** "10:32 血压计测得；测量中身体移动" */
export function sayReading(devType: DeviceType, measuredAt: number, issues: readonly string[] = []): string {
  const device = findBoundRow(devType)?.title || getTypeTitle(devType)
  return [`${formatDate(new Date(measuredAt), 'HH:MM')} ${device}测得`, ...issues].join('；')
}

/**
 * What arrives while the doctor looks at an earlier visit waits until they are back. During a save it waits, too: the
 * form would take it for saved. It is dropped when the form has got another resident meanwhile.
 */
function onceFree<Measured>(form: Form, take: (measured: Measured) => void) {
  const { state } = form
  let waiting: { measured: Measured; residentSince: unknown } | undefined
  watch(
    () => state.locked === true || state.saving === true,
    (isBusy) => {
      if (isBusy) return
      if (waiting && waiting.residentSince === state.residentSince) take(waiting.measured)
      waiting = undefined
    },
  )
  return (measured: Measured) => {
    if (!state.locked && !state.saving) return take(measured)
    if (!waiting && !state.saving) $toast('已收到测量值，返回当前随访后填入')
    waiting = { measured, residentSince: state.residentSince }
  }
}

/** Takes what `toRecord` makes of a reading. */
function takeReadings<Type extends ReadingType>(
  form: Form,
  devices: readonly Type[],
  toRecord: (reading: DeviceReading<Type>) => FormRecord,
): void {
  const take = (reading: DeviceReading<Type>) => {
    const issues = 'issues' in reading ? reading.issues : []
    form.measure(toRecord(reading), sayReading(reading.devType, reading.measuredAt, issues))
  }
  useReadings(devices, onceFree(form, take), {
    resident: () => String(form.record.certNumId ?? ''),
    since: () => Number(form.state.residentSince ?? 0),
  })
}

interface PressureKeys {
  highPressure?: string
  lowPressure?: string
  heart?: string
}

/** Takes what was measured, under the keys that the form has for it at that moment. */
export function takePressureReadings(form: Form, keysNow: PressureKeys | (() => PressureKeys)): void {
  takeReadings(form, ['Bioland-BPM', 'YUWELL-BPM'], (reading) => {
    const keys = typeof keysNow === 'function' ? keysNow() : keysNow
    const values = Object.keys(keys) as (keyof PressureKeys)[]
    const measured = values.filter((value) => reading[value])
    return Object.fromEntries(measured.map((value) => [keys[value], String(reading[value])]))
  })
}

export const takeGlucoseReadings = (form: Form, key: string) =>
  takeReadings(form, ['Bioland-BGM'], ({ value }) => ({ [key]: String(value) }))

export const takeTemperatureReadings = (form: Form, key: string) =>
  takeReadings(form, ['Bioland-IT'], ({ value }) => ({ [key]: String(value) }))

/** Centimetres and kilograms, of which a scale may give one alone. */
export const takeBodyReadings = (
  form: Form,
  toRecord: (measured: { height?: number; weight?: number }) => FormRecord,
) => takeReadings(form, ['SH'], ({ high, weight }) => toRecord({ height: high, weight }))

/** The oximeter reports as long as the finger is in it, and the form follows. */
export const takeOxygenReadings = (form: Form, toRecord: (spo2: number) => FormRecord) =>
  takeReadings(form, ['PULSE-OXIMETER'], ({ spo2 }) => (spo2 ? toRecord(spo2) : {}))

/** Each test that is made with the spirometer while the form is open. `toRecord` may ask the doctor about it. */
export const takeLungTests = (form: Form, toRecord: (test: CopdLungFunctionRecord) => Promise<FormRecord>) =>
  useLungTests(
    onceFree(form, async (test) =>
      form.measure(await toRecord(test), sayReading('COPD-RESP', test.timestamp)),
    ),
  )
