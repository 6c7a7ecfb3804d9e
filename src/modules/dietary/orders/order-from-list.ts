/** Orders for several follow-ups at once, after the questions that money asks for. */

import { $toast } from '@/common/toast'
import { waitWhile } from '@/common/waiting'
import { IN_LIST } from '@/database/batches'
import { findModel } from '@/database/connection'
import { platform } from '@/platform'
import { type DietaryRow, hasOrders, type OrderType, parseOrderIds, TABLE } from '../records'
import { askAgain, inDoubt } from './ask-again'
import { boundDoctors } from './doctors'
import { cartOf } from './payload'
import { placeOrders } from './place'

const WORDS = {
  doctor: { none: '没有需要处理的记录 (可能已跳过已推送记录)', done: '批量下单成功' },
  villager: { none: '所选记录无有效商品', done: '村民支付下单成功' },
} as const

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
    const again = await platform.feedback.ask({
      title: '重复下单提示',
      content: '选中的记录中包含已向【当前选定村医】推送过的订单。是否对这些记录重复下单？',
      confirm: '重复下单',
      cancel: '跳过已推',
      destroys: true,
    })
    return again ? rows : rows.filter((row) => !isOrderedHere(row))
  }
  if (!rows.some(({ order_ids }) => hasOrders(order_ids))) return rows
  const question = {
    title: '跨村医下单提示',
    content: '选中的记录中包含已向【其他村医】推送过的订单。是否继续向当前选定村医推送？',
  }
  return (await platform.feedback.ask(question)) ? rows : undefined
}

interface Chosen {
  ticked: readonly { id: number }[]
  /** Of the page, for whoever has ticked none. */
  shown: readonly { id: number; order_ids: string | null }[]
}

async function choose(
  type: OrderType,
  { ticked, shown }: Chosen,
): Promise<readonly { id: number }[] | undefined> {
  if (ticked.length) return ticked
  if (type === 'villager') return void $toast('请先选择要下单的记录')
  const open = shown.filter(({ order_ids }) => !hasOrders(order_ids))
  if (!open.length) return void $toast('当前页没有待下单的记录')
  const question = {
    title: '批量补单提示',
    content: `检测到当前页有 ${open.length} 条未下单记录，是否直接批量下单？`,
  }
  return (await platform.feedback.ask(question)) ? open : undefined
}

export async function orderFromList(type: OrderType, chosen: Chosen): Promise<void> {
  const doctors = (await boundDoctors()).map(({ doctor_id }) => String(doctor_id))
  if (!doctors.length) return $toast('请先绑定村医!')
  const ids = (await choose(type, chosen))?.map(({ id }) => id)
  if (!ids) return
  const found = await findModel<DietaryRow>(TABLE, `id ${IN_LIST}`, [ids])
  const wanted = await withoutOrdered(found, doctors)
  if (!wanted) return
  const doubtful = inDoubt(wanted)
  const again = doubtful.length > 0 && (await askAgain(doubtful))
  const rows = wanted.filter((row) => cartOf(row).length && (again || !doubtful.includes(row)))
  if (!rows.length) return $toast(WORDS[type].none)

  const order = { type, ids: rows.map(({ id }) => id), doctors: doctors.map(Number) }
  try {
    const outcome = await waitWhile('下单中...', () =>
      placeOrders({ ...order, again: again ? order.ids : [] }),
    )
    if (!outcome) return $toast('另一个订单正在提交，请稍后再试')
    const { placed, uncertain, refusal } = outcome
    $toast(
      [
        refusal ?? (placed ? WORDS[type].done : ''),
        uncertain ? `${uncertain}条没有收到平台的回答，订单可能已经生成，请向平台核对` : '',
      ]
        .filter(Boolean)
        .join('\n'),
    )
  } finally {
    platform.events.emit('refresh', { refresh: true })
  }
}
