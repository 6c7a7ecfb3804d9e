import { fillDerivedValues } from '@/forms/carry-over'
import type { FieldHandler } from '@/forms/types'
import { combineHandlers, withUndo } from '@/forms/undo'

/** Calculates the index from kilograms and centimetres. Returns an empty text if one of them is missing. */
export const getBodyMassIndex = (weight: unknown, height: unknown): string => {
  const heightInMetres = Number.parseFloat(String(height)) / 100
  const index = Number.parseFloat(String(weight)) / heightInMetres ** 2
  return Number.isFinite(index) && index > 0 ? index.toFixed(2) : ''
}

/**
 * Creates a field handler that calculates the body mass index for each weight. `indexKeys` maps the key of a weight to
 * that of its index. The doctor can correct an index; it is calculated again when a weight or the height changes.
 */
export const createBodyMassIndexHandler = (
  indexKeys: Readonly<Record<string, string>>,
  heightKey = 'height',
): FieldHandler =>
  combineHandlers(
    Object.entries(indexKeys).map(([weightKey, indexKey]) =>
      withUndo([indexKey], [...Object.keys(indexKeys), heightKey], (form) => {
        const index = getBodyMassIndex(form.record[weightKey], form.record[heightKey])
        if (index) fillDerivedValues(form, [weightKey, heightKey], { [indexKey]: index })
      }),
    ),
  )
