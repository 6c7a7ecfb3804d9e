/** Grams of staple food a day, for a resident's height in centimetres and weight in kilograms. */
export function stapleFoodTarget(height: unknown, weight: unknown): number | undefined {
  const [centimetres, kilograms] = [Number(height), Number(weight)]
  const usual = centimetres - 105
  if (!centimetres || !kilograms || !(usual >= 0)) return undefined
  const ratio = kilograms / usual
  const energy = ratio < 1 ? 35 : ratio < 1.1 ? 30 : 22
  return 50 * Math.floor(0.5 * ((energy * usual) / 90 - 14) + 3)
}
