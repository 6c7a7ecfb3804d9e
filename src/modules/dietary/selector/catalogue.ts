/** What can be recommended: the platform's products, with what their descriptions say. */
import { toText } from '@/common/values'
import { sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { findValueAfterLabel, plainText } from '@/visits/form/dietary/catalogue'

/** Of a package. */
export interface PackagePart {
  name: string
  /** None for a part that no product is named after. */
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
  /** Its name. A package is named after its parts, joined by "+". */
  content: string
  image: string
  description: string
  /** Everything by which it can be found, in small letters. */
  words: string
  /** Of a package that a doctor has put together here. */
  composition?: readonly PackagePart[]
}

export const ALL_TYPES = '全部'
const NO_TYPE = '未分类'

type Row = Pick<
  TableRow<'tcm_product'>,
  'id' | 'store_name' | 'description' | 'image' | 'unique_code' | 'cate_name'
> &
  Pick<TableRow<'tcm_category'>, 'diseaseType' | 'diseaseName'>

function toProduct({ id, store_name, description, image, unique_code, cate_name, ...disease }: Row): Product {
  const html = toText(description)
  const diseaseType = disease.diseaseType || NO_TYPE
  const diseaseName = (html && findValueAfterLabel('疾病名称', html)) || toText(disease.diseaseName)
  const named = [diseaseType, disease.diseaseName, diseaseName, store_name]
  const words = [...named, plainText(html, ' '), id].join(' ').toLowerCase()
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
  const rows = await sqlModel<Row>(
    `SELECT product.id, store_name, description, image, unique_code, product.cate_name, diseaseType, diseaseName
     FROM tcm_product AS product LEFT JOIN tcm_category AS category ON cate_id = category.id`,
  )
  return rows.map(toProduct)
}

/** What its description says, for the one that the doctor looks at. A stored one has its memo alone. */
export function parseProductDescription({ description, memo }: { description?: string; memo?: string }) {
  const html = toText(description)
  const value = (label: string) => (html ? findValueAfterLabel(label, html) : '')
  return {
    symptom: value('症状'),
    dose: value('剂量'),
    times: value('次数'),
    memo: toText(memo) || value('备注') || (value('疾病名称') ? '' : plainText(html, ' ')),
  }
}

/** The types of diseases, and the diseases of each. */
export function categoryTree(products: readonly Product[]): { type: string; names: string[] }[] {
  const types = new Map<string, Set<string>>()
  for (const { diseaseType, diseaseName } of products) {
    const names = types.get(diseaseType) ?? new Set()
    if (diseaseName && diseaseName !== ALL_TYPES) names.add(diseaseName)
    types.set(diseaseType, names)
  }
  return [...types]
    .map(([type, names]) => ({ type, names: [...names].sort() }))
    .sort((one, other) => one.type.localeCompare(other.type, 'zh'))
}

export interface Wanted {
  keyword: string
  type: string
  name: string
}

export const filterProducts = (products: readonly Product[], { keyword, type, name }: Wanted): Product[] => {
  const word = keyword.trim().toLowerCase()
  return products.filter(
    (product) =>
      (!type || product.diseaseType === type) &&
      (!name || product.diseaseName === name) &&
      (!word || product.words.includes(word)),
  )
}
