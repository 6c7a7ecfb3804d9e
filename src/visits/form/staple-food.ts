import { autoUpdateValue } from '@/forms/auto-update-value'
import type { Form } from '@/forms/types'

/**
 * Returns grams of staple food per day, for a height in centimetres and a weight in kilograms. Returns undefined for
 * very small residents, for whom the formula doesn't work.
 */
export function calculateStapleFoodTarget(height: unknown, weight: unknown): number | undefined {
  const [centimetres, kilograms] = [Number(height), Number(weight)]
  const idealWeight = centimetres - 105
  if (!centimetres || !kilograms || !(idealWeight >= 0)) return undefined
  const weightRatio = kilograms / idealWeight
  const energyPerKilogram = weightRatio < 1 ? 35 : weightRatio < 1.1 ? 30 : 22
  const grams = 50 * Math.floor(0.5 * ((energyPerKilogram * idealWeight) / 90 - 14) + 3)
  return grams > 0 ? grams : undefined
}

/** A target that the doctor has entered stays until the calculated one changes. */
export function autoUpdateStapleFoodTarget(form: Form): void {
  const getTarget = () => calculateStapleFoodTarget(form.record.height, form.record.currentWeight)
  autoUpdateValue(form, 'targtStapleFood', {
    from: getTarget,
    propose: () => getTarget() && form.fill({ targtStapleFood: String(getTarget()) }),
  })
}
