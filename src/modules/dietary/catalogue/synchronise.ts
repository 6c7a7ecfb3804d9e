/**
 * Takes over the platform's categories and products. A refusal or an answer that makes no sense leaves the catalogue as
 * it is: doctors advise from it without a network.
 */
import type { KvoReply } from '@/api/dietary-platform'
import { toRecords, toText, uniqueBy } from '@/common/values'
import { inBatches } from '@/database/batches'
import { runInTransaction } from '@/database/write-queue'
import {
  getTcmCategoryList,
  getTcmProductList,
  type PlatformCategory,
  type PlatformProduct,
} from '../platform'

const ROOT = '随访药食同源'
const AT_ONCE = 50

function accepted<Data>({ status, msg, data }: KvoReply<Data>): Data {
  if (status !== 200) throw new Error(msg || `药食同源平台拒绝了请求（${status}）`)
  return data
}

async function fetchCategories(): Promise<PlatformCategory[]> {
  const categories = accepted(await getTcmCategoryList())
  if (!Array.isArray(categories)) throw new Error('分类数据格式错误')
  return toRecords(categories)
}

const rootOf = (categories: readonly PlatformCategory[]) =>
  categories.find(({ cate_name }) => cate_name === ROOT)

const toCategory = (category: PlatformCategory, diseaseType: string, diseaseName: string) => ({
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

/** Without a number nothing can be ordered. */
const numbered = <Row extends { id: number }>(rows: readonly Row[]): Row[] =>
  uniqueBy(
    rows.filter(({ id }) => Number.isSafeInteger(id)),
    ({ id }) => id,
  )

/** Below the root stand types of diseases, and below those the diseases. Answers how many there are. */
export async function syncTcmCategories(): Promise<number> {
  const categories = await fetchCategories()
  const root = rootOf(categories)
  if (!root) return 0
  const types = categories.filter(({ pid }) => pid === root.id)
  const rows = numbered([
    ...types.map((type) => toCategory(type, type.cate_name, '全部')),
    ...types.flatMap((type) =>
      categories
        .filter(({ pid }) => pid === type.id)
        .map((disease) => toCategory(disease, type.cate_name, disease.cate_name)),
    ),
  ])
  // Nobody advises from an empty catalogue.
  if (!rows.length) throw new Error('平台没有返回分类，继续使用原有目录')
  await runInTransaction(async (tx) => {
    await tx.delModel('tcm_category')
    await tx.addModel('tcm_category', rows)
  })
  return rows.length
}

const toProduct = (product: PlatformProduct) => ({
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

export type Progress = (current: number, total: number, phase: 'init' | 'fetching' | 'inserting') => void

/** Answers how many products there are. */
export async function syncTcmProducts(progress: Progress = () => {}): Promise<number> {
  progress(0, 0, 'init')
  const root = rootOf(await fetchCategories())
  if (!root) throw new Error('未找到根分类')
  const data = accepted(await getTcmProductList({ cate_id: root.id }))
  const list = toRecords<PlatformProduct>(data?.list)
  const rows = numbered(list.map(toProduct))
  if (!rows.length) throw new Error('平台没有返回商品，继续使用原有目录')
  progress(list.length, Number(data?.count) || list.length, 'fetching')
  await runInTransaction(async (tx) => {
    await tx.delModel('tcm_product')
    let written = 0
    for await (const batch of inBatches(rows, AT_ONCE)) {
      await tx.addModel('tcm_product', batch)
      written += batch.length
      progress(written, rows.length, 'inserting')
    }
  })
  return rows.length
}
