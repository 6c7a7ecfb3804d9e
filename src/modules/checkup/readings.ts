/** What devices measure while the check-up is open, on whatever tab. */
import { watch } from 'vue'
import type { Form } from '@/forms/types'
import {
  takeBodyReadings,
  takePressureReadings,
  takeTemperatureReadings,
} from '@/visits/form/device-readings'
import { keysOfArm, renewIndex, vital } from './sections/general-condition'

export function takeReadings(form: Form): void {
  takeTemperatureReadings(form, `${vital}.temperature`)
  takePressureReadings(form, () => {
    const [highPressure, lowPressure] = keysOfArm(form.record.measuredArm)
    return { highPressure, lowPressure, heart: `${vital}.pulseRate` }
  })
  takeBodyReadings(form, ({ height, weight }) => {
    const whole = Number(form.settings().shToInt) === 1
    const measured = { height, weight }
    return Object.fromEntries(
      Object.entries(measured).flatMap(([key, value]) =>
        value ? [[`${vital}.${key}`, String(whole ? Math.trunc(value) : value)]] : [],
      ),
    )
  })
  // Readings run no rules.
  watch([() => form.record[`${vital}.height`], () => form.record[`${vital}.weight`]], () => {
    if (form.origins[`${vital}.height`] || form.origins[`${vital}.weight`]) renewIndex(form)
  })
}
