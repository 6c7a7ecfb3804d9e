/**
 * Simulates the platform that sells food and medicine, with its odd product descriptions and expiring tokens. GET
 * /__records?kind=order returns the orders.
 */
import { createDecipheriv, randomBytes } from 'node:crypto'
import { DIETARY_CREDENTIALS } from './data/settings'
import type { SampleRecords } from './records'
import type { ApiRequest } from './requests'
import type { JsonRecord } from './values'
import { toRecord, toRecords, toText } from './values'

const TOKEN_LIFETIME_SECONDS = 3600
const ROOT_CATEGORY = { id: 100, cate_name: '随访药食同源', pid: 0 }

const SYNDROMES_BY_DISEASE: Record<string, string[]> = {
  高血压: ['肝火亢盛', '痰湿壅盛'],
  糖尿病: ['阴虚热盛', '气阴两虚'],
  慢阻肺: ['肺气虚'],
}

const categories = [
  ROOT_CATEGORY,
  ...Object.entries(SYNDROMES_BY_DISEASE).flatMap(([disease, syndromes], i) => [
    { id: 110 + i * 10, cate_name: disease, pid: ROOT_CATEGORY.id },
    ...syndromes.map((syndrome, k) => ({ id: 111 + i * 10 + k, cate_name: syndrome, pid: 110 + i * 10 })),
  ]),
].map((category) => ({
  pic: '',
  big_pic: '',
  sort: 0,
  is_show: 1,
  add_time: '2026-01-05 08:00:00',
  ...category,
}))

const createStyledDescription = (fields: Record<string, string>) =>
  Object.entries(fields)
    .map(([label, value]) => `<p style="margin:0"><strong>${label}</strong></p><p>${value}</p>`)
    .join('\n')

const createPlainDescription = (fields: Record<string, string>) =>
  Object.entries(fields)
    .map(([label, value]) => `<p>${label}</p><p>${value}</p>`)
    .join('')

// biome-ignore format: a table reads best with a line for each product
const PRODUCT_DEFINITIONS: [name: string, category: number, price: unknown, description: string, image?: string][] = [
  ['决明子茶', 111, '28.50', createPlainDescription({ 疾病名称: '肝火亢盛', 症状: '头晕头胀', 剂量: '一次10克', 次数: '每日2次', 备注: '沸水冲泡' })],
  ['菊花枸杞茶', 111, 19.9, createStyledDescription({ 疾病名称: '肝火亢盛', 剂量: '一次6克', 次数: '每日1次' })],
  ['茯苓薏米粉', 112, undefined, '<div>健脾祛湿&nbsp;<b>每日一包</b></div>', 'http://pictures.invalid/missing.jpg'],
  ['山楂荷叶茶', 112, 'abc', ''],
  ['决明子茶+山楂荷叶茶', 112, 45, createPlainDescription({ 疾病名称: '痰湿壅盛', 剂量: '各一包', 次数: '每日1次' })],
  ['山药薏米粥', 121, 32, createPlainDescription({ 疾病名称: '阴虚热盛', 症状: '口渴多饮', 剂量: '60克', 次数: '每日1次' })],
  ['黄芪麦冬茶', 122, 36, '<p>益气养阴</p>'],
  ['百合杏仁羹', 131, 22, createPlainDescription({ 疾病名称: '肺气虚', 症状: '咳嗽痰多', 备注: '小火炖煮' })],
]

const products = PRODUCT_DEFINITIONS.map(([store_name, cate_id, price, description, image = ''], i) => ({
  id: 501 + i,
  store_name,
  cate_id: i % 2 ? cate_id : String(cate_id),
  price,
  stock: 99,
  image,
  description,
  cate_name: categories.find(({ id }) => id === cate_id)?.cate_name,
  is_show: 1,
  add_time: 1_767_571_200,
  unique: `u${501 + i}`,
}))

const doctors = [
  {
    doctor_id: 31,
    uid: 9031,
    real_name: '周明慧',
    phone: '13800000031',
    work_time: '8:00-17:00',
    doctor_status_text: '坐诊中',
  },
  { doctor_id: 32, uid: 9032, nickname: '老王', doctor_status_text: '休息' },
]

const toList = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

const createReply = (data: unknown) => ({ status: 200, msg: 'ok', data })
const createErrorReply = (status: number, msg: string) => ({ status, msg, data: null })

/** Decrypts a value in a villager's order. The key consists of the token's last 32 characters. */
function decrypt(value: unknown, token: string): string {
  if (!toText(value)) return ''
  const key = token.slice(-32).padStart(32, '0')
  const decipher = createDecipheriv('aes-256-cbc', key, key.slice(0, 16))
  return decipher.update(toText(value), 'base64', 'utf8') + decipher.final('utf8')
}

export class DietaryPlatform {
  private readonly tokens = new Map<string, number>()
  private lastOrder = 0

  constructor(private readonly records: () => SampleRecords) {}

  private login({ appid, appsecret }: JsonRecord) {
    if (appid !== DIETARY_CREDENTIALS.appid || appsecret !== DIETARY_CREDENTIALS.appsecret)
      return createErrorReply(401, '应用编号或密钥不正确')
    const token = randomBytes(24).toString('hex')
    const exp_time = Math.floor(Date.now() / 1000) + TOKEN_LIFETIME_SECONDS
    this.tokens.set(token, exp_time)
    return createReply({ token, exp_time })
  }

  private order(platformType: '1' | '2', doctor: unknown, cart: unknown, buyer: JsonRecord) {
    const order_id = `cp${Date.now()}${String(++this.lastOrder).padStart(4, '0')}`
    const orderedItems = toRecords(cart).map(({ product_id, num }) => {
      const { image, store_name, price } = products.find(({ id }) => String(id) === toText(product_id)) ?? {}
      return { image, store_name, price: Number(price) || 0, cart_num: Number(num) }
    })
    const total_price = orderedItems.reduce((sum, { price, cart_num }) => sum + price * cart_num, 0)
    const order = {
      order_id,
      doctor,
      platformType,
      status_name: '待付款',
      status: 0,
      paid: 0,
      pay_price: 0,
      total_price,
      total_num: orderedItems.reduce((sum, { cart_num }) => sum + cart_num, 0),
      items: orderedItems,
      pay_type_name: '微信支付',
      add_time: Math.floor(Date.now() / 1000),
      ...buyer,
    }
    this.records().put('order', order_id, toText(buyer.certNumId), order)
    return order
  }

  private batch(platformType: '1' | '2', { batches }: JsonRecord, token: string) {
    return createReply(
      toRecords(batches).map(({ doctor_ids, villager_list, cart, marks }) => {
        const buyers =
          platformType === '1'
            ? toList(doctor_ids).map((doctor, i) => ({
                doctor,
                buyer: { mark: toList(marks)[i] },
              }))
            : toRecords(villager_list).map(({ userInfo }) => ({
                doctor: toRecord(userInfo).doctor_id,
                buyer: {
                  real_name: decrypt(toRecord(userInfo).real_name, token),
                  certNumId: decrypt(toRecord(userInfo).card_id, token),
                },
              }))
        const placedOrders = buyers.map(
          ({ doctor, buyer }) => [toText(doctor), this.order(platformType, doctor, cart, buyer)] as const,
        )
        return {
          order_ids: Object.fromEntries(placedOrders.map(([doctor, { order_id }]) => [doctor, order_id])),
          order_infos: Object.fromEntries(placedOrders),
        }
      }),
    )
  }

  answer({ method, path, body }: ApiRequest, headers: { authorization: string; platformType: string }) {
    if (path === 'get_token') return this.login(body)
    const token = headers.authorization.replace(/^Bearer /, '')
    if ((this.tokens.get(token) ?? 0) < Date.now() / 1000) return createErrorReply(410003, '登录已过期')
    if (path === 'category/list') return createReply(categories)
    if (path === 'product/list') return createReply({ list: products, count: products.length })
    if (path === 'user/list') return createReply({ list: doctors })
    if (method === 'PUT' && path === 'order/batch_create_order_by_doctor') return this.batch('1', body, token)
    if (method === 'PUT' && path === 'order/batch_create_order_by_villager')
      return this.batch('2', body, token)
    const order = this.records().get('order', path.replace('order/', ''))?.read()
    return order && order.platformType === headers.platformType
      ? createReply(order)
      : createErrorReply(404, '订单不存在')
  }
}
