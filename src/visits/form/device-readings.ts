/** Readings of the devices, which arrive while a form is open. */
import { watch } from 'vue'
import { formatDate } from '@/common/dates'
import { $toast } from '@/common/toast'
import { isBlank } from '@/common/values'
import { findBoundRow, getTypeTitle } from '@/devices/bind-list'
import type { DeviceReading, ReadingType } from '@/devices/types'
import { useReadings } from '@/devices/use-readings'
import type { Form } from '@/forms/types'

type Keys = Readonly<Record<string, string>>

/** "10:32 血压计测得；测量中身体移动" */
function describe(reading: DeviceReading): string {
  const device = findBoundRow(reading.devType)?.title || getTypeTitle(reading.devType)
  const issues = 'issues' in reading ? reading.issues : []
  return [`${formatDate(new Date(reading.measuredAt), 'HH:MM')} ${device}测得`, ...issues].join('；')
}

export const takePressureReadings = (
  form: Form,
  keys: { highPressure?: string; lowPressure?: string; heart?: string },
) => takeReadings(form, ['Bioland-BPM', 'YUWELL-BPM'], keys)

export const takeGlucoseReadings = (form: Form, key: string) =>
  takeReadings(form, ['Bioland-BGM'], { value: key })

/**
 * Fills the form with what a reading holds, under the keys that the form has for it. Runs no rules: the doctor has
 * chosen the class of the visit.
 */
function takeReadings(form: Form, devices: readonly ReadingType[], keys: Keys): void {
  /** Came while the form was locked, and is taken once it isn't. */
  let waiting: DeviceReading | undefined

  function take(reading: DeviceReading) {
    const measured: Record<string, unknown> = { ...reading }
    for (const [value, key] of Object.entries(keys)) {
      if (!isBlank(measured[value])) form.fill({ [key]: String(measured[value]) }, describe(reading))
    }
  }

  useReadings(devices, (reading) => {
    if (!form.state.locked) return take(reading)
    waiting = reading
    // The doctor looks at an earlier visit while the cuff is on the arm.
    $toast('已收到测量值，返回当前随访后填入')
  })

  watch(
    () => form.state.locked,
    (isLocked) => {
      if (!isLocked && waiting) take(waiting)
      waiting = undefined
    },
  )
}
