/** Places orders for several follow-ups at once. Asks the doctor first if some may have been ordered already. */

import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { IN_LIST_SQL } from '@/database/batches'
import { findModel } from '@/database/connection'
import { platform } from '@/platform'
import {
  DIETARY_TABLE,
  type DietaryRow,
  hasOrders,
  mayHaveOrders,
  type OrderType,
  parseOrderIds,
} from '../record'
import { findBoundDoctors, toPlatformDoctorId } from './doctors'
import { getCartItems } from './payload'
import { describePlacedOrder, placeOrders } from './place'
import { askToOrderAgain, filterUnansweredOrders } from './unanswered-orders'

const NOTHING_TO_ORDER_MESSAGE = '没有需要处理的记录 (可能已跳过已推送记录)'
const ORDER_MESSAGES = {
  doctor: { nothingToOrder: NOTHING_TO_ORDER_MESSAGE, done: '批量下单成功' },
  villager: { nothingToOrder: '所选记录无有效商品', done: '村民支付下单成功' },
} as const

/**
 * Counts orders for whichever doctor, unlike `isOrderedForBoundDoctor` below. An attempt that
 * nobody answered doesn't count here.
 */
const isOrderedForAnyDoctor = ({ order_ids }: Pick<DietaryRow, 'order_ids'>) => hasOrders(order_ids)

/** Returns the rows to order, or undefined if the doctor cancels. */
async function confirmRepeatedOrders(
  rows: readonly DietaryRow[],
  doctorIds: readonly string[],
): Promise<readonly DietaryRow[] | undefined> {
  // The stored order IDs are grouped by the doctor's ID as text, which is why the caller passes
  // the IDs as strings.
  const isOrderedForBoundDoctor = ({ order_ids }: DietaryRow) => {
    const orderIds = parseOrderIds(order_ids)
    return doctorIds.some((doctorId) => orderIds[doctorId]?.length)
  }
  if (rows.some(isOrderedForBoundDoctor)) {
    // The back key cancels the whole order. It must not count as "跳过已推", which orders for the other residents.
    const answer = await platform.feedback.decide({
      title: '重复下单提示',
      content: '选中的记录中包含已向【当前选定村医】推送过的订单。是否对这些记录重复下单？',
      options: [
        { answer: 'again', label: '重复下单', tone: 'warning' },
        { answer: 'skip', label: '跳过已推' },
      ],
    })
    if (answer === 'cancel') return undefined
    // Skipping drops rows ordered for another doctor too, not just those of the bound one. The
    // result can be empty, which the caller handles.
    return answer === 'again' ? rows : rows.filter((row) => !isOrderedForAnyDoctor(row))
  }
  // From here on, any existing orders belong to other doctors. The answer applies to the whole
  // selection, without a way to skip single rows.
  if (!rows.some(isOrderedForAnyDoctor)) return rows
  const question = {
    title: '跨村医下单提示',
    content: '选中的记录中包含已向【其他村医】推送过的订单。是否继续向当前选定村医推送？',
  }
  return (await platform.feedback.ask(question)) ? rows : undefined
}

interface ListSelection {
  ticked: readonly { id: number }[]
  /** The rows on the page. They are offered if none is selected. */
  shown: readonly Pick<DietaryRow, 'id' | 'order_ids' | 'order_attempt'>[]
}

/**
 * Ticked rows go ahead as they are. If none is ticked, a doctor's order can cover the unordered
 * rows of the page after a question, while a villager's order needs ticks. Returns undefined if
 * there is nothing to continue with.
 */
async function selectRowsToOrder(
  type: OrderType,
  { ticked, shown }: ListSelection,
): Promise<readonly { id: number }[] | undefined> {
  if (ticked.length) return ticked
  if (type === 'villager') return void $toast('请先选择要下单的记录')
  // Of five rows shown, one with orders and one with an unanswered attempt, three are offered. The
  // unanswered one is just mentioned, because ordering it again takes the doctor's explicit tick.
  const unorderedRows = shown.filter((row) => !mayHaveOrders(row))
  const unansweredCount = shown.filter((row) => mayHaveOrders(row) && !isOrderedForAnyDoctor(row)).length
  const unansweredNote = unansweredCount
    ? `\n另有 ${unansweredCount} 条可能已经下过单，请向平台核对，需要重新下单时再勾选。`
    : ''
  if (!unorderedRows.length) return void $toast(`当前页没有待下单的记录${unansweredNote}`)
  const question = {
    title: '批量补单提示',
    content: `检测到当前页有 ${unorderedRows.length} 条未下单记录，是否直接批量下单？${unansweredNote}`,
  }
  return (await platform.feedback.ask(question)) ? unorderedRows : undefined
}

/**
 * Narrows the selection step by step: rows still stored, rows with products, rows confirmed
 * despite earlier orders, and rows confirmed despite an unanswered attempt. Then it places the
 * orders and reports the result in one message.
 */
async function placeOrdersForSelection(type: OrderType, selection: ListSelection): Promise<boolean> {
  // Drops IDs that aren't exact numbers. If none is left, the doctor is told to bind one, as if
  // nobody were bound.
  const doctorIds = (await findBoundDoctors()).flatMap(({ doctor_id }) => toPlatformDoctorId(doctor_id) ?? [])
  if (!doctorIds.length) return abortWithMessage('请先绑定村医!')
  const ids = (await selectRowsToOrder(type, selection))?.map(({ id }) => id)
  if (!ids) return false
  // Reads the rows again by ID, because the selection may carry nothing but IDs and the checks
  // below need the products and order columns.
  const storedRows = await findModel<DietaryRow>(DIETARY_TABLE, `id ${IN_LIST_SQL}`, [ids])
  const rowsWithProducts = storedRows.filter((row) => getCartItems(row).length)
  if (!rowsWithProducts.length) return abortWithMessage(ORDER_MESSAGES[type].nothingToOrder)
  const confirmedRows = await confirmRepeatedOrders(rowsWithProducts, doctorIds.map(String))
  if (!confirmedRows) return false
  const unansweredRows = filterUnansweredOrders(confirmedRows)
  // 'skip' is also the value if no attempt is unanswered. It then removes nothing, so the
  // confirmed rows all stay. The dialog offers skipping only if other rows would remain.
  const answer = unansweredRows.length
    ? await askToOrderAgain(unansweredRows, unansweredRows.length < confirmedRows.length)
    : 'skip'
  if (answer === 'cancel') return false
  const rowsToOrder =
    answer === 'again' ? confirmedRows : confirmedRows.filter((row) => !unansweredRows.includes(row))
  if (!rowsToOrder.length) return abortWithMessage(NOTHING_TO_ORDER_MESSAGE)

  const getIds = (rows: readonly DietaryRow[]) => rows.map(({ id }) => id)
  // `again` names the rows with an unanswered attempt. After 'skip' these aren't among `ids`, so
  // they aren't ordered.
  const outcome = await placeOrders({
    type,
    ids: getIds(rowsToOrder),
    doctors: doctorIds,
    again: getIds(unansweredRows),
  })
  // No outcome means that another submission is running, which the flag in this module can't tell.
  if (!outcome) return abortWithMessage('另一个订单正在提交，请稍后再试')
  const { placed, uncertain, declined, refusal } = outcome
  // With 10 stored rows, 8 with products and 6 confirmed, the message reports 2 rows skipped as
  // already ordered and 2 without products.
  const alreadyOrderedCount = rowsWithProducts.length - confirmedRows.length
  const withoutProductsCount = storedRows.length - rowsWithProducts.length
  // A refusal takes the place of the success text, and the other parts are added to either. Parts
  // that don't apply are empty and are filtered out before joining.
  const messages = [
    refusal ?? (placed ? describePlacedOrder(ORDER_MESSAGES[type].done, outcome) : ''),
    uncertain ? `${uncertain}条没有收到平台的回答，订单可能已经生成，请向平台核对` : '',
    declined ? `平台没有为${declined}条记录生成订单` : '',
    alreadyOrderedCount ? `跳过${alreadyOrderedCount}条已推送的记录` : '',
    withoutProductsCount ? `${withoutProductsCount}条没有有效商品，未下单` : '',
  ]
  $toast(messages.filter(Boolean).join('\n'))
  // Uncertain orders count, because they may exist on the platform. Declined ones don't.
  return placed + uncertain > 0
}

/**
 * The literal return type `false` lets callers show a message and give up in one statement.
 */
function abortWithMessage(text: string): false {
  $toast(text)
  return false
}

/**
 * Shared by both order types, so a villager's order also waits for a doctor's order and the
 * reverse.
 */
let isOrderInProgress = false

/** Returns whether anything was ordered, or may have been. Ignores further taps while an order is in progress. */
export async function orderFromList(type: OrderType, selection: ListSelection): Promise<boolean> {
  if (isOrderInProgress) return false
  // Set before the first `await`, so a second tap can't pass the check while the first one is
  // still reading or asking.
  isOrderInProgress = true
  try {
    return await placeOrdersForSelection(type, selection)
  } catch (error) {
    console.error('下单失败', errorText(error))
    return abortWithMessage(`下单失败：${translateError(error)}`)
  } finally {
    // Runs after a cancel or an error as well, or no further order could be placed from the list
    // until the app restarts.
    isOrderInProgress = false
  }
}
