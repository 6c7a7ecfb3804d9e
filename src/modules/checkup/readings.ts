/** What devices measure while the check-up is open, on whatever tab. */

import {
  takeBodyReadings,
  takePressureReadings,
  takeTemperatureReadings,
} from '@/forms/measured/device-readings'
import type { Form } from '@/forms/types'
import { keysOfArm, vital } from './sections/general-condition'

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
}
