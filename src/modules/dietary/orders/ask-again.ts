import { platform } from '@/platform'
import { type DietaryRow, parseOrderAttempt } from '../record'

/** Records of which an order may have been placed that nobody could confirm. */
export const filterDoubtfulOrders = (rows: readonly DietaryRow[]): DietaryRow[] =>
  rows.filter(({ order_attempt }) => parseOrderAttempt(order_attempt))

/** Only the doctor can find out, and so only the doctor's word orders again. `hasOthers`: they aren't ordered alone. */
export const askToOrderAgain = (
  rows: readonly DietaryRow[],
  hasOthers = false,
): Promise<'again' | 'skip' | 'cancel'> =>
  platform.feedback.decide({
    title: '可能已经下过单',
    content: `${rows.map(({ residentName }) => residentName).join('、')} 上次下单没有收到平台的回答，订单可能已经生成。\n请先向平台核对。重新下单可能会重复付款。`,
    options: [
      { answer: 'again', label: '重新下单', tone: 'warning' },
      ...(hasOthers ? [{ answer: 'skip', label: '跳过这些记录，只为其他居民下单' } as const] : []),
    ],
  })
