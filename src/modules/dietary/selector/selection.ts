/** The chosen products with their amounts, and how they are stored. */
import { toText } from '@/common/values'
import type { CareItem } from '../record'
import { type PackagePart, parseProductDescription } from './catalogue'

export interface SelectedProduct extends CareItem {
  cate_name?: string
  image?: string
  description?: string
  composition?: readonly PackagePart[]
}

type Named = Pick<CareItem, 'id' | 'content' | 'name'>

/** What has no number is told by its name. */
const keyOf = ({ id, content, name }: Named) => toText(id) || `name ${content || name}`

export const isSameItem = (one: Named, other: Named): boolean => keyOf(one) === keyOf(other)

export const countOf = (chosen: readonly SelectedProduct[], item: Named): number =>
  chosen.find((one) => isSameItem(one, item))?.count ?? 0

export const addProduct = (
  chosen: readonly SelectedProduct[],
  item: Omit<SelectedProduct, 'count'>,
): SelectedProduct[] =>
  countOf(chosen, item)
    ? chosen.map((one) => (isSameItem(one, item) ? { ...one, count: one.count + 1 } : one))
    : [...chosen, { ...item, count: 1 }]

/** The last one goes by the bin alone. */
export const decrementProduct = (chosen: readonly SelectedProduct[], item: Named): SelectedProduct[] =>
  chosen.map((one) => (isSameItem(one, item) && one.count > 1 ? { ...one, count: one.count - 1 } : one))

export const removeProduct = (chosen: readonly SelectedProduct[], item: Named): SelectedProduct[] =>
  chosen.filter((one) => !isSameItem(one, item))

function toCareItem(item: Partial<SelectedProduct>, count: number): CareItem {
  const { id, name, content, diseaseType, diseaseName, unit, price } = item
  const { unique_code, unique, dose, times, amount, frequency } = item
  return {
    id,
    name: toText(name || content),
    content: toText(content || name),
    count,
    unique_code: toText(unique_code || unique),
    diseaseType: toText(diseaseType),
    diseaseName: toText(diseaseName),
    unit: unit || 'g',
    memo: parseProductDescription(item).memo,
    price,
    // What earlier versions noted of a food stays, though nobody is asked for it any more.
    dose,
    times,
    amount,
    frequency,
  }
}

/** As the record keeps it: of a doctor's own package its parts, and of what was chosen in two ways the sum. */
export function toStoredProducts(chosen: readonly SelectedProduct[]): CareItem[] {
  const items = chosen.flatMap((item) =>
    item.composition
      ? item.composition.map((part) => toCareItem(part, part.count * item.count))
      : [toCareItem(item, Number(item.count) || 1)],
  )
  const merged: CareItem[] = []
  for (const item of items) {
    const known = merged.find((one) => isSameItem(one, item))
    if (known) known.count += item.count
    else if (item.count > 0) merged.push({ ...item })
  }
  return merged
}
