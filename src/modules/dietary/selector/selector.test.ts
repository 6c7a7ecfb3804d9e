import { expect, it } from 'vitest'
import { filterProducts, type Product, parseProductDescription as read } from './catalogue'
import { changePartCount, createPackage, getPackageParts, isPackage, toPart } from './packages'
import { addProduct, decrementProduct, toStoredProducts } from './selection'

const product = (id: number, content: string, description = ''): Product => ({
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
const [tea, rice, both] = [
  product(1, '决明子茶'),
  product(2, '薏米粉 A'),
  product(3, '决明子茶x2+薏米粉 A+无名'),
]
const products = [tea!, rice!, both!]

it('reads a package by its name, changes it, and stores its parts together with what was chosen alone', () => {
  const parts = getPackageParts(both!, products)
  expect(parts.map(({ id, count }) => [id, count])).toEqual([
    [1, 2],
    [2, 1],
    [undefined, 1],
  ])
  const without = changePartCount(changePartCount(parts, '薏米粉 A', 1), '无名', -1)
  // It can be brought back.
  expect(without.map(({ count }) => count)).toEqual([2, 2, 0])
  const own = createPackage(without, both!)
  expect(own.content).toBe('决明子茶x2+薏米粉 Ax2')
  const chosen = addProduct(addProduct(addProduct([], tea!), own), own)
  expect(toStoredProducts(chosen).map(({ id, count }) => [id, count])).toEqual([
    [1, 5],
    [2, 4],
  ])
  expect(decrementProduct(decrementProduct(chosen, own), own)[1]?.count).toBe(1)
})

it('lets two of one product be a package of the doctor’s own', () =>
  expect(isPackage(createPackage([{ ...toPart(tea!), count: 2 }], {}))).toBe(true))

it('keeps parts without a number apart by their names', () => {
  const parts = [
    { name: '甲', count: 1 },
    { name: '乙', count: 2 },
  ]
  expect(
    toStoredProducts([{ ...createPackage(parts, {}), count: 2 }]).map(({ name, count }) => [name, count]),
  ).toEqual([
    ['甲', 2],
    ['乙', 4],
  ])
})

it.each([
  [
    '<p>症状</p><p>头晕</p><p style="a">剂量 </p>\n<p>10<b>克</b></p>',
    { symptom: '头晕', dose: '10克', times: '', memo: expect.any(String) },
  ],
  ['<p>次症</p><p>无其他症状</p><p>备注</p><p>温服</p>', { symptom: '', dose: '', times: '', memo: '温服' }],
  ['<div>健脾&nbsp;<b>祛湿</b></div>', { symptom: '', dose: '', times: '', memo: '健脾 祛湿' }],
  ['', { symptom: '', dose: '', times: '', memo: '' }],
])('understands a description like %s', (html, told) => expect(read(product(1, 'x', html))).toEqual(told))

it('finds products by any of their words, whatever the case', () =>
  expect(filterProducts(products, { keyword: ' 粉 a', type: '高血压', name: '' })).toEqual([rice, both]))
