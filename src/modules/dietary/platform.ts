/** What the dietary platform can be asked and told. Success is the status 200. */
import { type KvoReply, kvoRequest } from '@/api/dietary-platform'
import type { Villager } from '@/api/villager-data'
import { toText } from '@/common/values'

export interface PlatformCategory {
  id: number
  cate_name: string
  pid: number
  pic?: string
  big_pic?: string
  sort?: number
  is_show?: number
  add_time?: string
}

export interface PlatformProduct {
  id: number
  store_name: string
  cate_id?: number | string
  price?: number | string
  stock?: number
  image?: string
  /** A page of its own. */
  description?: string
  cate_name?: string
  is_show?: number
  add_time?: number
  unique?: string
}

export interface PlatformDoctor {
  doctor_id?: number | string
  uid?: number | string
  real_name?: string
  nickname?: string
  phone?: string
  work_time?: string
  doctor_status_text?: string
  status?: string
}

export interface OrderedItem {
  image?: string
  store_name?: string
  price?: number | string
  cart_num?: number
}

export interface PlatformOrder {
  order_id: string
  status_name?: string
  status?: number
  paid?: number
  pay_price?: number | string
  total_price?: number | string
  total_num?: number
  real_name?: string
  user_phone?: string
  user_address?: string
  items?: readonly OrderedItem[]
  pay_type_name?: string
  /** In seconds. */
  add_time?: number
}

/** Who pays: "1" the village doctor, "2" the villager. */
export type PlatformType = '1' | '2'
export const getPlatformType = (orderType: unknown): PlatformType => (orderType === 'villager' ? '2' : '1')

export interface CartItem {
  product_id: number | string
  num: number
  unique: string
}

export interface DoctorBatch {
  doctor_ids: number[]
  cart: CartItem[]
  marks: string[]
}

export interface VillagerBatch {
  villager_list: Villager[]
  cart: CartItem[]
}

/** What became of a batch: by the doctor's number on the platform the number of the order. */
export interface OrderResult {
  order_ids?: Record<string, string | number>
  order_infos?: Record<string, OrderInfo>
  details?: Record<string, OrderInfo>
}

export interface OrderInfo {
  status_name?: string
  status?: number | string
  pay_price?: number | string
  total_price?: number | string
}

const as = (platformType: PlatformType) => ({ 'Platform-type': platformType })
const sfapp = 'sfapp'
const DOCTORS_TIMEOUT_MS = 20_000

export const getTcmCategoryList = (): Promise<KvoReply<PlatformCategory[]>> =>
  kvoRequest({ url: '/outapi/category/list', data: { is_show: 1, pid: -2 } })

export const getTcmProductList = (
  query: object,
): Promise<KvoReply<{ list?: PlatformProduct[]; count?: number }>> =>
  kvoRequest({ url: '/outapi/product/list', data: query })

export const getVillageDoctorList = (): Promise<KvoReply<{ list?: PlatformDoctor[] }>> =>
  kvoRequest({ url: '/outapi/user/list', header: as('1'), timeout: DOCTORS_TIMEOUT_MS })

export async function getVillageOrderDetails(
  order: string,
  type: PlatformType,
): Promise<KvoReply<PlatformOrder>> {
  if (!order) throw new Error('订单号不能为空')
  const url = `/outapi/order/${encodeURIComponent(order)}`
  const reply = await kvoRequest<PlatformOrder>({ url, header: as(type) })
  if (reply.status === 200 && toText(reply.data?.order_id) !== order)
    throw new Error('平台返回的不是这个订单')
  return reply
}

/** Only an order that is placed as its record is saved names where it comes from. */
export const batchCreateOrderByDoctor = (
  batches: DoctorBatch[],
  isFromForm: boolean,
): Promise<KvoReply<OrderResult[]>> =>
  kvoRequest({
    url: '/outapi/order/batch_create_order_by_doctor',
    method: 'PUT',
    data: { batches, ...(isFromForm && { source_platform: sfapp }) },
    header: as('1'),
  })

/** The batches are made for the token that they go out with: it is the key to what they say of the villagers. */
export const batchCreateOrderByVillager = (
  batchesFor: (token: string) => VillagerBatch[],
): Promise<KvoReply<OrderResult[]>> =>
  kvoRequest({
    url: '/outapi/order/batch_create_order_by_villager',
    method: 'PUT',
    data: (token) => ({ batches: batchesFor(token), source_platform: sfapp }),
    header: as('2'),
  })
