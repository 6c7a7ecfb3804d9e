import { fillDerivedValues } from '@/forms/natures'
import type { FieldHandler } from '@/forms/types'
import { combineHandlers, withUndo } from '@/forms/way-back'

/** From kilograms and centimetres; empty without either. */
export const bodyMassIndex = (weight: unknown, height: unknown): string => {
  const metres = Number.parseFloat(String(height)) / 100
  const index = Number.parseFloat(String(weight)) / metres ** 2
  return Number.isFinite(index) && index > 0 ? index.toFixed(2) : ''
}

/**
 * Fills the index of each weight, under the keys that the form has for them. It may be corrected until weight or height
 * change again.
 */
export const createBodyMassIndexHandler = (
  indexes: Readonly<Record<string, string>>,
  height = 'height',
): FieldHandler =>
  combineHandlers(
    Object.entries(indexes).map(([weight, key]) =>
      withUndo([key], [...Object.keys(indexes), height], (form) => {
        const index = bodyMassIndex(form.record[weight], form.record[height])
        if (index) fillDerivedValues(form, [weight, height], { [key]: index })
      }),
    ),
  )
