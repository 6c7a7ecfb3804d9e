import { watch } from 'vue'
import type { Form } from './types'

interface Following {
  /** What the value follows from. */
  from: () => unknown
  /** Fills in what follows, if anything does. */
  propose: () => void
  /** What else the value depends on. With another one nothing chosen before counts any longer. */
  within?: () => unknown
}

/**
 * Keeps a value in step with others, until the doctor chooses another one. Who types "142" anew has typed 1 on the way:
 * back at what was there before, the choice comes back, too. A record that is being loaded, saved or only looked at
 * keeps its own value.
 */
export function autoUpdateValue(form: Form, key: string, { from, propose, within }: Following): void {
  const chosen = new Map<unknown, unknown>()
  const isHeld = () => form.state.locked === true || form.state.saving === true
  watch([from, isHeld, () => within?.()], ([now, held, place], [before, wasHeld, formerPlace]) => {
    if (held || wasHeld || place !== formerPlace) return chosen.clear()
    chosen.set(before, form.record[key])
    if (chosen.has(now)) form.fill({ [key]: chosen.get(now) })
    else propose()
  })
}
