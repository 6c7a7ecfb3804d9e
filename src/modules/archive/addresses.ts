/** Keeps the parts of an address consistent: its whole text, its region and its door number. */
import { toText } from '@/common/values'
import { isSettingOn } from '@/config/settings'
import type { Village } from '@/config/types'
import { getRegionPath } from '@/dictionary/regions'
import type { FieldHandler, Form, FormRecord } from '@/forms/types'
import { combineHandlers, withUndo } from '@/forms/undo'
import type { StoredRecord } from '@/records/stored-record'
import type { SelectedRegion } from '@/widgets/region-cascade'

export const ADDRESS_KEYS = {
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
const { permanent: permanentKeys, current: currentKeys } = ADDRESS_KEYS

export type AddressType = keyof typeof ADDRESS_KEYS

/** Addresses in this province are stored without the province and the city. */
const HOME_PROVINCE = 'Velmora'

/** Returns the part of each address before its door number. */
export const getAddressRegions = (record: FormRecord): FormRecord =>
  Object.fromEntries(
    Object.values(ADDRESS_KEYS).map(({ text, door, region }) => {
      const [address, number] = [toText(record[text]), toText(record[door])]
      return [region, number && address.endsWith(number) ? address.slice(0, -number.length) : address]
    }),
  )

/** Finds the region codes, from province to village, of addresses that only have the village's code. */
export async function findRegionCodes(record: FormRecord): Promise<FormRecord> {
  const regionCodes: FormRecord = {}
  for (const { codes, village } of Object.values(ADDRESS_KEYS)) {
    if (!record[village] || (Array.isArray(record[codes]) && record[codes].length)) continue
    const regionPath = await getRegionPath(toText(record[village]))
    if (regionPath.length) regionCodes[codes] = regionPath
  }
  return regionCodes
}

const REGION_LEVELS = ['province', 'city', 'district', 'town', 'village']

/**
 * Returns the code and the name of each level of the permanent address, such as `townCode` and `townName`. Unless the
 * doctor has selected a region, these are the stored ones.
 */
export function getPermanentRegionLevels(archive: StoredRecord): StoredRecord {
  const { codes, names, village } = ADDRESS_KEYS.permanent
  const getLevelEntries = (key: string, suffix: 'Code' | 'Name') => {
    const selectedPath = Array.isArray(archive[key]) && archive[key].length ? archive[key] : undefined
    return REGION_LEVELS.map((level, i) => {
      const levelKey = `${level}${suffix}`
      return [levelKey, toText(selectedPath ? selectedPath[i] : archive[levelKey])]
    })
  }
  const levels: StoredRecord = Object.fromEntries([
    ...getLevelEntries(codes, 'Code'),
    ...getLevelEntries(names, 'Name'),
  ])
  return { ...levels, villageCode: archive[village] || levels.villageCode }
}

/**
 * Returns the door number of the current address after the doctor has selected its region. If it is the region of the
 * permanent address, an empty number is replaced with the permanent one. If the resident moves to another region, a
 * number that was copied from the permanent address is cleared.
 */
function getCurrentAddressDoorNumber(record: FormRecord, region: unknown): string {
  const [doorNumber, permanentNumber] = [toText(record[currentKeys.door]), toText(record[permanentKeys.door])]
  if (region && region === record[permanentKeys.region]) return doorNumber || permanentNumber
  const hasMoved = record[currentKeys.region] && record[currentKeys.region] !== region
  return hasMoved && doorNumber === permanentNumber ? '' : doorNumber
}

function setAddressRegion(form: Form, name: AddressType, region: string): void {
  const keys = ADDRESS_KEYS[name]
  const doorNumber =
    name === 'current' ? getCurrentAddressDoorNumber(form.record, region) : toText(form.record[keys.door])
  form.fill({ [keys.region]: region, [keys.door]: doorNumber, [keys.text]: region + doorNumber })
}

export function onRegionSelected(
  form: Form,
  name: AddressType,
  { codes, names, fullAddress }: SelectedRegion,
): void {
  // The address is empty if the regions haven't been downloaded.
  if (!fullAddress) return
  const keys = ADDRESS_KEYS[name]
  const isInHomeProvince = names[0]?.includes(HOME_PROVINCE) && names.length > 2
  setAddressRegion(form, name, isInHomeProvince ? names.slice(2).join('') : fullAddress)
  form.fill({ [keys.village]: codes.findLast(Boolean) ?? '', [keys.codes]: codes, [keys.names]: names })
}

/** Fills in an empty current address, because most residents live at their permanent address. */
const copyPermanentAddress = withUndo(
  [currentKeys.text, currentKeys.door, currentKeys.region],
  [permanentKeys.text, permanentKeys.door],
  ({ record, fill }) => {
    if (record[currentKeys.text]) return
    fill({
      [currentKeys.text]: record[permanentKeys.text],
      [currentKeys.door]: toText(record[currentKeys.door] || record[permanentKeys.door]),
      [currentKeys.region]: record[permanentKeys.region],
    })
  },
)

const REGION_NAME_KEYS = ['provinceName', 'cityName', 'districtName', 'townName', 'villageName']

/**
 * Updates an address's region codes after the doctor has selected a village. Some servers send a village without the
 * codes of the levels above, so levels with the same name keep their former code.
 */
async function updateRegionCodes({ record, fill }: Form, name: AddressType, village: Village): Promise<void> {
  const { codes, names, village: villageKey } = ADDRESS_KEYS[name]
  const hasRegionLevelCodes = name === 'permanent' && !!record.villageCode
  if (!record[villageKey] && !hasRegionLevelCodes) return
  const regionNames = REGION_NAME_KEYS.map((part) => toText(village[part]))
  const formerRegionLevels = getPermanentRegionLevels(record)
  const hasSameNamesDownTo = (lastLevel: number) =>
    REGION_NAME_KEYS.every((part, i) => i > lastLevel || formerRegionLevels[part] === regionNames[i])
  const levelCodeEntries = REGION_LEVELS.map((level, i) => {
    const codeKey = `${level}Code`
    return [codeKey, village[codeKey] || (hasSameNamesDownTo(i) ? formerRegionLevels[codeKey] : '')]
  })
  const fillRegionCodes = (path: readonly string[]) => {
    const regionValues = { [villageKey]: village.villageCode, [codes]: path, [names]: regionNames }
    fill({
      ...regionValues,
      ...(hasRegionLevelCodes &&
        getPermanentRegionLevels({ ...Object.fromEntries(levelCodeEntries), ...regionValues })),
    })
  }
  fillRegionCodes([])
  const regionPath = await getRegionPath(village.villageCode)
  if (regionPath.length && record[villageKey] === village.villageCode) fillRegionCodes(regionPath)
}

export function onVillageSelected(form: Form, name: AddressType, village: Village): void {
  const formerRecord = { ...form.record }
  void updateRegionCodes(form, name, village)
  setAddressRegion(form, name, REGION_NAME_KEYS.map((part) => toText(village[part])).join(''))
  // The current address is a copy of what the doctor had typed before selecting the village, so it is updated, too.
  if (name === 'permanent' && form.undoEntries.has(copyPermanentAddress))
    copyPermanentAddress(form, undefined, formerRecord)
}

const updateAddressRegions: FieldHandler = ({ record, fill }) => fill(getAddressRegions(record))

export const onPermanentAddressBlur = combineHandlers([updateAddressRegions, copyPermanentAddress])

/**
 * When the doctor types a new address, clears its door number if that is the number of the former or the permanent
 * address.
 */
const removeFormerDoorNumber = withUndo(
  [currentKeys.door],
  [currentKeys.text],
  ({ record, fill }, _value, before = record) => {
    const doorNumber = toText(record[currentKeys.door])
    // An address that ends with "201" doesn't have the door number "1".
    const endsWithDoorNumber = (address: unknown) =>
      toText(address).endsWith(doorNumber) && !/\d$/.test(toText(address).slice(0, -doorNumber.length))
    const newAddress = record[currentKeys.text]
    const belongsToKnownAddress =
      endsWithDoorNumber(before[currentKeys.text]) || doorNumber === record[permanentKeys.door]
    // If only the number was deleted from the text, the resident hasn't moved.
    if (
      doorNumber &&
      belongsToKnownAddress &&
      !endsWithDoorNumber(newAddress) &&
      newAddress !== before[currentKeys.region]
    )
      fill({ [currentKeys.door]: '' })
  },
)

export const onCurrentAddressBlur = combineHandlers([removeFormerDoorNumber, updateAddressRegions])

/** Creates the handler that updates an address when its door number is typed. */
export const createDoorNumberInputHandler = (name: AddressType): FieldHandler => {
  const { text, door, region } = ADDRESS_KEYS[name]
  const appendDoorNumber: FieldHandler = ({ record, fill }) => {
    if (record[region]) fill({ [text]: toText(record[region]) + toText(record[door]) })
  }
  const appendDoorNumberWithUndo = withUndo([text], [door], appendDoorNumber)
  return (form, value, before) => {
    // Can't be undone if the address lacked the former number, because an undo would restore that incomplete address.
    const hadDoorNumber = toText(form.record[text]).includes(toText(before?.[door]))
    return (hadDoorNumber ? appendDoorNumberWithUndo : appendDoorNumber)(form, value, before)
  }
}

/** Fills in an empty door number of the current address if both addresses are in the same region. */
const copyPermanentDoorNumber = withUndo(
  [currentKeys.text, currentKeys.door],
  [permanentKeys.door],
  (form) => {
    const { record } = form
    const region = toText(record[currentKeys.region])
    if (region && region === record[permanentKeys.region] && !record[currentKeys.door])
      setAddressRegion(form, 'current', region)
  },
)

export const onPermanentDoorNumberBlur: FieldHandler = (form, value, before) => {
  // Updates the current address if it is a copy of the permanent one.
  if (form.undoEntries.has(copyPermanentAddress)) copyPermanentAddress(form, value, before)
  copyPermanentDoorNumber(form, value, before)
}

/** Replaces the current address with the permanent one. */
export function overwriteCurrentAddress({ record, fill, settings }: Form): void {
  const shouldCopyRegionCodes = isSettingOn(settings().usePlatformRegion) || record[currentKeys.village]
  const regionParts = shouldCopyRegionCodes ? (['codes', 'names', 'village'] as const) : []
  for (const part of ['text', 'door', 'region', ...regionParts] as const) {
    const value = record[permanentKeys[part]]
    fill({ [currentKeys[part]]: Array.isArray(value) ? [...value] : (value ?? '') })
  }
}
