/** Reads the products that doctors can recommend, and searches them. */
import { toText } from '@/common/values'
import { sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { findValueAfterLabel, htmlToText } from '@/visits/form/dietary/catalogue'

export interface PackagePart {
  name: string
  /** Undefined if no product has this name. */
  id?: number | string
  unique_code?: string
  diseaseType?: string
  diseaseName?: string
  memo?: string
  count: number
}

export interface Product {
  id: number | string
  unique_code: string
  cate_name: string
  diseaseType: string
  diseaseName: string
  /** The name. A package has the names of its parts, joined by "+". */
  content: string
  image: string
  description: string
  /** The text to search, in lower case. */
  words: string
  /** The parts of a package that the doctor has created or edited on this page. */
  composition?: readonly PackagePart[]
}

export const ALL_OPTION = '全部'
const UNCATEGORIZED_TYPE = '未分类'

type CatalogueRow = Pick<
  TableRow<'tcm_product'>,
  'id' | 'store_name' | 'description' | 'image' | 'unique_code' | 'cate_name'
> &
  Pick<TableRow<'tcm_category'>, 'diseaseType' | 'diseaseName'>

function toProduct({
  id,
  store_name,
  description,
  image,
  unique_code,
  cate_name,
  ...disease
}: CatalogueRow): Product {
  const descriptionHtml = toText(description)
  const diseaseType = disease.diseaseType || UNCATEGORIZED_TYPE
  const diseaseName =
    (descriptionHtml && findValueAfterLabel('疾病名称', descriptionHtml)) || toText(disease.diseaseName)
  const searchableNames = [diseaseType, disease.diseaseName, diseaseName, store_name]
  const searchableText = [...searchableNames, htmlToText(descriptionHtml, ' '), id].join(' ').toLowerCase()
  return {
    id: id ?? '',
    unique_code: toText(unique_code),
    cate_name: toText(cate_name),
    diseaseType,
    diseaseName,
    content: toText(store_name),
    image: toText(image),
    description: descriptionHtml,
    words: searchableText,
  }
}

export async function readCatalogue(): Promise<Product[]> {
  const rows = await sqlModel<CatalogueRow>(
    `SELECT product.id, store_name, description, image, unique_code, product.cate_name, diseaseType, diseaseName
     FROM tcm_product AS product LEFT JOIN tcm_category AS category ON cate_id = category.id`,
  )
  return rows.map(toProduct)
}

/**
 * Returns the details from a product's HTML description. Products of a stored follow-up have no description, only a
 * memo.
 */
export function parseProductDescription({ description, memo }: { description?: string; memo?: string }) {
  const descriptionHtml = toText(description)
  const findValue = (label: string) => (descriptionHtml ? findValueAfterLabel(label, descriptionHtml) : '')
  return {
    symptom: findValue('症状'),
    dose: findValue('剂量'),
    times: findValue('次数'),
    memo:
      toText(memo) || findValue('备注') || (findValue('疾病名称') ? '' : htmlToText(descriptionHtml, ' ')),
  }
}

/** Returns the disease types with the names of their diseases. */
export function getCategoryTree(products: readonly Product[]): { type: string; names: string[] }[] {
  const namesByType = new Map<string, Set<string>>()
  for (const { diseaseType, diseaseName } of products) {
    const diseaseNames = namesByType.get(diseaseType) ?? new Set()
    if (diseaseName && diseaseName !== ALL_OPTION) diseaseNames.add(diseaseName)
    namesByType.set(diseaseType, diseaseNames)
  }
  return [...namesByType]
    .map(([type, names]) => ({ type, names: [...names].sort() }))
    .sort((one, other) => one.type.localeCompare(other.type, 'zh'))
}

export interface ProductFilter {
  keyword: string
  type: string
  name: string
}

export const filterProducts = (
  products: readonly Product[],
  { keyword, type, name }: ProductFilter,
): Product[] => {
  const searchText = keyword.trim().toLowerCase()
  return products.filter(
    (product) =>
      (!type || product.diseaseType === type) &&
      (!name || product.diseaseName === name) &&
      (!searchText || product.words.includes(searchText)),
  )
}
