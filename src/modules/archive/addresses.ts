/** An address is a region and a door number. The record keeps the whole text, and its parts beside it. */
import { toText } from '@/common/values'
import { isSettingOn } from '@/config/settings'
import type { Village } from '@/config/types'
import { getRegionPath } from '@/dictionary/regions'
import type { FieldHandler, Form, FormRecord } from '@/forms/types'
import { combineHandlers, withUndo } from '@/forms/way-back'
import type { StoredRecord } from '@/records/stored'
import type { ChosenRegion } from '@/widgets/region-cascade'

export const ADDRESSES = {
  permanent: {
    label: '户籍地址',
    text: 'permanentAdd',
    door: 'homePlaceNumber',
    region: 'permanentAddRegionText',
    codes: 'permanentRegionCodes',
    names: 'permanentRegionNames',
    village: 'permanentVillageCode',
  },
  current: {
    label: '现住址',
    text: 'currentAdd',
    door: 'addressNumber',
    region: 'currentAddRegionText',
    codes: 'currentRegionCodes',
    names: 'currentRegionNames',
    village: 'currentVillageCode',
  },
} as const
const { permanent, current } = ADDRESSES

export type AddressName = keyof typeof ADDRESSES

/** The province that all doctors work in isn't written. */
const OWN_PROVINCE = 'Velmora'

/** What of a stored address stands before its door number. */
export const getAddressRegions = (record: FormRecord): FormRecord =>
  Object.fromEntries(
    Object.values(ADDRESSES).map(({ text: whole, door, region }) => {
      const [address, number] = [toText(record[whole]), toText(record[door])]
      return [region, number && address.endsWith(number) ? address.slice(0, -number.length) : address]
    }),
  )

/** The codes from the province down, for an address of which only the village is known. */
export async function findRegionCodes(record: FormRecord): Promise<FormRecord> {
  const found: FormRecord = {}
  for (const { codes, village } of Object.values(ADDRESSES)) {
    if (!record[village] || (Array.isArray(record[codes]) && record[codes].length)) continue
    const path = await getRegionPath(toText(record[village]))
    if (path.length) found[codes] = path
  }
  return found
}

const LEVELS = ['province', 'city', 'district', 'town', 'village']

/**
 * Where the resident is registered, level by level, for servers that know regions by their own codes. An archive of
 * which nobody has chosen the region here keeps what it says.
 */
export function getRegionLevels(archive: StoredRecord): StoredRecord {
  const { codes, names, village } = ADDRESSES.permanent
  const levels = (key: string, suffix: 'Code' | 'Name') => {
    const chosen = Array.isArray(archive[key]) && archive[key].length ? archive[key] : undefined
    return LEVELS.map((level, i) => {
      const name = `${level}${suffix}`
      return [name, toText(chosen ? chosen[i] : archive[name])]
    })
  }
  const fields: StoredRecord = Object.fromEntries([...levels(codes, 'Code'), ...levels(names, 'Name')])
  return { ...fields, villageCode: archive[village] || fields.villageCode }
}

/**
 * The number of the house once the resident lives in this region. The registered number comes along with the registered
 * region, and stays behind with it; one that was typed before there was a region stays.
 */
function numberIn(record: FormRecord, region: unknown): string {
  const [number, registered] = [toText(record[current.door]), toText(record[permanent.door])]
  if (region && region === record[permanent.region]) return number || registered
  const hasMoved = record[current.region] && record[current.region] !== region
  return hasMoved && number === registered ? '' : number
}

function moveTo(form: Form, name: AddressName, region: string): void {
  const keys = ADDRESSES[name]
  const number = name === 'current' ? numberIn(form.record, region) : toText(form.record[keys.door])
  form.fill({ [keys.region]: region, [keys.door]: number, [keys.text]: region + number })
}

export function chooseRegion(
  form: Form,
  name: AddressName,
  { codes, names, fullAddress }: ChosenRegion,
): void {
  // Without the regions on the device there is nothing to choose, and the address stays.
  if (!fullAddress) return
  const keys = ADDRESSES[name]
  const isOwn = names[0]?.includes(OWN_PROVINCE) && names.length > 2
  moveTo(form, name, isOwn ? names.slice(2).join('') : fullAddress)
  form.fill({ [keys.village]: codes.findLast(Boolean) ?? '', [keys.codes]: codes, [keys.names]: names })
}

/** Who types the permanent address mostly lives there. */
const liveThere = withUndo(
  [current.text, current.door, current.region],
  [permanent.text, permanent.door],
  ({ record, fill }) => {
    if (record[current.text]) return
    fill({
      [current.text]: record[permanent.text],
      [current.door]: toText(record[current.door] || record[permanent.door]),
      [current.region]: record[permanent.region],
    })
  },
)

const VILLAGE_NAMES = ['provinceName', 'cityName', 'districtName', 'townName', 'villageName']

/**
 * Where an archive also has the codes of its region, they change with it. Servers with codes of their own may have told
 * the permanent one level by level, too. Not all list the villages with the codes above, nor is every device given the
 * regions: what is above both villages keeps its code.
 */
async function renewCodes({ record, fill }: Form, name: AddressName, village: Village): Promise<void> {
  const { codes, names, village: own } = ADDRESSES[name]
  const hasLevels = name === 'permanent' && !!record.villageCode
  if (!record[own] && !hasLevels) return
  const parts = VILLAGE_NAMES.map((part) => toText(village[part]))
  const before = getRegionLevels(record)
  const isSameDownTo = (last: number) =>
    VILLAGE_NAMES.every((part, i) => i > last || before[part] === parts[i])
  const known = LEVELS.map((level, i) => {
    const code = `${level}Code`
    return [code, village[code] || (isSameDownTo(i) ? before[code] : '')]
  })
  const renew = (path: readonly string[]) => {
    const region = { [own]: village.villageCode, [codes]: path, [names]: parts }
    fill({ ...region, ...(hasLevels && getRegionLevels({ ...Object.fromEntries(known), ...region })) })
  }
  renew([])
  const path = await getRegionPath(village.villageCode)
  if (path.length && record[own] === village.villageCode) renew(path)
}

export function chooseVillage(form: Form, name: AddressName, village: Village): void {
  const before = { ...form.record }
  void renewCodes(form, name, village)
  moveTo(form, name, VILLAGE_NAMES.map((part) => toText(village[part])).join(''))
  // Who has typed the beginning of the permanent address, and then finds it among the villages, has corrected it.
  if (name === 'permanent' && form.undoEntries.has(liveThere)) liveThere(form, undefined, before)
}

const renewRegions: FieldHandler = ({ record, fill }) => fill(getAddressRegions(record))

export const onPermanentAddressBlur = combineHandlers([renewRegions, liveThere])

/** The number with which the address had ended goes with it, and so does the registered one. */
const dropNumber = withUndo([current.door], [current.text], ({ record, fill }, _value, before = record) => {
  const number = toText(record[current.door])
  // "201" doesn't end with 1.
  const hasNumber = (address: unknown) =>
    toText(address).endsWith(number) && !/\d$/.test(toText(address).slice(0, -number.length))
  const now = record[current.text]
  const isOfAddress = hasNumber(before[current.text]) || number === record[permanent.door]
  // Who only takes the number out of the text lives where they lived.
  if (number && isOfAddress && !hasNumber(now) && now !== before[current.region]) fill({ [current.door]: '' })
})

export const onCurrentAddressBlur = combineHandlers([dropNumber, renewRegions])

/** The address ends with its number. Who only looks at that changes nothing. */
export const createDoorInputHandler = (name: AddressName): FieldHandler => {
  const { text: whole, door, region } = ADDRESSES[name]
  const join: FieldHandler = ({ record, fill }) => {
    if (record[region]) fill({ [whole]: toText(record[region]) + toText(record[door]) })
  }
  const joinAgain = withUndo([whole], [door], join)
  return (form, value, before) => {
    // An address that lacked its number has nothing to come back to.
    const hadNumber = toText(form.record[whole]).includes(toText(before?.[door]))
    return (hadNumber ? joinAgain : join)(form, value, before)
  }
}

/** Who lives where they are registered has the same number there. */
const copyDoor = withUndo([current.text, current.door], [permanent.door], (form) => {
  const { record } = form
  const region = toText(record[current.region])
  if (region && region === record[permanent.region] && !record[current.door]) moveTo(form, 'current', region)
})

export const onRegisteredDoorBlur: FieldHandler = (form, value, before) => {
  // Without a typed address it isn't known yet where they live.
  if (form.undoEntries.has(liveThere)) liveThere(form, value, before)
  copyDoor(form, value, before)
}

/** The resident lives where they are registered. */
export function copyAddress({ record, fill, settings }: Form): void {
  const hasCodes = isSettingOn(settings().usePlatformRegion) || record[current.village]
  const chosen = hasCodes ? (['codes', 'names', 'village'] as const) : []
  for (const part of ['text', 'door', 'region', ...chosen] as const) {
    const value = record[permanent[part]]
    fill({ [current[part]]: Array.isArray(value) ? [...value] : (value ?? '') })
  }
}
