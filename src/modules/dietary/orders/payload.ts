/** What an order says: the products, and whom they are for. */
import { createVillagerDataCrypto, type Villager } from '@/api/villager-data'
import { isBlank, toText } from '@/common/values'
import { useAppStore } from '@/store/app'
import type { CartItem, DoctorBatch, VillagerBatch } from '../platform'
import { type CareItem, type DietaryRow, parseCareItems, parseDetails } from '../record'

/** Parts of a package that the platform doesn't sell alone have no number and can't be ordered. */
const isSold = ({ id }: CareItem) => !isBlank(id)

export const getUnsoldItems = ({ tcmData }: Pick<DietaryRow, 'tcmData'>): string[] =>
  parseCareItems(tcmData)
    .filter((item) => !isSold(item))
    .flatMap(({ name, content }) => name || content || [])

export const getCartItems = ({ tcmData }: Pick<DietaryRow, 'tcmData'>): CartItem[] =>
  parseCareItems(tcmData)
    .filter(isSold)
    .map(({ id, count, unique_code, unique }) => ({
      product_id: id!,
      num: Number(count) || 1,
      unique: toText(unique_code || unique),
    }))

function maskPhone(phone: string): string {
  if (phone.length === 11) return `${phone.slice(0, 3)}****${phone.slice(-4)}`
  return phone.length > 4 ? phone.slice(-4).padStart(phone.length, '*') : phone
}

/** By this the village doctor knows for whom it was ordered. */
export function buildOrderMark({
  residentName,
  phone,
  data,
}: Pick<DietaryRow, 'residentName' | 'phone' | 'data'>): string {
  const masked = maskPhone(toText(phone))
  const mark = `代 ${toText(residentName)}${masked && `(${masked})`} 下单`
  return [parseDetails(data).remark, mark].filter(Boolean).join(' ')
}

export const createDoctorBatch = (row: DietaryRow, doctors: readonly number[]): DoctorBatch => ({
  doctor_ids: [...doctors],
  cart: getCartItems(row),
  marks: doctors.map(() => buildOrderMark(row)),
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
      phone: toText(row.phone),
      real_name: toText(row.residentName),
      card_id: toText(row.certNumId),
      doctor_id: doctor,
    },
    addressInfo: {
      detail: toText(row.address) || '暂无详细地址',
      address: { province, city, district, street, city_id: 0 },
      longitude: '0',
      latitude: '0',
    },
  }
}

export const createVillagerBatch = (
  row: DietaryRow,
  doctors: readonly number[],
  token: string,
): VillagerBatch => ({
  villager_list: createVillagerDataCrypto(token).encryptVillagerList(
    doctors.map((doctor) => villagerOf(row, doctor)),
  ),
  cart: getCartItems(row),
})
