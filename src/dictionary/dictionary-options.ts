/** Converts downloaded lists to options for pickers. */
import { getDictionaryMap, getDoctorList, getTownsVillagesList as getStoredVillages } from '@/config/cache'
import type { DictionaryItem, Village } from '@/config/types'
import type { OptionItem } from './options/option'

export { getDoctorList } from '@/config/cache'

/** Returns the entries of a downloaded dictionary, or an empty list before the download. */
export const getDictionaryEntries = (code: string): DictionaryItem[] =>
  getDictionaryMap().find((dictionary) => dictionary.code === code)?.children ?? []

/** Creates a function that returns the options from the server's dictionary, or the default ones before the download. */
export const createDictionaryOptionsGetter =
  (code: string, defaultOptions: OptionItem[]) => (): OptionItem[] => {
    const entries = getDictionaryEntries(code)
    return entries.length
      ? entries.map(({ dictKey, dictValue }) => ({ value: String(dictKey), text: dictValue }))
      : defaultOptions
  }

export const getDoctorOptions = (): OptionItem[] =>
  getDoctorList().map(({ doctorNo, name }) => ({ value: String(doctorNo), text: name }))

export const getGridOptions = (): OptionItem[] =>
  getStoredVillages().map(({ villageCode, villageName }) => ({
    value: String(villageCode),
    text: villageName,
  }))

/** Returns an empty text for an unknown grid. */
export const getGridName = (code: unknown): string =>
  getGridOptions().find(({ value }) => value === String(code))?.text ?? ''

export type VillageOption = Village & { key: string; text: string }

let villagesOfCachedOptions: Village[] | undefined
let cachedVillageOptions: VillageOption[] = []

/** Returns the same array until other villages are stored. */
export function getTownsVillagesList(): VillageOption[] {
  const villages = getStoredVillages()
  if (villages === villagesOfCachedOptions) return cachedVillageOptions
  villagesOfCachedOptions = villages
  try {
    cachedVillageOptions = Array.isArray(villages)
      ? villages.map((village) => ({ key: village.villageCode, text: village.villageName, ...village }))
      : []
  } catch (error) {
    console.error('Error loading townsVillagesList', error)
    cachedVillageOptions = []
  }
  return cachedVillageOptions
}
