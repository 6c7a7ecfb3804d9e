import { platform } from '@/platform'
import { type DietaryRow, parseOrderAttempt } from '../record'

/** Returns the follow-ups with an unanswered order, which the platform may have created. */
export const filterUnansweredOrders = (rows: readonly DietaryRow[]): DietaryRow[] =>
  rows.filter(({ order_attempt }) => parseOrderAttempt(order_attempt))

/**
 * Asks whether to repeat unanswered orders, because only the doctor can check them with the platform. With `canSkip`,
 * the doctor can also leave them out and order for the other residents.
 */
export const askToOrderAgain = (
  rows: readonly DietaryRow[],
  canSkip = false,
): Promise<'again' | 'skip' | 'cancel'> =>
  platform.feedback.decide({
    title: '可能已经下过单',
    content: `${rows.map(({ residentName }) => residentName).join('、')} 上次下单没有收到平台的回答，订单可能已经生成。\n请先向平台核对。重新下单可能会重复付款。`,
    options: [
      { answer: 'again', label: '重新下单', tone: 'warning' },
      ...(canSkip ? [{ answer: 'skip', label: '跳过这些记录，只为其他居民下单' } as const] : []),
    ],
  })
