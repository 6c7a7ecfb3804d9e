/** Downloaded lists in the form in which pickers take them. */
import { getTownsVillagesList as getStoredVillages } from '@/config/cache'
import type { Village } from '@/config/types'

export { getDoctorList } from '@/config/cache'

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
