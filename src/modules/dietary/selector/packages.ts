/** Packages of several products. The platform sells some; a doctor can change them, or put new ones together. */
import { generateLocalRowId } from '@/common/row-id'
import { toText } from '@/common/values'
import { type PackagePart, type Product, parseProductDescription } from './catalogue'

export const isPackage = ({ content }: Pick<Product, 'content'>): boolean => content.includes('+')

const OWN = 'custom_'
export const isOwnPackage = (id: unknown): boolean => toText(id).startsWith(OWN)

export const toPart = (product: Product): PackagePart => {
  const { id, content, unique_code, diseaseType, diseaseName } = product
  const { memo } = parseProductDescription(product)
  return { name: content, id, unique_code, diseaseType, diseaseName, memo, count: 1 }
}

/**
 * With one more of a part, or one less. A part at 0 stays in sight: one that the platform doesn't sell alone could not be
 * found again.
 */
export const changePartCount = (
  parts: readonly PackagePart[],
  name: string,
  difference: 1 | -1,
): PackagePart[] =>
  parts.map((part) => (part.name === name ? { ...part, count: Math.max(0, part.count + difference) } : part))

/** "决明子茶x2+山楂荷叶茶" has two of the first. */
export function getPackageParts(
  { content, composition }: Product,
  products: readonly Product[],
): PackagePart[] {
  if (composition) return composition.map((part) => ({ ...part }))
  const named = new Map(products.map((product) => [product.content, product]))
  const parts = new Map<string, PackagePart>()
  for (const written of content.split('+').map((name) => name.trim())) {
    const [, shortName = written, times = '1'] = named.has(written)
      ? []
      : (/^(.+?)x(\d+)$/.exec(written) ?? [])
    const product = named.get(shortName)
    const count = (parts.get(shortName)?.count ?? 0) + Number(times)
    parts.set(shortName, { ...(product ? toPart(product) : { name: shortName }), count })
  }
  return [...parts.values()]
}

const withCounts = (parts: readonly PackagePart[]): string =>
  parts.map(({ name, count }) => (count > 1 ? `${name}x${count}` : name)).join('+')

/** Two of one product are a package, too. */
const oneByOne = (parts: readonly PackagePart[]): string =>
  parts.flatMap(({ name, count }) => Array<string>(count).fill(name)).join('+')

/** A changed one, or one from nothing. It lives as long as the form: what is stored are its parts. */
export function createPackage(counted: readonly PackagePart[], from: Partial<Product>): Product {
  const parts = counted.filter(({ count }) => count > 0)
  const content = from.id ? withCounts(parts) : oneByOne(parts)
  return {
    unique_code: '',
    cate_name: '',
    diseaseType: '自建',
    diseaseName: '',
    image: '',
    description: '',
    ...from,
    id: `${OWN}${generateLocalRowId()}`,
    content,
    words: `${from.words ?? from.cate_name ?? ''} ${content}`.toLowerCase(),
    composition: parts,
  }
}
