/** Readings of the devices, which arrive while a form is open. */
import { onScopeDispose, watch } from 'vue'
import { isBlank } from '@/common/values'
import type { Form } from '@/forms/types'
import { usePage } from '@/navigation/page'
import { platform } from '@/platform'

type Keys = Readonly<Record<string, string>>
type Reading = { devType?: string; [value: string]: unknown }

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
function takeReadings(form: Form, devices: readonly string[], keys: Keys): void {
  const { key: page } = usePage()
  /** It takes a while to measure, and the doctor may be looking at an earlier visit by then. */
  let waiting: Reading | undefined

  function take(reading: Reading) {
    for (const [value, key] of Object.entries(keys)) {
      if (!isBlank(reading[value])) form.fill({ [key]: String(reading[value]) })
    }
  }

  const stopListening = platform.events.on('getBleValue', (payload) => {
    const reading = (payload as { data?: Reading } | undefined)?.data
    if (!reading?.devType || !devices.includes(reading.devType)) return
    // A page below may hold the visit of another resident.
    if (platform.navigation.pages().at(-1)?.key !== page) return
    if (form.state.locked) waiting = reading
    else take(reading)
  })
  onScopeDispose(stopListening)

  watch(
    () => form.state.locked,
    (isLocked) => {
      if (!isLocked && waiting) take(waiting)
      waiting = undefined
    },
  )
}
