/** What an order says: the products, and whom they are for. */
import { type Villager, villagerDataCrypto } from '@/api/villager-data'
import { isBlank, text } from '@/common/values'
import { useAppStore } from '@/store/app'
import type { CartItem, DoctorBatch, VillagerBatch } from '../platform'
import { type CareItem, careItems, type DietaryRow, detailsOf } from '../record'

/** Parts of a package that the platform doesn't sell alone have no number and can't be ordered. */
const isSold = ({ id }: CareItem) => !isBlank(id)

export const unsoldIn = ({ tcmData }: Pick<DietaryRow, 'tcmData'>): string[] =>
  careItems(tcmData)
    .filter((item) => !isSold(item))
    .flatMap(({ name, content }) => name || content || [])

export const cartOf = ({ tcmData }: Pick<DietaryRow, 'tcmData'>): CartItem[] =>
  careItems(tcmData)
    .filter(isSold)
    .map(({ id, count, unique_code, unique }) => ({
      product_id: id!,
      num: Number(count) || 1,
      unique: text(unique_code || unique),
    }))

function maskPhone(phone: string): string {
  if (phone.length === 11) return `${phone.slice(0, 3)}****${phone.slice(-4)}`
  return phone.length > 4 ? phone.slice(-4).padStart(phone.length, '*') : phone
}

/** By this the village doctor knows for whom it was ordered. */
export function markOf({
  residentName,
  phone,
  data,
}: Pick<DietaryRow, 'residentName' | 'phone' | 'data'>): string {
  const masked = maskPhone(text(phone))
  const mark = `代 ${text(residentName)}${masked && `(${masked})`} 下单`
  return [detailsOf(data).remark, mark].filter(Boolean).join(' ')
}

export const doctorBatch = (row: DietaryRow, doctors: readonly number[]): DoctorBatch => ({
  doctor_ids: [...doctors],
  cart: cartOf(row),
  marks: doctors.map(() => markOf(row)),
})

function villagerOf(row: DietaryRow, doctor: number): Villager {
  const {
    province = '',
    city = '',
    district = '',
    street = '',
  } = useAppStore().setOptions.dietaryOrderAddress ?? {}
  return {
    userInfo: {
      phone: text(row.phone),
      real_name: text(row.residentName),
      card_id: text(row.certNumId),
      doctor_id: doctor,
    },
    addressInfo: {
      detail: text(row.address) || '暂无详细地址',
      address: { province, city, district, street, city_id: 0 },
      longitude: '0',
      latitude: '0',
    },
  }
}

export const villagerBatch = (row: DietaryRow, doctors: readonly number[], token: string): VillagerBatch => ({
  villager_list: villagerDataCrypto(token).encryptVillagerList(
    doctors.map((doctor) => villagerOf(row, doctor)),
  ),
  cart: cartOf(row),
})
