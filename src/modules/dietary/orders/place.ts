/**
 * Places orders, which cost money. What is about to be ordered is written down before it leaves the device, and stays so
 * until the platform has said what became of it: the platform can't be asked for an order whose number was lost.
 */
import { UnansweredError } from '@/api/dietary-platform'
import { errorText, translateError } from '@/common/errors'
import { isRecord, toText } from '@/common/values'
import { withLoadingMask } from '@/common/waiting'
import { IN_LIST } from '@/database/batches'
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
  type OrderMap,
  type OrderState,
  type OrderType,
  parseOrderAttempt,
  parseOrderIds,
  parseOrderStates,
} from '../record'
import { createDoctorBatch, createVillagerBatch, getCartItems, getUnsoldItems } from './payload'

export interface Order {
  type: OrderType
  ids: readonly number[]
  /** By their numbers on the platform. */
  doctors: readonly number[]
  /** Records of which an earlier order may have been placed. The doctor has said that they are to be ordered anew. */
  again?: readonly number[]
  /** Placed as the record is saved, which then says so. */
  isFromForm?: boolean
}

export interface OrderOutcome {
  /** Records whose order the platform has taken. */
  placed: number
  /** Nothing is known of these. */
  uncertain: number
  /** Of these the platform says that nothing was ordered. */
  declined: number
  /** Why nothing was ordered, if so. */
  refusal?: string
  /** What the records recommend and nobody could order. */
  unsold?: readonly string[]
}

/** An order that leaves something out is no plain success. */
export const describePlacedOrder = (success: string, { unsold = [] }: OrderOutcome): string =>
  unsold.length ? `${success}\n平台不单独出售“${unsold.join('、')}”，没有下单` : success

const NONE: OrderOutcome = { placed: 0, uncertain: 0, declined: 0 }
const NOTHING_TO_ORDER = '所选记录无有效商品'

/** Writes down what is to be ordered. Leaves out what another order, begun a moment ago, may have placed. */
const claim = ({ ids, type, again = [] }: Order, at: number): Promise<DietaryRow[]> =>
  runInTransaction(async (tx) => {
    const rows = await tx.findModel<DietaryRow>(DIETARY_TABLE, `id ${IN_LIST} AND ${notDeletedCondition()}`, [
      ids,
    ])
    const claimed = ids
      .flatMap((id) => rows.find((row) => row.id === id) ?? [])
      .filter(
        (row) =>
          getCartItems(row).length && (!parseOrderAttempt(row.order_attempt) || again.includes(row.id)),
      )
    for (const { id } of claimed)
      await tx.editRow(DIETARY_TABLE, id, { order_attempt: JSON.stringify({ at, type }) })
    return claimed
  })

const isMine = (stored: unknown, at: number) => parseOrderAttempt(stored)?.at === at

/** Nothing was ordered. What an earlier attempt may have ordered is as doubtful as before. */
async function release(rows: readonly DietaryRow[], at: number): Promise<void> {
  await runInTransaction(async (tx) => {
    for (const { id, order_attempt } of rows) {
      const [row] = await tx.findModel<DietaryRow>(DIETARY_TABLE, 'id = ?', [id])
      if (isMine(row?.order_attempt, at)) await tx.editRow(DIETARY_TABLE, id, { order_attempt })
    }
  })
}

/** By the doctor's number on the platform. */
const ordersIn = (result: OrderResult | undefined): [doctor: string, order: string][] =>
  Object.entries(isRecord(result?.order_ids) ? result.order_ids : {})
    .map(([doctor, order]): [string, string] => [doctor, toText(order)])
    .filter(([, order]) => order)

/** Some platforms write an empty map as an empty list. */
const isDeclined = (result: OrderResult | undefined): boolean =>
  ['{}', '[]'].includes(JSON.stringify(result?.order_ids))

const numbersIn = (results: readonly OrderResult[]): string[] =>
  results.flatMap(ordersIn).map(([, order]) => order)

function withOrders(row: DietaryRow, result: OrderResult, type: OrderType) {
  const orders: OrderMap = parseOrderIds(row.order_ids)
  const states = parseOrderStates(row.order_details)
  const infos = result.order_infos ?? result.details ?? {}
  for (const [doctor, order] of ordersIn(result)) {
    orders[doctor] = [...new Set([...(orders[doctor] ?? []), order])]
    const info = infos[doctor] ?? infos[order] ?? {}
    const state: OrderState = {
      status_name: toText(info.status_name || info.status) || '待付款',
      pay_price: info.pay_price || info.total_price || 0,
      total_price: info.total_price || 0,
      status: info.status ?? 0,
      update_time: Date.now(),
      order_type: type,
      platform_type: getPlatformType(type),
    }
    states[order] = state
  }
  return { order_ids: JSON.stringify(orders), order_details: JSON.stringify(states) }
}

async function writeDown(tx: Tx, id: number, result: OrderResult, order: Order, at: number): Promise<void> {
  const [row] = await tx.findModel<DietaryRow>(DIETARY_TABLE, 'id = ?', [id])
  if (!row) throw new Error(`dietary follow-up ${id} is gone`)
  await tx.editRow(DIETARY_TABLE, id, {
    ...withOrders(row, result, order.type),
    ...(isMine(row.order_attempt, at) && { order_attempt: null }),
    ...(order.isFromForm && { uploadStatus: '已生成订单' }),
  })
}

/** Orders that the platform has taken, and that stand at no record. */
interface Unkept {
  title: string
  whose: string
  numbers: readonly string[]
}

/** Only the doctor can still remember them. */
const tellNumbers = ({ title, whose, numbers }: Unkept) =>
  platform.feedback.ask({
    title,
    content: `${whose}的订单号：${numbers.join('、')}\n请先记下订单号，不要重复下单。`,
    confirm: '已记下',
    cancel: false,
  })

async function run(order: Order, unkept: Unkept[]): Promise<OrderOutcome> {
  // An order that could not leave the device is not in doubt later, so this is found out first.
  const obstacle = await getVillageDoctorList().then(() => '', translateError)
  if (obstacle) return { ...NONE, refusal: obstacle }
  const at = Date.now()
  const rows = await claim(order, at)
  if (!rows.length) return { ...NONE, refusal: NOTHING_TO_ORDER }
  const { type, doctors } = order
  try {
    const reply = await (type === 'villager'
      ? batchCreateOrderByVillager((token) => rows.map((row) => createVillagerBatch(row, doctors, token)))
      : batchCreateOrderByDoctor(
          rows.map((row) => createDoctorBatch(row, doctors)),
          order.isFromForm === true,
        ))
    if (reply.status !== 200) {
      await release(rows, at)
      return { ...NONE, refusal: reply.msg || '下单失败' }
    }
    const results = Array.isArray(reply.data) ? reply.data : []
    // They come in the order of the records and name nobody. With one missing, each could be anybody's.
    if (results.length !== rows.length) {
      const numbers = numbersIn(results)
      if (numbers.length) unkept.push({ title: '平台的回答不完整', whose: '这次下单', numbers })
      return { ...NONE, uncertain: rows.length }
    }
    let placed = 0
    let declined = 0
    for (const [position, row] of rows.entries()) {
      const result = results[position]
      if (isDeclined(result)) {
        declined++
        await release([row], at).catch((error) => console.error('下单标记未能清除', errorText(error)))
        continue
      }
      if (!result || !ordersIn(result).length) continue
      placed++
      const write = () => runInTransaction((tx) => writeDown(tx, row.id, result, order, at))
      await write()
        .catch(write)
        .catch((error) => {
          console.error('订单写入失败', errorText(error))
          const numbers = numbersIn([result])
          unkept.push({ title: '订单已生成，但没有保存到本机', whose: toText(row.residentName), numbers })
        })
    }
    return {
      placed,
      declined,
      uncertain: rows.length - placed - declined,
      unsold: rows.flatMap(getUnsoldItems),
    }
  } catch (error) {
    console.error('下单失败', errorText(error))
    if (error instanceof UnansweredError) return { ...NONE, uncertain: rows.length }
    await release(rows, at)
    return { ...NONE, refusal: translateError(error) }
  }
}

let isOrdering = false

/** One order at a time, whichever page it comes from. Answers nothing while another one is on its way. */
export async function placeOrders(order: Order): Promise<OrderOutcome | undefined> {
  if (isOrdering) return undefined
  isOrdering = true
  const unkept: Unkept[] = []
  try {
    return await withLoadingMask('下单中...', () => run(order, unkept))
  } finally {
    isOrdering = false
    // Nobody could answer while the screen was covered.
    for (const orders of unkept) await tellNumbers(orders)
  }
}
