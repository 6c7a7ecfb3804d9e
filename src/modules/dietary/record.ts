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
  /** Name and code in records of earlier versions. */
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

/** Order IDs by the ID of the village doctor on the platform. */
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

/**
 * An order that was sent, or was about to be. It is stored until the platform has replied, and until then the order may
 * exist.
 */
export interface OrderAttempt {
  /** In ms. */
  at: number
  type: OrderType
}

const parseStored = (stored: unknown): unknown =>
  typeof stored === 'string' ? parseExactJson(stored) : stored

const parseStoredRecord = (stored: unknown): Record<string, unknown> => {
  const value = parseStored(stored)
  return isRecord(value) ? value : {}
}

/** Also accepts a single item without a list. */
export function parseCareItems(stored: unknown): CareItem[] {
  const value = parseStored(stored)
  return toRecords<CareItem>(isRecord(value) ? [value] : value)
}

export const parseOrderIds = (stored: unknown): OrderMap =>
  Object.fromEntries(
    Object.entries(parseStoredRecord(stored)).map(([doctorId, orderIds]) => [
      doctorId,
      [orderIds].flat().map(toText).filter(Boolean),
    ]),
  )

export const parseOrderStates = (stored: unknown): Record<string, OrderState | undefined> =>
  parseStoredRecord(stored) as Record<string, OrderState | undefined>

export const hasOrders = (stored: unknown): boolean => Object.values(parseOrderIds(stored)).flat().length > 0

export function parseOrderAttempt(stored: unknown): OrderAttempt | undefined {
  const { at, type } = parseStoredRecord(stored)
  return at ? { at: Number(at), type: type === 'villager' ? 'villager' : 'doctor' } : undefined
}

/** Returns true for an unanswered order as well, because it may exist. */
export const mayHaveOrders = ({
  order_ids,
  order_attempt,
}: Pick<DietaryRow, 'order_ids' | 'order_attempt'>) =>
  hasOrders(order_ids) || parseOrderAttempt(order_attempt) !== undefined

/** Parses the column `data`, which contains form values. */
export const parseDetails = (stored: unknown) => {
  const { remark, populationClass, nextFlupDate } = parseStoredRecord(stored)
  return {
    remark: toText(remark),
    populationClass: toText(populationClass),
    nextFlupDate: toText(nextFlupDate),
  }
}
