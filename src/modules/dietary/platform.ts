/** Requests to the dietary platform, and the types of its replies. */
import { type DietaryPlatformReply, kvoRequest } from '@/api/dietary-platform'
import type { Villager } from '@/api/villager-data'
import { toText } from '@/common/values'

export interface DietaryPlatformCategory {
  id: number
  cate_name: string
  pid: number
  pic?: string
  big_pic?: string
  sort?: number
  is_show?: number
  add_time?: string
}

export interface DietaryPlatformProduct {
  id: number
  store_name: string
  cate_id?: number | string
  price?: number | string
  stock?: number
  image?: string
  /** In HTML. */
  description?: string
  cate_name?: string
  is_show?: number
  add_time?: number
  unique?: string
}

export interface DietaryPlatformDoctor {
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

export interface DietaryPlatformOrder {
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
  /** Unix time in seconds. */
  add_time?: number
}

/** "1" if the village doctor pays, "2" if the villager does. */
export type PlatformType = '1' | '2'
/**
 * Only the exact text "villager" gives "2". An undefined or unknown order type gives "1", so it is
 * handled as an order that the village doctor pays for.
 */
export const getPlatformType = (orderType: unknown): PlatformType => (orderType === 'villager' ? '2' : '1')

export interface CartItem {
  product_id: number | string
  num: number
  unique: string
}

export interface DoctorOrderBatch {
  doctor_ids: number[]
  cart: CartItem[]
  marks: string[]
}

export interface VillagerOrderBatch {
  villager_list: Villager[]
  cart: CartItem[]
}

/**
 * The orders of a batch. The keys are the village doctors' IDs. In `order_infos` and `details`, they can also be order
 * IDs.
 */
export interface OrderResult {
  /**
   * All three maps are optional, and the values of the other two are status details rather than
   * order IDs, so a reader has to handle each map being absent.
   */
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

const createPlatformTypeHeader = (platformType: PlatformType) => ({ 'Platform-type': platformType })
const SOURCE_PLATFORM = 'sfapp'
/**
 * In milliseconds, so the doctor list has 20 seconds to answer. The other requests here pass no
 * timeout of their own.
 */
const DOCTOR_LIST_TIMEOUT_MS = 20_000

export const getTcmCategoryList = (): Promise<DietaryPlatformReply<DietaryPlatformCategory[]>> =>
  kvoRequest({ url: '/outapi/category/list', data: { is_show: 1, pid: -2 } })

export const getTcmProductList = (
  query: object,
): Promise<DietaryPlatformReply<{ list?: DietaryPlatformProduct[]; count?: number }>> =>
  kvoRequest({ url: '/outapi/product/list', data: query })

/**
 * Sends the header for orders paid by the doctor, whoever pays for the order that the doctor is
 * chosen for.
 */
export const getVillageDoctorList = (): Promise<DietaryPlatformReply<{ list?: DietaryPlatformDoctor[] }>> =>
  kvoRequest({
    url: '/outapi/user/list',
    header: createPlatformTypeHeader('1'),
    timeout: DOCTOR_LIST_TIMEOUT_MS,
  })

/**
 * Throws on an empty ID, and on a successful reply about a different order. A reply with a status
 * other than 200 is returned as it came, so callers must check the status before they use the
 * data. `type` has to match who pays for the order, because it is sent as the platform type.
 */
export async function getVillageOrderDetails(
  orderId: string,
  type: PlatformType,
): Promise<DietaryPlatformReply<DietaryPlatformOrder>> {
  if (!orderId) throw new Error('订单号不能为空')
  // The ID is encoded so that it stays a single segment of the path: "a/b" becomes "a%2Fb" instead
  // of addressing another resource.
  const url = `/outapi/order/${encodeURIComponent(orderId)}`
  const reply = await kvoRequest<DietaryPlatformOrder>({ url, header: createPlatformTypeHeader(type) })
  // Compares as text, so an ID that arrives as a number still matches. A reply with status 200 but
  // no data also fails here, because `orderId` isn't empty at this point.
  if (reply.status === 200 && toText(reply.data?.order_id) !== orderId)
    throw new Error('平台返回的不是这个订单')
  return reply
}

/**
 * The source is sent only for orders from the form. Otherwise the spread of `false` adds nothing,
 * so the key is absent from the request rather than empty.
 */
export const batchCreateOrderByDoctor = (
  batches: DoctorOrderBatch[],
  isFromForm: boolean,
): Promise<DietaryPlatformReply<OrderResult[]>> =>
  kvoRequest({
    url: '/outapi/order/batch_create_order_by_doctor',
    method: 'PUT',
    data: { batches, ...(isFromForm && { source_platform: SOURCE_PLATFORM }) },
    header: createPlatformTypeHeader('1'),
  })

/** `createBatches` receives the token of the request, because the villagers' data is encrypted with it. */
export const batchCreateOrderByVillager = (
  createBatches: (token: string) => VillagerOrderBatch[],
): Promise<DietaryPlatformReply<OrderResult[]>> =>
  kvoRequest({
    url: '/outapi/order/batch_create_order_by_villager',
    method: 'PUT',
    // A function instead of an object, so the batches are built only when the request's token is
    // known. Building them earlier would leave nothing to encrypt the villagers' data with. Unlike
    // orders by doctors, these name the source in every request.
    data: (token) => ({ batches: createBatches(token), source_platform: SOURCE_PLATFORM }),
    header: createPlatformTypeHeader('2'),
  })
