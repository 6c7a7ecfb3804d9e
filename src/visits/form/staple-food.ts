import { watch } from 'vue'
import type { Form } from '@/forms/types'

/**
 * Grams of staple food a day, for a resident's height in centimetres and weight in kilograms. None for the very small,
 * for whom the formula gives nothing that a person could eat.
 */
export function stapleFoodTarget(height: unknown, weight: unknown): number | undefined {
  const [centimetres, kilograms] = [Number(height), Number(weight)]
  const usual = centimetres - 105
  if (!centimetres || !kilograms || !(usual >= 0)) return undefined
  const ratio = kilograms / usual
  const energy = ratio < 1 ? 35 : ratio < 1.1 ? 30 : 22
  const grams = 50 * Math.floor(0.5 * ((energy * usual) / 90 - 14) + 3)
  return grams > 0 ? grams : undefined
}

/**
 * A target that the doctor chose stays until height or weight call for another one. "45" is first a weight of 4: once it
 * is typed, nothing of that remains. A record that is being loaded or only looked at keeps its own.
 */
export function followStapleFood(form: Form): void {
  /** What stood there when height and weight called for this. */
  const chosen = new Map<number | undefined, unknown>()
  watch(
    [() => stapleFoodTarget(form.record.height, form.record.currentWeight), () => form.state.locked],
    ([target, isLocked], [before, wasLocked]) => {
      if (isLocked || wasLocked) return chosen.clear()
      chosen.set(before, form.record.targtStapleFood)
      const known = chosen.get(target) ?? target
      if (known !== undefined) form.fill({ targtStapleFood: String(known) })
    },
  )
}
