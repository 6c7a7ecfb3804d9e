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
