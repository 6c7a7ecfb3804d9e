/** Fills readings from measuring devices into the check-up, whatever tab is shown. */

import {
  useHeightAndWeightReadings,
  usePressureReadings,
  useTemperatureReadings,
} from '@/forms/measurements/device-readings'
import type { Form } from '@/forms/types'
import { getPressureKeys, VITAL_SIGNS_KEY } from './sections/general-condition'

export function useCheckupReadings(form: Form): void {
  useTemperatureReadings(form, `${VITAL_SIGNS_KEY}.temperature`)
  // The keys come from a callback, so `measuredArm` is read when it runs; keys worked out here
  // once would ignore a later change of arm.
  usePressureReadings(form, () => {
    const [highPressure, lowPressure] = getPressureKeys(form.record.measuredArm)
    return { highPressure, lowPressure, heart: `${VITAL_SIGNS_KEY}.pulseRate` }
  })
  useHeightAndWeightReadings(form, ({ height, weight }) => {
    const shouldTruncate = Number(form.settings().shToInt) === 1
    const measurements = { height, weight }
    // A missing or zero value yields no entry, so it can't blank a key in the form. With
    // truncation a height of 170.6 becomes '170', otherwise '170.6'.
    return Object.fromEntries(
      Object.entries(measurements).flatMap(([key, value]) =>
        value ? [[`${VITAL_SIGNS_KEY}.${key}`, String(shouldTruncate ? Math.trunc(value) : value)]] : [],
      ),
    )
  })
}
