/*
 * Tests the download of categories and products against a simulated platform and the app's
 * database. Before each test both downloads run once, so the tables hold a known catalogue. A test
 * then changes `replyData`, which the simulated platform reads at each request, downloads again
 * and compares the stored rows. The last test checks instead that reads work while the database is
 * opening.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { readVillageDoctors } from '../orders/doctors'
import { readCatalogue } from '../selector/catalogue'
import { syncTcmCategories, syncTcmProducts } from './synchronise'

/**
 * Its name must equal the root name that the download looks for, or no category is found below it.
 */
const ROOT_CATEGORY = { id: 1, cate_name: '随访药食同源', pid: 0 }
/**
 * Three levels: root, disease type and disease. The two lower ones become rows, while the root
 * itself isn't stored.
 */
const CATEGORIES = [
  ROOT_CATEGORY,
  { id: 2, cate_name: '高血压', pid: 1 },
  { id: 3, cate_name: '肝火亢盛', pid: 2 },
]

/** The data in the platform's replies. */
let replyData: Record<string, unknown>

beforeEach(async () => {
  setActivePinia(createPinia())
  // The handler reads `replyData` when a request arrives, so a test can change the replies without
  // installing the platform again.
  installTestPlatform(({ url }) => {
    const tokenData = url.includes('get_token') ? { token: 't', exp_time: 9e9 } : undefined
    const requestedData = url.includes('category') ? replyData.categories : replyData.products
    // The outer status belongs to the HTTP response and the inner one to the platform's own reply,
    // which the download checks.
    return { status: 200, data: { status: 200, data: tokenData ?? requestedData } }
  })
  await prepareDatabase()
  platform.storage.set('setOptions', { korvelSystemConfig: 'http://shop' })
  replyData = {
    categories: CATEGORIES,
    products: { list: [{ id: 5, store_name: '茶', cate_id: '3', price: '12.50' }] },
  }
  await syncTcmCategories()
  await syncTcmProducts()
})

const readCatalogueRows = async () => [
  await sqlModel('SELECT id, diseaseType, diseaseName FROM tcm_category ORDER BY id'),
  await sqlModel('SELECT id, store_name, cate_id, price FROM tcm_product ORDER BY id'),
]

it('skips products with an invalid or repeated ID', async () => {
  // Of six entries two remain. `null` and 'x' aren't records, 1e300 is an integer but too large to
  // be exact, and ID 7 appears twice. Its unusable price becomes 0.
  replyData.products = {
    list: [null, 'x', { id: 1e300 }, { id: 7, price: {}, stock: 'many', is_show: [] }, { id: 7 }, { id: 8 }],
  }
  expect(await syncTcmProducts()).toBe(2)
  expect((await readCatalogueRows())[1]).toMatchObject([{ id: 7, store_name: '', price: 0 }, { id: 8 }])
})

it.each([
  [undefined, undefined],
  ['<html>', '<html>'],
  [[ROOT_CATEGORY], { list: [] }],
  [[ROOT_CATEGORY, { ...CATEGORIES[1], id: 'two' }], { list: [{ id: 'five' }, null] }],
])(
  'keeps the stored catalogue if the platform sends the categories %j and the products %j',
  async (categories, products) => {
    // Read before the failing downloads, to show afterwards that neither of them deleted anything.
    const rowsBefore = await readCatalogueRows()
    replyData = { categories, products }
    await expect(syncTcmCategories()).rejects.toThrow(/分类/)
    // The product download fetches the categories too. They must be valid here, or it would fail
    // on them before it reached the products.
    replyData = { categories: CATEGORIES, products }
    await expect(syncTcmProducts()).rejects.toThrow('没有返回商品')
    expect(await readCatalogueRows()).toEqual(rowsBefore)
    expect(rowsBefore).toEqual([
      [
        { id: 2, diseaseType: '高血压', diseaseName: '全部' },
        { id: 3, diseaseType: '高血压', diseaseName: '肝火亢盛' },
      ],
      [{ id: 5, store_name: '茶', cate_id: 3, price: 12.5 }],
    ])
  },
)

it('lets a page read the catalogue while the database is still opening', async () => {
  installTestPlatform()
  // Not awaited yet, so that both reads start while the database is opening.
  const databasePreparation = prepareDatabase()
  expect(await Promise.all([readCatalogue(), readVillageDoctors()])).toEqual([[], []])
  await databasePreparation
})
