/** Changes the list of selected products, and converts it for storage. */
import { toText } from '@/common/values'
import type { CareItem } from '../record'
import { type PackagePart, parseProductDescription } from './catalogue'

export interface SelectedProduct extends CareItem {
  cate_name?: string
  image?: string
  description?: string
  composition?: readonly PackagePart[]
}

type ItemIdentity = Pick<CareItem, 'id' | 'content' | 'name'>

/** Items without an ID are identified by their name. */
const getItemKey = ({ id, content, name }: ItemIdentity) => toText(id) || `name ${content || name}`

export const isSameItem = (one: ItemIdentity, other: ItemIdentity): boolean =>
  getItemKey(one) === getItemKey(other)

export const getItemCount = (selectedProducts: readonly SelectedProduct[], item: ItemIdentity): number =>
  selectedProducts.find((one) => isSameItem(one, item))?.count ?? 0

export const addProduct = (
  selectedProducts: readonly SelectedProduct[],
  item: Omit<SelectedProduct, 'count'>,
): SelectedProduct[] =>
  getItemCount(selectedProducts, item)
    ? selectedProducts.map((one) => (isSameItem(one, item) ? { ...one, count: one.count + 1 } : one))
    : [...selectedProducts, { ...item, count: 1 }]

/** Never reduces the count below 1, because a separate button removes the product. */
export const decrementProduct = (
  selectedProducts: readonly SelectedProduct[],
  item: ItemIdentity,
): SelectedProduct[] =>
  selectedProducts.map((one) =>
    isSameItem(one, item) && one.count > 1 ? { ...one, count: one.count - 1 } : one,
  )

export const removeProduct = (
  selectedProducts: readonly SelectedProduct[],
  item: ItemIdentity,
): SelectedProduct[] => selectedProducts.filter((one) => !isSameItem(one, item))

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
    // Keeps the food details of earlier versions, although no form asks for them any more.
    dose,
    times,
    amount,
    frequency,
  }
}

/** Splits custom packages into their parts, and adds up the counts of products that were selected twice. */
export function toStoredProducts(selectedProducts: readonly SelectedProduct[]): CareItem[] {
  const careItems = selectedProducts.flatMap((item) =>
    item.composition
      ? item.composition.map((part) => toCareItem(part, part.count * item.count))
      : [toCareItem(item, Number(item.count) || 1)],
  )
  const mergedItems: CareItem[] = []
  for (const item of careItems) {
    const sameItem = mergedItems.find((one) => isSameItem(one, item))
    if (sameItem) sameItem.count += item.count
    else if (item.count > 0) mergedItems.push({ ...item })
  }
  return mergedItems
}
