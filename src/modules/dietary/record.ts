/** The row of a dietary follow-up, with its recommended products and their orders. */
import { isRecord, toRecords, toText } from '@/common/values'
import type { TableRow } from '@/database/schema'
import { parseExactJson } from '@/platform/exact-json'
import type { PlatformType } from './platform'

export const DIETARY_TABLE = 'tcm_dietary_followup'
export type DietaryRow = TableRow<typeof DIETARY_TABLE>

export type OrderType = 'doctor' | 'villager'

/** A recommended product or package. */
export interface CareItem {
  id?: number | string
  name?: string
  content?: string
  count: number
  unique_code?: string
  /** Earlier versions stored the name and the code under these keys. */
  store_name?: string
  unique?: string
  diseaseType?: string
  diseaseName?: string
  unit?: string
  memo?: string
  price?: number
  /** Earlier versions stored foods, with their amounts and frequency. */
  foodName?: string
  dose?: string
  times?: string
  amount?: number | string
  frequency?: string
}

/** Order IDs by the platform's ID of the village doctor. */
export type OrderIdsByDoctor = Record<string, string[]>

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

/**
 * An unanswered order, which the platform may have created. It is stored before the request is sent, and removed once
 * the reply is clear.
 */
export interface OrderAttempt {
  /** Time of the request, in ms. */
  at: number
  type: OrderType
}

const parseStoredJson = (stored: unknown): unknown =>
  typeof stored === 'string' ? parseExactJson(stored) : stored

const parseStoredObject = (stored: unknown): Record<string, unknown> => {
  const value = parseStoredJson(stored)
  return isRecord(value) ? value : {}
}

/** Also accepts a single item that isn't in a list. */
export function parseCareItems(stored: unknown): CareItem[] {
  const value = parseStoredJson(stored)
  return toRecords<CareItem>(isRecord(value) ? [value] : value)
}

export const parseOrderIds = (stored: unknown): OrderIdsByDoctor =>
  Object.fromEntries(
    Object.entries(parseStoredObject(stored)).map(([doctorId, orderIds]) => [
      doctorId,
      [orderIds].flat().map(toText).filter(Boolean),
    ]),
  )

export const parseOrderStates = (stored: unknown): Record<string, OrderState | undefined> =>
  parseStoredObject(stored) as Record<string, OrderState | undefined>

export const hasOrders = (stored: unknown): boolean => Object.values(parseOrderIds(stored)).flat().length > 0

export function parseOrderAttempt(stored: unknown): OrderAttempt | undefined {
  const { at, type } = parseStoredObject(stored)
  return at ? { at: Number(at), type: type === 'villager' ? 'villager' : 'doctor' } : undefined
}

/** Also true for an unanswered order, because the platform may have created it. */
export const mayHaveOrders = ({
  order_ids,
  order_attempt,
}: Pick<DietaryRow, 'order_ids' | 'order_attempt'>) =>
  hasOrders(order_ids) || parseOrderAttempt(order_attempt) !== undefined

export const parseDataColumn = (stored: unknown) => {
  const { remark, populationClass, nextFlupDate } = parseStoredObject(stored)
  return {
    remark: toText(remark),
    populationClass: toText(populationClass),
    nextFlupDate: toText(nextFlupDate),
  }
}
