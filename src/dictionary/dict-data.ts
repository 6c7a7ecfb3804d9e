/** Downloaded lists in the form in which pickers take them. */
import { getDictionaryMap, getDoctorList, getTownsVillagesList as getStoredVillages } from '@/config/cache'
import type { DictionaryItem, Village } from '@/config/types'
import type { OptionItem } from './options/option'

export { getDoctorList } from '@/config/cache'

/** What the server's dictionary lists under a code; nothing until it was downloaded. */
export const getDictionaryEntries = (code: string): DictionaryItem[] =>
  getDictionaryMap().find((dictionary) => dictionary.code === code)?.children ?? []

/** What the server's dictionary offers, or the usual choices until it was downloaded. */
export const createDictionaryOptions = (code: string, usual: OptionItem[]) => (): OptionItem[] => {
  const entries = getDictionaryEntries(code)
  return entries.length
    ? entries.map(({ dictKey, dictValue }) => ({ value: String(dictKey), text: dictValue }))
    : usual
}

export const getDoctorOptions = (): OptionItem[] =>
  getDoctorList().map(({ doctorNo, name }) => ({ value: String(doctorNo), text: name }))

export const getGridOptions = (): OptionItem[] =>
  getStoredVillages().map(({ villageCode, villageName }) => ({
    value: String(villageCode),
    text: villageName,
  }))

/** Empty for a grid that the device doesn't know. */
export const getGridName = (code: unknown): string =>
  getGridOptions().find(({ value }) => value === String(code))?.text ?? ''

export type VillageChoice = Village & { key: string; text: string }

let source: Village[] | undefined
let choices: VillageChoice[] = []

/** The same list for as long as the stored one stays the same. */
export function getTownsVillagesList(): VillageChoice[] {
  const villages = getStoredVillages()
  if (villages === source) return choices
  source = villages
  try {
    choices = Array.isArray(villages)
      ? villages.map((village) => ({ key: village.villageCode, text: village.villageName, ...village }))
      : []
  } catch (error) {
    console.error('Error loading townsVillagesList', error)
    choices = []
  }
  return choices
}
