/** Saves the lists that the server sends together as its system data. */
import { isBlank, isRecord, toRecords } from '@/common/values'
import { setCachedConfig } from '@/config/cache'
import { isSettingOn } from '@/config/settings'
import type { Doctor } from '@/config/types'
import { type Region, updateBladeRegionDB } from '@/dictionary/regions'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import { replaceDietaryPlans } from './dietary-plans'

type ListSaver = (list: Record<string, unknown>[]) => void | Promise<void>

const createCacheSaver =
  (key: string): ListSaver =>
  (list) => {
    setCachedConfig(key, list)
  }

/** Converts "blood_sugar_value" into "bloodSugarValue". */
const fieldTrans = (name: unknown) =>
  typeof name === 'string' ? name.replace(/_+(.?)/g, (_, letter: string) => letter.toUpperCase()) : name

let receivedRegions: Region[] = []

const LIST_SAVERS: Record<string, ListSaver> = {
  medicalLibraryList: createCacheSaver('drugLibrary'),
  diabatesEntrySetList: createCacheSaver('completRateTnb'),
  hyptensEntrySetList: createCacheSaver('completRateGxy'),
  /** Skips doctors without a number: an empty number means that no doctor is selected. */
  doctorList(list) {
    const doctorsWithNumber = (list as Doctor[]).filter(({ doctorNo }) => !isBlank(doctorNo))
    if (doctorsWithNumber.length) useAppStore().setDoctorList(doctorsWithNumber)
  },
  townsVillagesList: createCacheSaver('townsVillagesList'),
  regionList(list) {
    receivedRegions = list as Region[]
  },
  /** Saves only the items that are carried over into the next check-up. */
  checklstEntrySetList(list) {
    const carriedOverItems = list.filter(({ entryFrom }) => String(entryFrom) === '1')
    setCachedConfig(
      'checklstEntrySetList',
      carriedOverItems.map((entry) => ({ ...entry, markCode: fieldTrans(entry.attributeCode) })),
    )
  },
  tcmSetList: replaceDietaryPlans,
}

/** Saves all lists of the system data. If one is missing or empty, the earlier one stays. */
export async function saveSystemData(data: unknown): Promise<boolean> {
  if (!isRecord(data)) return false
  for (const [name, saveList] of Object.entries(LIST_SAVERS)) {
    const list = toRecords(data[name])
    if (list.length) await saveList(list)
  }
  platform.storage.set('sysDataLastUpdateTime', Date.now())
  return true
}

/**
 * Saves the received regions if the settings require it. Called at the end, because the server sends the settings after
 * the regions.
 */
export async function saveReceivedRegions(): Promise<void> {
  const regionsToSave = receivedRegions
  receivedRegions = []
  if (regionsToSave.length && isSettingOn(useAppStore().setOptions.usePlatformRegion))
    await updateBladeRegionDB(regionsToSave)
}
