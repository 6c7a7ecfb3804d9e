/**
 * Places orders. They cost money, and the platform can't find an order whose ID was lost. So each attempt is stored
 * before it is sent, and removed when the platform has said whether the order exists.
 */
import { UnansweredError } from '@/api/dietary-platform'
import { errorText, translateError } from '@/common/errors'
import { withLoadingMask } from '@/common/loading-mask'
import { isRecord, toText } from '@/common/values'
import { IN_LIST_SQL } from '@/database/batches'
import type { Tx } from '@/database/operations'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'
import {
  batchCreateOrderByDoctor,
  batchCreateOrderByVillager,
  getPlatformType,
  getVillageDoctorList,
  type OrderResult,
} from '../platform'
import {
  DIETARY_TABLE,
  type DietaryRow,
  type OrderIdsByDoctor,
  type OrderState,
  type OrderType,
  parseOrderAttempt,
  parseOrderIds,
  parseOrderStates,
} from '../record'
import {
  createDoctorOrderBatch,
  createVillagerOrderBatch,
  getCartItems,
  getUnorderableProductNames,
} from './payload'

export interface OrderRequest {
  type: OrderType
  ids: readonly number[]
  /** The village doctors for whom to order, by their IDs on the order platform. */
  doctors: readonly number[]
  /** Follow-ups to order again, although an earlier order is unanswered. */
  again?: readonly number[]
  /** Set if the doctor saved and ordered at once. The record gets the status "已生成订单". */
  isFromForm?: boolean
}

export interface OrderOutcome {
  /** Number of follow-ups for which the platform has accepted an order. */
  placed: number
  /** Number of follow-ups with an unanswered order. */
  uncertain: number
  /** Number of follow-ups for which the platform has created no order. */
  declined: number
  /** Tells the doctor why nothing was ordered. */
  refusal?: string
  /** Names of recommended products that the platform doesn't sell separately. */
  unorderable?: readonly string[]
}

/** Returns the success message, followed by the products that couldn't be ordered. */
export const describePlacedOrder = (successMessage: string, { unorderable = [] }: OrderOutcome): string =>
  unorderable.length
    ? `${successMessage}\n平台不单独出售“${unorderable.join('、')}”，没有下单`
    : successMessage

const NOTHING_ORDERED_OUTCOME: OrderOutcome = { placed: 0, uncertain: 0, declined: 0 }
const NO_PRODUCTS_MESSAGE = '所选记录无有效商品'

/**
 * Stores the attempt in the rows to order, and returns them as they were before. Skips follow-ups without products, and
 * those with an unanswered order that the doctor doesn't want to repeat.
 */
const saveOrderAttempts = (
  { ids, type, again = [] }: OrderRequest,
  attemptTime: number,
): Promise<DietaryRow[]> =>
  runInTransaction(async (tx) => {
    const rows = await tx.findModel<DietaryRow>(
      DIETARY_TABLE,
      `id ${IN_LIST_SQL} AND ${notDeletedCondition()}`,
      [ids],
    )
    const rowsToOrder = ids
      .flatMap((id) => rows.find((row) => row.id === id) ?? [])
      .filter(
        (row) =>
          getCartItems(row).length && (!parseOrderAttempt(row.order_attempt) || again.includes(row.id)),
      )
    for (const { id } of rowsToOrder)
      await tx.editRow(DIETARY_TABLE, id, { order_attempt: JSON.stringify({ at: attemptTime, type }) })
    return rowsToOrder
  })

const isSameAttempt = (stored: unknown, attemptTime: number) => parseOrderAttempt(stored)?.at === attemptTime

/** Undoes `saveOrderAttempts` if nothing was ordered. Earlier attempts are restored, because their orders may exist. */
async function restoreFormerAttempts(rows: readonly DietaryRow[], attemptTime: number): Promise<void> {
  await runInTransaction(async (tx) => {
    for (const { id, order_attempt } of rows) {
      const [row] = await tx.findModel<DietaryRow>(DIETARY_TABLE, 'id = ?', [id])
      if (isSameAttempt(row?.order_attempt, attemptTime))
        await tx.editRow(DIETARY_TABLE, id, { order_attempt })
    }
  })
}

const getOrderEntries = (result: OrderResult | undefined): [doctorId: string, orderId: string][] =>
  Object.entries(isRecord(result?.order_ids) ? result.order_ids : {})
    .map(([doctorId, orderId]): [string, string] => [doctorId, toText(orderId)])
    .filter(([, orderId]) => orderId)

/** An empty object means that no order was created. Some platforms send an empty list instead. */
const isOrderDeclined = (result: OrderResult | undefined): boolean =>
  ['{}', '[]'].includes(JSON.stringify(result?.order_ids))

const getOrderIds = (results: readonly OrderResult[]): string[] =>
  results.flatMap(getOrderEntries).map(([, orderId]) => orderId)

function mergeOrders(row: DietaryRow, result: OrderResult, type: OrderType) {
  const orderIds: OrderIdsByDoctor = parseOrderIds(row.order_ids)
  const orderStates = parseOrderStates(row.order_details)
  const orderInfos = result.order_infos ?? result.details ?? {}
  for (const [doctorId, orderId] of getOrderEntries(result)) {
    orderIds[doctorId] = [...new Set([...(orderIds[doctorId] ?? []), orderId])]
    const orderInfo = orderInfos[doctorId] ?? orderInfos[orderId] ?? {}
    const state: OrderState = {
      status_name: toText(orderInfo.status_name || orderInfo.status) || '待付款',
      pay_price: orderInfo.pay_price || orderInfo.total_price || 0,
      total_price: orderInfo.total_price || 0,
      status: orderInfo.status ?? 0,
      update_time: Date.now(),
      order_type: type,
      platform_type: getPlatformType(type),
    }
    orderStates[orderId] = state
  }
  return { order_ids: JSON.stringify(orderIds), order_details: JSON.stringify(orderStates) }
}

async function saveOrders(
  tx: Tx,
  id: number,
  result: OrderResult,
  request: OrderRequest,
  attemptTime: number,
): Promise<void> {
  const [row] = await tx.findModel<DietaryRow>(DIETARY_TABLE, 'id = ?', [id])
  if (!row) throw new Error(`dietary follow-up ${id} is gone`)
  await tx.editRow(DIETARY_TABLE, id, {
    ...mergeOrders(row, result, request.type),
    ...(isSameAttempt(row.order_attempt, attemptTime) && { order_attempt: null }),
    ...(request.isFromForm && { uploadStatus: '已生成订单' }),
  })
}

/** Orders that exist on the platform, but couldn't be stored in a record. */
interface UnsavedOrders {
  title: string
  owner: string
  orderIds: readonly string[]
}

/** Asks the doctor to write the order IDs down, because the application can't store them. */
const askToWriteDownOrders = ({ title, owner, orderIds }: UnsavedOrders) =>
  platform.feedback.ask({
    title,
    content: `${owner}的订单号：${orderIds.join('、')}\n请先记下订单号，不要重复下单。`,
    confirm: '已记下',
    cancel: false,
  })

async function sendOrders(request: OrderRequest, unsavedOrders: UnsavedOrders[]): Promise<OrderOutcome> {
  // Checks the connection first: an order that never left the device must not count as unanswered.
  const connectionError = await getVillageDoctorList().then(() => '', translateError)
  if (connectionError) return { ...NOTHING_ORDERED_OUTCOME, refusal: connectionError }
  const attemptTime = Date.now()
  const rows = await saveOrderAttempts(request, attemptTime)
  if (!rows.length) return { ...NOTHING_ORDERED_OUTCOME, refusal: NO_PRODUCTS_MESSAGE }
  const { type, doctors } = request
  try {
    const reply = await (type === 'villager'
      ? batchCreateOrderByVillager((token) =>
          rows.map((row) => createVillagerOrderBatch(row, doctors, token)),
        )
      : batchCreateOrderByDoctor(
          rows.map((row) => createDoctorOrderBatch(row, doctors)),
          request.isFromForm === true,
        ))
    if (reply.status !== 200) {
      await restoreFormerAttempts(rows, attemptTime)
      return { ...NOTHING_ORDERED_OUTCOME, refusal: reply.msg || '下单失败' }
    }
    const results = Array.isArray(reply.data) ? reply.data : []
    // Results are matched to the rows by their position. If one is missing, none can be matched.
    if (results.length !== rows.length) {
      const orderIds = getOrderIds(results)
      if (orderIds.length) unsavedOrders.push({ title: '平台的回答不完整', owner: '这次下单', orderIds })
      return { ...NOTHING_ORDERED_OUTCOME, uncertain: rows.length }
    }
    let placedCount = 0
    let declinedCount = 0
    for (const [position, row] of rows.entries()) {
      const result = results[position]
      if (isOrderDeclined(result)) {
        declinedCount++
        await restoreFormerAttempts([row], attemptTime).catch((error) =>
          console.error('下单标记未能清除', errorText(error)),
        )
        continue
      }
      if (!result || !getOrderEntries(result).length) continue
      placedCount++
      const saveOrderResult = () =>
        runInTransaction((tx) => saveOrders(tx, row.id, result, request, attemptTime))
      await saveOrderResult()
        .catch(saveOrderResult)
        .catch((error) => {
          console.error('订单写入失败', errorText(error))
          const orderIds = getOrderIds([result])
          unsavedOrders.push({
            title: '订单已生成，但没有保存到本机',
            owner: toText(row.residentName),
            orderIds,
          })
        })
    }
    return {
      placed: placedCount,
      declined: declinedCount,
      uncertain: rows.length - placedCount - declinedCount,
      unorderable: rows.flatMap(getUnorderableProductNames),
    }
  } catch (error) {
    console.error('下单失败', errorText(error))
    if (error instanceof UnansweredError) return { ...NOTHING_ORDERED_OUTCOME, uncertain: rows.length }
    await restoreFormerAttempts(rows, attemptTime)
    return { ...NOTHING_ORDERED_OUTCOME, refusal: translateError(error) }
  }
}

let isOrdering = false

/** Returns undefined if another order is in progress, even one from another page. */
export async function placeOrders(request: OrderRequest): Promise<OrderOutcome | undefined> {
  if (isOrdering) return undefined
  isOrdering = true
  const unsavedOrders: UnsavedOrders[] = []
  try {
    return await withLoadingMask('下单中...', () => sendOrders(request, unsavedOrders))
  } finally {
    isOrdering = false
    for (const orders of unsavedOrders) await askToWriteDownOrders(orders)
  }
}
