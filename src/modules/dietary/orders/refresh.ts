/** The states of orders, which the platform tells only when it is asked. */
import { shallowRef } from 'vue'
import { errorText } from '@/common/errors'
import { isBlank, toText } from '@/common/values'
import { runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'
import { getPlatformType, getVillageOrderDetails, type PlatformOrder } from '../platform'
import { DIETARY_TABLE, type DietaryRow, type OrderState, parseOrderIds, parseOrderStates } from '../record'

const PAUSE_MS = 300

/** How far the orders of a page are. */
export const orderRefreshProgress = shallowRef<{ done: number; total: number }>()

type Shown = Pick<DietaryRow, 'id' | 'order_ids' | 'order_details'>

/** Writes into the row as it is by now what the platform says of one of its orders. */
export async function onOrderUpdated(
  rows: readonly Shown[],
  order: PlatformOrder | undefined,
): Promise<void> {
  const number = toText(order?.order_id)
  const shown = rows.find(({ order_ids }) => Object.values(parseOrderIds(order_ids)).flat().includes(number))
  if (!order || !number || !shown) return
  await runInTransaction(async (tx) => {
    const [row] = await tx.findModel<DietaryRow>(DIETARY_TABLE, 'id = ?', [shown.id])
    if (!row) return
    const states = parseOrderStates(row.order_details)
    const { status_name, pay_price, total_price, status, paid } = order
    const told = Object.entries({ status_name, pay_price, total_price, status, paid })
    // What the platform leaves out is as it was known before.
    const known = Object.fromEntries(told.filter(([, value]) => !isBlank(value)))
    states[number] = { ...states[number], ...known, update_time: Date.now() } as OrderState
    await tx.editRow(DIETARY_TABLE, row.id, { order_details: JSON.stringify(states) })
  })
}

/** One after the other, all but the one that the doctor has just opened. */
export async function autoUpdatePageOrders(rows: readonly Shown[], except?: string): Promise<void> {
  if (orderRefreshProgress.value) return
  const orders = new Map(
    rows.flatMap(({ order_ids, order_details }) =>
      Object.values(parseOrderIds(order_ids))
        .flat()
        .map(
          (number) => [number, getPlatformType(parseOrderStates(order_details)[number]?.order_type)] as const,
        ),
    ),
  )
  if (except) orders.delete(except)
  if (!orders.size) return
  let done = 0
  orderRefreshProgress.value = { done, total: orders.size }
  for (const [number, type] of orders) {
    try {
      const { status, data } = await getVillageOrderDetails(number, type)
      if (status === 200) await onOrderUpdated(rows, data)
    } catch (error) {
      console.warn(`订单 ${number} 更新失败`, errorText(error))
    }
    orderRefreshProgress.value = { done: ++done, total: orders.size }
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
  }
  orderRefreshProgress.value = undefined
  platform.events.emit('refresh', { refresh: true })
}
