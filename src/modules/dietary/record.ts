/** A dietary follow-up as its row holds it: what was recommended, and what became of it on the platform. */
import { isRecord, toRecords, toText } from '@/common/values'
import type { TableRow } from '@/database/schema'
import { parseExactJson } from '@/platform/exact-json'
import type { PlatformType } from './platform'

export const DIETARY_TABLE = 'tcm_dietary_followup'
export type DietaryRow = TableRow<typeof DIETARY_TABLE>

export type OrderType = 'doctor' | 'villager'

/** One product or package that the doctor has chosen. */
export interface CareItem {
  id?: number | string
  name?: string
  content?: string
  count: number
  unique_code?: string
  /** Where earlier versions kept the name and the code. */
  store_name?: string
  unique?: string
  diseaseType?: string
  diseaseName?: string
  unit?: string
  memo?: string
  price?: number
  /** Earlier versions noted foods, with amounts and how often they are taken. */
  foodName?: string
  dose?: string
  times?: string
  amount?: number | string
  frequency?: string
}

/** By the village doctor's number on the platform. */
export type OrderMap = Record<string, string[]>

export interface OrderState {
  status_name: string
  pay_price: number | string
  total_price: number | string
  status: number | string
  paid?: number
  update_time: number
  order_type: OrderType
  platform_type: PlatformType
}

/** An order that was about to leave the device, and of which nothing has been heard. */
export interface OrderAttempt {
  /** In ms. */
  at: number
  type: OrderType
}

/** Nothing for what can't be read. */
const parse = (stored: unknown): unknown => (typeof stored === 'string' ? parseExactJson(stored) : stored)

const recordIn = (stored: unknown): Record<string, unknown> => {
  const parsed = parse(stored)
  return isRecord(parsed) ? parsed : {}
}

/** A single one may stand there without a list. */
export function parseCareItems(stored: unknown): CareItem[] {
  const parsed = parse(stored)
  return toRecords<CareItem>(isRecord(parsed) ? [parsed] : parsed)
}

export const parseOrderIds = (stored: unknown): OrderMap =>
  Object.fromEntries(
    Object.entries(recordIn(stored)).map(([doctor, orders]) => [
      doctor,
      [orders].flat().map(toText).filter(Boolean),
    ]),
  )

export const parseOrderStates = (stored: unknown): Record<string, OrderState | undefined> =>
  recordIn(stored) as Record<string, OrderState | undefined>

export const hasOrders = (stored: unknown): boolean => Object.values(parseOrderIds(stored)).flat().length > 0

export function parseOrderAttempt(stored: unknown): OrderAttempt | undefined {
  const { at, type } = recordIn(stored)
  return at ? { at: Number(at), type: type === 'villager' ? 'villager' : 'doctor' } : undefined
}

/** Who forgets this record may order for the same resident again. */
export const mayHaveOrders = ({
  order_ids,
  order_attempt,
}: Pick<DietaryRow, 'order_ids' | 'order_attempt'>) =>
  hasOrders(order_ids) || parseOrderAttempt(order_attempt) !== undefined

/** What the form keeps beside the columns. */
export const parseDetails = (stored: unknown) => {
  const { remark, populationClass, nextFlupDate } = recordIn(stored)
  return {
    remark: toText(remark),
    populationClass: toText(populationClass),
    nextFlupDate: toText(nextFlupDate),
  }
}
