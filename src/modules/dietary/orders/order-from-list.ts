/** Orders for several follow-ups at once, after the questions that money asks for. */

import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { IN_LIST } from '@/database/batches'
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
import { askToOrderAgain, filterDoubtfulOrders } from './ask-again'
import { boundDoctors, toPlatformNumber } from './doctors'
import { getCartItems } from './payload'
import { describePlacedOrder, placeOrders } from './place'

const SKIPPED = '没有需要处理的记录 (可能已跳过已推送记录)'
const WORDS = {
  doctor: { unsold: SKIPPED, done: '批量下单成功' },
  villager: { unsold: '所选记录无有效商品', done: '村民支付下单成功' },
} as const

/** For whichever village doctor. */
const isOrdered = ({ order_ids }: Pick<DietaryRow, 'order_ids'>) => hasOrders(order_ids)

/** Nothing when the doctor thinks better of it. */
async function withoutOrdered(
  rows: readonly DietaryRow[],
  doctors: readonly string[],
): Promise<readonly DietaryRow[] | undefined> {
  const isOrderedHere = ({ order_ids }: DietaryRow) => {
    const orders = parseOrderIds(order_ids)
    return doctors.some((doctor) => orders[doctor]?.length)
  }
  if (rows.some(isOrderedHere)) {
    // Skipping still orders for the others, which nobody wants who presses the back key.
    const answer = await platform.feedback.decide({
      title: '重复下单提示',
      content: '选中的记录中包含已向【当前选定村医】推送过的订单。是否对这些记录重复下单？',
      options: [
        { answer: 'again', label: '重复下单', tone: 'warning' },
        { answer: 'skip', label: '跳过已推' },
      ],
    })
    if (answer === 'cancel') return undefined
    return answer === 'again' ? rows : rows.filter((row) => !isOrdered(row))
  }
  if (!rows.some(isOrdered)) return rows
  const question = {
    title: '跨村医下单提示',
    content: '选中的记录中包含已向【其他村医】推送过的订单。是否继续向当前选定村医推送？',
  }
  return (await platform.feedback.ask(question)) ? rows : undefined
}

interface Chosen {
  ticked: readonly { id: number }[]
  /** Of the page, for whoever has ticked none. */
  shown: readonly Pick<DietaryRow, 'id' | 'order_ids' | 'order_attempt'>[]
}

async function choose(
  type: OrderType,
  { ticked, shown }: Chosen,
): Promise<readonly { id: number }[] | undefined> {
  if (ticked.length) return ticked
  if (type === 'villager') return void $toast('请先选择要下单的记录')
  const open = shown.filter((row) => !mayHaveOrders(row))
  const doubtful = shown.filter((row) => mayHaveOrders(row) && !isOrdered(row)).length
  const left = doubtful ? `\n另有 ${doubtful} 条可能已经下过单，请向平台核对，需要重新下单时再勾选。` : ''
  if (!open.length) return void $toast(`当前页没有待下单的记录${left}`)
  const question = {
    title: '批量补单提示',
    content: `检测到当前页有 ${open.length} 条未下单记录，是否直接批量下单？${left}`,
  }
  return (await platform.feedback.ask(question)) ? open : undefined
}

async function order(type: OrderType, chosen: Chosen): Promise<boolean> {
  const doctors = (await boundDoctors()).flatMap(({ doctor_id }) => toPlatformNumber(doctor_id) ?? [])
  if (!doctors.length) return say('请先绑定村医!')
  const ids = (await choose(type, chosen))?.map(({ id }) => id)
  if (!ids) return false
  const found = await findModel<DietaryRow>(DIETARY_TABLE, `id ${IN_LIST}`, [ids])
  const sold = found.filter((row) => getCartItems(row).length)
  if (!sold.length) return say(WORDS[type].unsold)
  const wanted = await withoutOrdered(sold, doctors.map(String))
  if (!wanted) return false
  const doubtful = filterDoubtfulOrders(wanted)
  const answer = doubtful.length ? await askToOrderAgain(doubtful, doubtful.length < wanted.length) : 'skip'
  if (answer === 'cancel') return false
  const rows = answer === 'again' ? wanted : wanted.filter((row) => !doubtful.includes(row))
  if (!rows.length) return say(SKIPPED)

  const idsOf = (some: readonly DietaryRow[]) => some.map(({ id }) => id)
  const outcome = await placeOrders({ type, ids: idsOf(rows), doctors, again: idsOf(doubtful) })
  if (!outcome) return say('另一个订单正在提交，请稍后再试')
  const { placed, uncertain, declined, refusal } = outcome
  const unsold = found.length - sold.length
  const lines = [
    refusal ?? (placed ? describePlacedOrder(WORDS[type].done, outcome) : ''),
    uncertain ? `${uncertain}条没有收到平台的回答，订单可能已经生成，请向平台核对` : '',
    declined ? `平台没有为${declined}条记录生成订单` : '',
    unsold ? `${unsold}条没有有效商品，未下单` : '',
  ]
  $toast(lines.filter(Boolean).join('\n'))
  return placed + uncertain > 0
}

function say(text: string): false {
  $toast(text)
  return false
}

let isAsking = false

/** Answers whether something was ordered, or may have been. A second tap doesn't ask everything again. */
export async function orderFromList(type: OrderType, chosen: Chosen): Promise<boolean> {
  if (isAsking) return false
  isAsking = true
  try {
    return await order(type, chosen)
  } catch (error) {
    console.error('下单失败', errorText(error))
    return say(`下单失败：${translateError(error)}`)
  } finally {
    isAsking = false
  }
}
