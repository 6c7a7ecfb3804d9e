/** Reads the foods that a doctor can recommend from the downloaded catalogue. */
import { sqlModel } from '@/database/connection'
import { type OptionItem, partten } from '@/dictionary'
import type { DietaryAdvice, DietaryFood } from '@/dictionary/tables/dietary-advice'

export interface CatalogueFood extends DietaryFood {
  /** Undefined for the built-in recommendations. */
  id?: number
}

export interface DietaryGroup extends DietaryAdvice {
  foods: CatalogueFood[]
}

interface CatalogueProduct {
  id: number
  store_name: string
  description: string | null
  diseaseType: string
}

type UnitOptions = readonly OptionItem[]

export const htmlToText = (html: string, betweenTags = '') =>
  html
    .replace(/<[^>]*>/g, betweenTags)
    .replace(/(?:\s|&nbsp;)+/g, ' ')
    .trim()

/**
 * Returns the value of a label in a food's description. That is HTML: a paragraph with the bold label, followed by a
 * paragraph with the value.
 */
export function findValueAfterLabel(label: string, html: string): string {
  const [, value = ''] =
    new RegExp(`>\\s*${label}\\s*(?:</\\w+>\\s*)+<p[^>]*>(.*?)</p>`, 'is').exec(html) ?? []
  return htmlToText(value)
}

/** Returns the code of the unit with this name, or with a similar one. */
export function mapUnit(name: string, units: UnitOptions): string {
  if (!name) return ''
  const unit =
    units.find(({ text }) => text === name) ??
    units.find(({ text }) => text && (text.includes(name) || name.includes(text)))
  return unit?.value ?? ''
}

/** Matches a single amount with a single unit, such as "每次10克". A text with a second amount doesn't match. */
const AMOUNT_PATTERN =
  /^(?:一次|每次)?各?\s*(\d+(?:\.\d+)?)\s*((?![次日天])\p{L}{0,2}?)\s*(?:\/次|每次)?(?:[，,；;。（(][^\d一二两三四五六七八九十半]*)?$/u

/** Splits "一次10克" into 10 and the code of 克. The default unit is 克, and an unknown unit stays empty. */
export function parseDosage(dosage: string, units: UnitOptions): Pick<DietaryFood, 'amount' | 'unit'> {
  const [, amount = '', unit] = AMOUNT_PATTERN.exec(dosage) ?? []
  return { amount, unit: mapUnit(unit || '克', units) }
}

function toFood({ id, store_name, description }: CatalogueProduct, units: UnitOptions): CatalogueFood {
  const html = description ?? ''
  return {
    id,
    foodName: store_name,
    frequency: findValueAfterLabel('次数', html) || '每日',
    ...parseDosage(findValueAfterLabel('剂量', html), units),
    description: findValueAfterLabel('疾病名称', html) || htmlToText(html, ' '),
  }
}

function groupByDisease(products: CatalogueProduct[], units: UnitOptions): DietaryGroup[] {
  const groups: Record<string, DietaryGroup> = {}
  for (const product of products) {
    const { diseaseType } = product
    groups[diseaseType] ??= { value: diseaseType, text: diseaseType, foods: [] }
    groups[diseaseType].foods.push(toFood(product, units))
  }
  return Object.values(groups)
}

/** Returns foods grouped by disease. Without a catalogue, returns the built-in recommendations. */
export async function getDietaryConfig(units: UnitOptions): Promise<DietaryGroup[]> {
  try {
    const products = await sqlModel<CatalogueProduct>(
      `SELECT product.id, store_name, description, diseaseType
         FROM tcm_product product JOIN tcm_category category ON cate_id = category.id
        WHERE diseaseType IS NOT NULL`,
    )
    if (products.length) return groupByDisease(products, units)
  } catch (error) {
    console.warn('药食同源目录读取失败，使用内置建议', error)
  }
  return partten.dietaryConfig
}
