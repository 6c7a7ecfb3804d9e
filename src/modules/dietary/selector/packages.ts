/** Packages combine several products. The platform sells some. Doctors can edit these or create custom ones. */
import { generateLocalRowId } from '@/common/row-ids'
import { toText } from '@/common/values'
import { type PackagePart, type Product, parseProductDescription } from './catalogue'

export const isPackage = ({ content }: Pick<Product, 'content'>): boolean => content.includes('+')

const CUSTOM_PACKAGE_ID_PREFIX = 'custom_'
export const isCustomPackage = (id: unknown): boolean => toText(id).startsWith(CUSTOM_PACKAGE_ID_PREFIX)

export const toPackagePart = (product: Product): PackagePart => {
  const { id, content, unique_code, diseaseType, diseaseName } = product
  const { memo } = parseProductDescription(product)
  return { name: content, id, unique_code, diseaseType, diseaseName, memo, count: 1 }
}

/**
 * Keeps parts with the count 0, so that the doctor can add them again: the search doesn't find those that aren't sold
 * separately.
 */
export const changePartCount = (
  parts: readonly PackagePart[],
  name: string,
  difference: 1 | -1,
): PackagePart[] =>
  parts.map((part) => (part.name === name ? { ...part, count: Math.max(0, part.count + difference) } : part))

/** Reads unedited parts from the package's name: "决明子茶x2+山楂荷叶茶" contains two of the first product. */
export function getPackageParts(
  { content, composition }: Product,
  products: readonly Product[],
): PackagePart[] {
  if (composition) return composition.map((part) => ({ ...part }))
  const productsByName = new Map(products.map((product) => [product.content, product]))
  const partsByName = new Map<string, PackagePart>()
  for (const partText of content.split('+').map((name) => name.trim())) {
    const [, partName = partText, countText = '1'] = productsByName.has(partText)
      ? []
      : (/^(.+?)x(\d+)$/.exec(partText) ?? [])
    const product = productsByName.get(partName)
    const count = (partsByName.get(partName)?.count ?? 0) + Number(countText)
    partsByName.set(partName, { ...(product ? toPackagePart(product) : { name: partName }), count })
  }
  return [...partsByName.values()]
}

const joinNamesWithCounts = (parts: readonly PackagePart[]): string =>
  parts.map(({ name, count }) => (count > 1 ? `${name}x${count}` : name)).join('+')

/** Repeats each name by its count, so that even two pieces of one product contain a "+" and count as a package. */
const joinRepeatedNames = (parts: readonly PackagePart[]): string =>
  parts.flatMap(({ name, count }) => Array<string>(count).fill(name)).join('+')

/**
 * Creates a custom package, or an edited copy of `original`. It only exists until the form is closed, because
 * records store just its parts.
 */
export function createPackage(editedParts: readonly PackagePart[], original: Partial<Product>): Product {
  const parts = editedParts.filter(({ count }) => count > 0)
  const content = original.id ? joinNamesWithCounts(parts) : joinRepeatedNames(parts)
  return {
    unique_code: '',
    cate_name: '',
    diseaseType: '自建',
    diseaseName: '',
    image: '',
    description: '',
    ...original,
    id: `${CUSTOM_PACKAGE_ID_PREFIX}${generateLocalRowId()}`,
    content,
    words: `${original.words ?? original.cate_name ?? ''} ${content}`.toLowerCase(),
    composition: parts,
  }
}
