/**
 * Downloads the platform's categories and products. If the platform refuses or sends invalid data, the stored catalogue
 * stays, because doctors need it offline.
 */
import type { DietaryPlatformReply } from '@/api/dietary-platform'
import { toRecords, toText, uniqueBy } from '@/common/values'
import { inBatches } from '@/database/batches'
import { runInTransaction } from '@/database/write-queue'
import {
  type DietaryPlatformCategory,
  type DietaryPlatformProduct,
  getTcmCategoryList,
  getTcmProductList,
} from '../platform'

/**
 * The platform's tree is entered by this name, not by an ID. Both downloads depend on an exact
 * match.
 */
const ROOT_CATEGORY_NAME = '随访药食同源'
const INSERT_BATCH_SIZE = 50

/**
 * Returns the data of a reply, or throws with the platform's message if its status isn't 200. The
 * data itself isn't checked, so callers must allow for a wrong shape.
 */
function unwrapReply<Data>({ status, msg, data }: DietaryPlatformReply<Data>): Data {
  if (status !== 200) throw new Error(msg || `药食同源平台拒绝了请求（${status}）`)
  return data
}

async function fetchCategories(): Promise<DietaryPlatformCategory[]> {
  const categories = unwrapReply(await getTcmCategoryList())
  // A reply with status 200 can still carry something else, such as the text of an HTML page.
  if (!Array.isArray(categories)) throw new Error('分类数据格式错误')
  return toRecords(categories)
}

const findRootCategory = (categories: readonly DietaryPlatformCategory[]) =>
  categories.find(({ cate_name }) => cate_name === ROOT_CATEGORY_NAME)

/**
 * The two disease columns are passed in because a category knows its parent only by `pid`. Missing
 * texts become empty and an unusable `sort` becomes 0.
 */
const toCategoryRow = (category: DietaryPlatformCategory, diseaseType: string, diseaseName: string) => ({
  id: category.id,
  cate_name: category.cate_name,
  pid: category.pid,
  pic: toText(category.pic),
  big_pic: toText(category.big_pic),
  sort: Number(category.sort) || 0,
  is_show: category.is_show ?? null,
  add_time: toText(category.add_time),
  diseaseType,
  diseaseName,
})

/** Omits rows with an invalid or repeated ID. */
const filterValidRows = <Row extends { id: number }>(rows: readonly Row[]): Row[] =>
  uniqueBy(
    rows.filter(({ id }) => Number.isSafeInteger(id)),
    ({ id }) => id,
  )

/**
 * Replaces the stored categories: the disease types, which are directly below the root category, and the diseases below
 * them. Returns the number of rows.
 */
export async function syncTcmCategories(): Promise<number> {
  // Everything is fetched and checked before the transaction starts, so a failure up to there
  // leaves the stored rows alone.
  const categories = await fetchCategories()
  const rootCategory = findRootCategory(categories)
  // Without the root category nothing is written and the count is 0. The product download throws
  // in the same case.
  if (!rootCategory) return 0
  const diseaseTypes = categories.filter(({ pid }) => pid === rootCategory.id)
  // With root 1, type 2 (高血压, `pid` 1) becomes the row 高血压/全部, and disease 3 (肝火亢盛, `pid` 2)
  // becomes 高血压/肝火亢盛. Categories deeper than that are left out.
  const rows = filterValidRows([
    ...diseaseTypes.map((type) => toCategoryRow(type, type.cate_name, '全部')),
    ...diseaseTypes.flatMap((type) =>
      categories
        .filter(({ pid }) => pid === type.id)
        .map((disease) => toCategoryRow(disease, type.cate_name, disease.cate_name)),
    ),
  ])
  // Must come before the deletion, or an empty or unusable reply would clear the catalogue.
  if (!rows.length) throw new Error('平台没有返回分类，继续使用原有目录')
  // Deleting and adding share one transaction, so that a failed insert doesn't leave the table
  // empty.
  await runInTransaction(async (tx) => {
    await tx.delModel('tcm_category')
    await tx.addModel('tcm_category', rows)
  })
  return rows.length
}

/**
 * Turns the platform's loosely typed values into column values: price '12.50' becomes 12.5 and
 * category '3' becomes 3. An unreadable price or stock becomes 0, an unreadable category null. The
 * ID is taken as it is, and `filterValidRows` checks it afterwards.
 */
const toProductRow = (product: DietaryPlatformProduct) => ({
  id: product.id,
  store_name: toText(product.store_name),
  cate_id: Number.parseInt(toText(product.cate_id), 10) || null,
  price: Number.parseFloat(toText(product.price)) || 0,
  stock: Number(product.stock) || 0,
  image: toText(product.image),
  description: toText(product.description),
  cate_name: toText(product.cate_name),
  is_show: product.is_show ?? null,
  add_time: product.add_time ?? null,
  unique_code: toText(product.unique),
})

/**
 * The total changes its meaning with the phase: 0 for 'init', the platform's count for 'fetching',
 * and the number of valid rows for 'inserting'. It can therefore shrink between phases.
 */
export type SyncProgressListener = (
  current: number,
  total: number,
  phase: 'init' | 'fetching' | 'inserting',
) => void

/** Replaces the stored products, and returns their number. */
export async function syncTcmProducts(onProgress: SyncProgressListener = () => {}): Promise<number> {
  onProgress(0, 0, 'init')
  // Fetched from the platform again, so this download doesn't depend on the stored categories.
  const rootCategory = findRootCategory(await fetchCategories())
  if (!rootCategory) throw new Error('未找到根分类')
  const data = unwrapReply(await getTcmProductList({ cate_id: rootCategory.id }))
  const products = toRecords<DietaryPlatformProduct>(data?.list)
  const rows = filterValidRows(products.map(toProductRow))
  if (!rows.length) throw new Error('平台没有返回商品，继续使用原有目录')
  // Falls back to the number received if the platform's count is missing, zero or not a number.
  onProgress(products.length, Number(data?.count) || products.length, 'fetching')
  await runInTransaction(async (tx) => {
    await tx.delModel('tcm_product')
    let writtenCount = 0
    // With 120 rows, the batches hold 50, 50 and 20, and the progress reads 50, 100 and 120. The
    // listener runs inside the transaction, so an error that it throws fails the replacement.
    for await (const batch of inBatches(rows, INSERT_BATCH_SIZE)) {
      await tx.addModel('tcm_product', batch)
      writtenCount += batch.length
      onProgress(writtenCount, rows.length, 'inserting')
    }
  })
  return rows.length
}
