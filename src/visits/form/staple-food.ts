import { autoUpdateValue } from '@/forms/follow-value'
import type { Form } from '@/forms/types'

/**
 * Grams of staple food a day, for a resident's height in centimetres and weight in kilograms. None for the very small,
 * for whom the formula gives nothing that a person could eat.
 */
export function calculateStapleFoodTarget(height: unknown, weight: unknown): number | undefined {
  const [centimetres, kilograms] = [Number(height), Number(weight)]
  const usual = centimetres - 105
  if (!centimetres || !kilograms || !(usual >= 0)) return undefined
  const ratio = kilograms / usual
  const energy = ratio < 1 ? 35 : ratio < 1.1 ? 30 : 22
  const grams = 50 * Math.floor(0.5 * ((energy * usual) / 90 - 14) + 3)
  return grams > 0 ? grams : undefined
}

/** A target that the doctor chose stays until height or weight call for another one. */
export function autoUpdateStapleFoodTarget(form: Form): void {
  const target = () => calculateStapleFoodTarget(form.record.height, form.record.currentWeight)
  autoUpdateValue(form, 'targtStapleFood', {
    from: target,
    propose: () => target() && form.fill({ targtStapleFood: String(target()) }),
  })
}
