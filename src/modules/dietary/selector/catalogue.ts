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
  /** The text that is searched, in lower case. */
  words: string
  /** Set for a package that the doctor has created or edited here. */
  composition?: readonly PackagePart[]
}

export const ALL_TYPES = '全部'
const NO_TYPE = '未分类'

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
  const html = toText(description)
  const diseaseType = disease.diseaseType || NO_TYPE
  const diseaseName = (html && findValueAfterLabel('疾病名称', html)) || toText(disease.diseaseName)
  const searchableNames = [diseaseType, disease.diseaseName, diseaseName, store_name]
  const words = [...searchableNames, htmlToText(html, ' '), id].join(' ').toLowerCase()
  return {
    id: id ?? '',
    unique_code: toText(unique_code),
    cate_name: toText(cate_name),
    diseaseType,
    diseaseName,
    content: toText(store_name),
    image: toText(image),
    description: html,
    words,
  }
}

export async function readCatalogue(): Promise<Product[]> {
  const rows = await sqlModel<CatalogueRow>(
    `SELECT product.id, store_name, description, image, unique_code, product.cate_name, diseaseType, diseaseName
     FROM tcm_product AS product LEFT JOIN tcm_category AS category ON cate_id = category.id`,
  )
  return rows.map(toProduct)
}

/** Finds the details in the product's description. Stored products have only a memo. */
export function parseProductDescription({ description, memo }: { description?: string; memo?: string }) {
  const html = toText(description)
  const findValue = (label: string) => (html ? findValueAfterLabel(label, html) : '')
  return {
    symptom: findValue('症状'),
    dose: findValue('剂量'),
    times: findValue('次数'),
    memo: toText(memo) || findValue('备注') || (findValue('疾病名称') ? '' : htmlToText(html, ' ')),
  }
}

/** Groups the names of the diseases by their type. */
export function getCategoryTree(products: readonly Product[]): { type: string; names: string[] }[] {
  const namesByType = new Map<string, Set<string>>()
  for (const { diseaseType, diseaseName } of products) {
    const names = namesByType.get(diseaseType) ?? new Set()
    if (diseaseName && diseaseName !== ALL_TYPES) names.add(diseaseName)
    namesByType.set(diseaseType, names)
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
