import { watch } from 'vue'
import type { Form } from './types'

interface AutoUpdateOptions {
  /** Returns the source, from which the value is calculated. */
  from: () => unknown
  /** Fills in the calculated value. */
  propose: () => void
  /**
   * Returns another value whose own field handler recalculates this one. When it changes, nothing is recalculated here,
   * and the doctor's former choices are forgotten.
   */
  within?: () => unknown
}

/**
 * Recalculates a value whenever its source changes. If the source returns to a former value, as when "142" is deleted
 * and typed again, the doctor's choice for it returns, too. Does nothing while a record is loaded, saved, or shown
 * read-only.
 */
export function autoUpdateValue(form: Form, key: string, { from, propose, within }: AutoUpdateOptions): void {
  const choicesBySource = new Map<unknown, unknown>()
  const isPaused = () => form.state.locked === true || form.state.saving === true
  watch(
    [from, isPaused, () => within?.()],
    ([source, paused, controllingValue], [formerSource, wasPaused, formerControllingValue]) => {
      if (paused || wasPaused || controllingValue !== formerControllingValue) return choicesBySource.clear()
      choicesBySource.set(formerSource, form.record[key])
      if (choicesBySource.has(source)) form.fill({ [key]: choicesBySource.get(source) })
      else propose()
    },
  )
}
