/*
 * Tests the product selector without a page or database: reading and editing packages, counting
 * selected products, converting them for storage, parsing descriptions and searching. The products
 * below are shared by several tests, which is possible because the functions return new lists
 * instead of changing their input.
 */
import { expect, it } from 'vitest'
import { filterProducts, type Product, parseProductDescription } from './catalogue'
import { changePartCount, createPackage, getPackageParts, isPackage, toPackagePart } from './packages'
import { addProduct, decrementProduct, toStoredProducts } from './selection'

const createProduct = (id: number, content: string, description = ''): Product => ({
  id,
  content,
  description,
  unique_code: `u${id}`,
  cate_name: '',
  diseaseType: '高血压',
  diseaseName: '',
  image: '',
  words: content.toLowerCase(),
})
/**
 * The package's name lists two teas, one rice powder whose own name contains a space, and a part
 * that matches no product.
 */
const [tea, rice, teaAndRice] = [
  createProduct(1, '决明子茶'),
  createProduct(2, '薏米粉 A'),
  createProduct(3, '决明子茶x2+薏米粉 A+无名'),
]
const products = [tea!, rice!, teaAndRice!]

it('merges the products of an edited package with the same products outside the package', () => {
  const parts = getPackageParts(teaAndRice!, products)
  expect(parts.map(({ id, count }) => [id, count])).toEqual([
    [1, 2],
    [2, 1],
    [undefined, 1],
  ])
  // The rice powder goes from 1 to 2, and the unknown part from 1 to 0.
  const editedParts = changePartCount(changePartCount(parts, '薏米粉 A', 1), '无名', -1)
  // The removed part stays, so that the doctor can add it again.
  expect(editedParts.map(({ count }) => count)).toEqual([2, 2, 0])
  const customPackage = createPackage(editedParts, teaAndRice!)
  expect(customPackage.content).toBe('决明子茶x2+薏米粉 Ax2')
  // Adding the same package twice gives one entry with the count 2, beside the single tea.
  const selectedProducts = addProduct(addProduct(addProduct([], tea!), customPackage), customPackage)
  // Tea: 1 alone plus 2 in each of 2 packages makes 5. Rice powder: 2 in each of 2 packages makes
  // 4.
  expect(toStoredProducts(selectedProducts).map(({ id, count }) => [id, count])).toEqual([
    [1, 5],
    [2, 4],
  ])
  // The count goes from 2 to 1, and the second call leaves it there.
  expect(decrementProduct(decrementProduct(selectedProducts, customPackage), customPackage)[1]?.count).toBe(1)
})

// Without an original, names are repeated instead of counted: "决明子茶+决明子茶", not "决明子茶x2", which has
// no "+".
it('recognises a package that contains one product twice', () =>
  expect(isPackage(createPackage([{ ...toPackagePart(tea!), count: 2 }], {}))).toBe(true))

it('distinguishes products without an ID by their names', () => {
  const parts = [
    { name: '甲', count: 1 },
    { name: '乙', count: 2 },
  ]
  // The package's count multiplies its parts: 1 × 2 and 2 × 2. If the missing IDs counted as
  // equal, both would merge into one item with 6.
  expect(
    toStoredProducts([{ ...createPackage(parts, {}), count: 2 }]).map(({ name, count }) => [name, count]),
  ).toEqual([
    ['甲', 2],
    ['乙', 4],
  ])
})

// The second case has "症状" only inside a longer phrase, which must not count as the label. The
// third has no labels, so its whole text becomes the memo.
it.each([
  [
    '<p>症状</p><p>头晕</p><p style="a">剂量 </p>\n<p>10<b>克</b></p>',
    { symptom: '头晕', dose: '10克', times: '', memo: expect.any(String) },
  ],
  ['<p>次症</p><p>无其他症状</p><p>备注</p><p>温服</p>', { symptom: '', dose: '', times: '', memo: '温服' }],
  ['<div>健脾&nbsp;<b>祛湿</b></div>', { symptom: '', dose: '', times: '', memo: '健脾 祛湿' }],
  ['', { symptom: '', dose: '', times: '', memo: '' }],
])('reads symptom, dose and notes from the product description "%s"', (html, details) =>
  expect(parseProductDescription(createProduct(1, 'x', html))).toEqual(details),
)

// The keyword is trimmed and put in lower case, so " 粉 a" finds "薏米粉 A", also within the package's
// name. The empty disease name filters nothing.
it('searches the products’ texts regardless of case', () =>
  expect(filterProducts(products, { keyword: ' 粉 a', type: '高血压', name: '' })).toEqual([
    rice,
    teaAndRice,
  ]))
