/** Creates the content of orders: the products, and the resident who receives them. */
import { createVillagerDataCrypto, type Villager } from '@/api/villager-data'
import { isBlank, toText } from '@/common/values'
import { useAppStore } from '@/store/app'
import type { CartItem, DoctorOrderBatch, VillagerOrderBatch } from '../platform'
import { type CareItem, type DietaryRow, parseCareItems, parseDataColumn } from '../record'

/** Parts of a package have no ID if the platform doesn't sell them separately, so they can't be ordered. */
const isSoldSeparately = ({ id }: CareItem) => !isBlank(id)

/**
 * Falls back to the content if an item has no name. Items with neither are left out, because
 * `flatMap` drops the empty list.
 */
export const getUnorderableProductNames = ({ tcmData }: Pick<DietaryRow, 'tcmData'>): string[] =>
  parseCareItems(tcmData)
    .filter((item) => !isSoldSeparately(item))
    .flatMap(({ name, content }) => name || content || [])

/**
 * Returns an empty list if nothing can be ordered, and `saveOrderAttempts` then skips the row. A
 * count that is absent, 0 or not a number becomes 1.
 */
export const getCartItems = ({ tcmData }: Pick<DietaryRow, 'tcmData'>): CartItem[] =>
  parseCareItems(tcmData)
    .filter(isSoldSeparately)
    .map(({ id, count, unique_code, unique }) => ({
      product_id: id!,
      num: Number(count) || 1,
      unique: toText(unique_code || unique),
    }))

/**
 * 13800138000 becomes 138****8000. Other numbers keep their length and last four characters, so
 * 1234567 becomes ***4567. Those of up to four characters stay unchanged, an empty one included.
 */
function maskPhone(phone: string): string {
  if (phone.length === 11) return `${phone.slice(0, 3)}****${phone.slice(-4)}`
  return phone.length > 4 ? phone.slice(-4).padStart(phone.length, '*') : phone
}

/** Returns the remark of an order, which tells the village doctor for whom it is. */
export function buildOrderMark({
  residentName,
  phone,
  data,
}: Pick<DietaryRow, 'residentName' | 'phone' | 'data'>): string {
  const maskedPhone = maskPhone(toText(phone))
  // An empty phone number makes the whole inner expression empty, so no empty brackets appear.
  const recipientNote = `代 ${toText(residentName)}${maskedPhone && `(${maskedPhone})`} 下单`
  return [parseDataColumn(data).remark, recipientNote].filter(Boolean).join(' ')
}

/**
 * `marks` needs one entry for each doctor, in step with `doctor_ids`, although the text is the
 * same for all.
 */
export const createDoctorOrderBatch = (row: DietaryRow, doctorIds: readonly number[]): DoctorOrderBatch => ({
  doctor_ids: [...doctorIds],
  cart: getCartItems(row),
  marks: doctorIds.map(() => buildOrderMark(row)),
})

/**
 * The region comes from the settings of the application, and its parts are empty if none is set.
 */
function createVillager(row: DietaryRow, doctorId: number): Villager {
  const {
    province = '',
    city = '',
    district = '',
    street = '',
  } = useAppStore().setOptions.dietaryOrderAddress ?? {}
  return {
    userInfo: {
      phone: toText(row.phone),
      real_name: toText(row.residentName),
      card_id: toText(row.certNumId),
      doctor_id: doctorId,
    },
    addressInfo: {
      detail: toText(row.address) || '暂无详细地址',
      address: { province, city, district, street, city_id: 0 },
      longitude: '0',
      latitude: '0',
    },
  }
}

/**
 * The data is bound to the token, so `sendOrders` passes this in a callback that builds the
 * batches with whichever token it receives. The list has one entry for each doctor, all for the
 * same resident.
 */
export const createVillagerOrderBatch = (
  row: DietaryRow,
  doctorIds: readonly number[],
  token: string,
): VillagerOrderBatch => ({
  villager_list: createVillagerDataCrypto(token).encryptVillagerList(
    doctorIds.map((doctorId) => createVillager(row, doctorId)),
  ),
  cart: getCartItems(row),
})
