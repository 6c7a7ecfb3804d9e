/** What devices measure while the check-up is open, on whatever tab. */

import {
  useBodyReadings,
  usePressureReadings,
  useTemperatureReadings,
} from '@/forms/measured/device-readings'
import type { Form } from '@/forms/types'
import { getArmKeys, VITAL_SIGNS_KEY } from './sections/general-condition'

export function useCheckupReadings(form: Form): void {
  useTemperatureReadings(form, `${VITAL_SIGNS_KEY}.temperature`)
  usePressureReadings(form, () => {
    const [highPressure, lowPressure] = getArmKeys(form.record.measuredArm)
    return { highPressure, lowPressure, heart: `${VITAL_SIGNS_KEY}.pulseRate` }
  })
  useBodyReadings(form, ({ height, weight }) => {
    const whole = Number(form.settings().shToInt) === 1
    const measured = { height, weight }
    return Object.fromEntries(
      Object.entries(measured).flatMap(([key, value]) =>
        value ? [[`${VITAL_SIGNS_KEY}.${key}`, String(whole ? Math.trunc(value) : value)]] : [],
      ),
    )
  })
}
