/** Updates the states of orders, which the platform sends only on request. */
import { shallowRef } from 'vue'
import { errorText } from '@/common/errors'
import { isBlank, toText } from '@/common/values'
import { runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'
import { type DietaryPlatformOrder, getPlatformType, getVillageOrderDetails } from '../platform'
import { DIETARY_TABLE, type DietaryRow, type OrderState, parseOrderIds, parseOrderStates } from '../record'

const REQUEST_PAUSE_MS = 300

/** Undefined while no update is running. */
export const orderRefreshProgress = shallowRef<{ done: number; total: number }>()

type RowWithOrders = Pick<DietaryRow, 'id' | 'order_ids' | 'order_details'>

/** Saves the new state of an order in the row that contains it. */
export async function onOrderUpdated(
  rows: readonly RowWithOrders[],
  order: DietaryPlatformOrder | undefined,
): Promise<void> {
  const orderId = toText(order?.order_id)
  const rowWithOrder = rows.find(({ order_ids }) =>
    Object.values(parseOrderIds(order_ids)).flat().includes(orderId),
  )
  if (!order || !orderId || !rowWithOrder) return
  await runInTransaction(async (tx) => {
    const [row] = await tx.findModel<DietaryRow>(DIETARY_TABLE, 'id = ?', [rowWithOrder.id])
    if (!row) return
    const orderStates = parseOrderStates(row.order_details)
    const { status_name, pay_price, total_price, status, paid } = order
    const replyEntries = Object.entries({ status_name, pay_price, total_price, status, paid })
    // Values that the reply lacks stay unchanged.
    const receivedValues = Object.fromEntries(replyEntries.filter(([, value]) => !isBlank(value)))
    orderStates[orderId] = {
      ...orderStates[orderId],
      ...receivedValues,
      update_time: Date.now(),
    } as OrderState
    await tx.editRow(DIETARY_TABLE, row.id, { order_details: JSON.stringify(orderStates) })
  })
}

/**
 * Updates the orders of these rows, one after another. Skips the order that the doctor has opened, because its details
 * are requested anyway.
 */
export async function autoUpdatePageOrders(
  rows: readonly RowWithOrders[],
  openedOrderId?: string,
): Promise<void> {
  if (orderRefreshProgress.value) return
  const platformTypesByOrderId = new Map(
    rows.flatMap(({ order_ids, order_details }) =>
      Object.values(parseOrderIds(order_ids))
        .flat()
        .map(
          (orderId) =>
            [orderId, getPlatformType(parseOrderStates(order_details)[orderId]?.order_type)] as const,
        ),
    ),
  )
  if (openedOrderId) platformTypesByOrderId.delete(openedOrderId)
  if (!platformTypesByOrderId.size) return
  let processedCount = 0
  orderRefreshProgress.value = { done: processedCount, total: platformTypesByOrderId.size }
  for (const [orderId, type] of platformTypesByOrderId) {
    try {
      const { status, data } = await getVillageOrderDetails(orderId, type)
      if (status === 200) await onOrderUpdated(rows, data)
    } catch (error) {
      console.warn(`订单 ${orderId} 更新失败`, errorText(error))
    }
    orderRefreshProgress.value = { done: ++processedCount, total: platformTypesByOrderId.size }
    await new Promise((resolve) => setTimeout(resolve, REQUEST_PAUSE_MS))
  }
  orderRefreshProgress.value = undefined
  platform.events.emit('refresh', { refresh: true })
}
