import { platform } from '@/platform'
import { attemptOf, type DietaryRow } from '../records'

/** Records of which an order may have been placed that nobody could confirm. */
export const inDoubt = (rows: readonly DietaryRow[]): DietaryRow[] =>
  rows.filter(({ order_attempt }) => attemptOf(order_attempt))

/** Only the doctor can find out, and so only the doctor's word orders again. */
export const askAgain = (rows: readonly DietaryRow[]): Promise<boolean> =>
  platform.feedback.ask({
    title: '可能已经下过单',
    content: `${rows.map(({ residentName }) => residentName).join('、')} 上次下单没有收到平台的回答，订单可能已经生成。\n请先向平台核对。重新下单可能会重复付款。`,
    confirm: '重新下单',
    destroys: true,
  })
