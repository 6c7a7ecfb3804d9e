/** Readings of a blood-pressure monitor, which arrive while a form is open. */
import { onScopeDispose, watch } from 'vue'
import { isBlank } from '@/common/values'
import type { Form } from '@/forms/types'
import { usePage } from '@/navigation/page'
import { platform } from '@/platform'

const MONITORS = ['Bioland-BPM', 'YUWELL-BPM']

type Values = 'highPressure' | 'lowPressure' | 'heart'
type Reading = { devType?: string } & { [value in Values]?: unknown }

/**
 * Fills the form with what a reading holds, under the keys that the form has for it. Runs no rules: the doctor has
 * chosen the class of the visit.
 */
export function takePressureReadings(form: Form, keys: { [value in Values]?: string }): void {
  const { key: page } = usePage()
  /** It takes a while to measure, and the doctor may be looking at an earlier visit by then. */
  let waiting: Reading | undefined

  function take(reading: Reading) {
    for (const [value, key] of Object.entries(keys) as [Values, string][]) {
      if (!isBlank(reading[value])) form.fill({ [key]: String(reading[value]) })
    }
  }

  const stopListening = platform.events.on('getBleValue', (payload) => {
    const reading = (payload as { data?: Reading } | undefined)?.data
    if (!reading?.devType || !MONITORS.includes(reading.devType)) return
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
