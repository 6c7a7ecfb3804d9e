/** The lists that come together as the server's system data, and where each is kept. */
import { isBlank, isRecord, toRecords } from '@/common/values'
import { setCachedConfig } from '@/config/cache'
import { isSettingOn } from '@/config/settings'
import type { Doctor } from '@/config/types'
import { type Region, updateBladeRegionDB } from '@/dictionary/regions'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import { replaceDietaryPlans } from './dietary-plans'

type Keep = (list: Record<string, unknown>[]) => void | Promise<void>

const keepAs =
  (key: string): Keep =>
  (list) => {
    setCachedConfig(key, list)
  }

/** "blood_sugar_value" is `bloodSugarValue` in a form. */
const fieldTrans = (name: unknown) =>
  typeof name === 'string' ? name.replace(/_+(.?)/g, (_, letter: string) => letter.toUpperCase()) : name

let regions: Region[] = []

const lists: Record<string, Keep> = {
  medicalLibraryList: keepAs('drugLibrary'),
  diabatesEntrySetList: keepAs('completRateTnb'),
  hyptensEntrySetList: keepAs('completRateGxy'),
  /** Who has no number can't be told from nobody. */
  doctorList(list) {
    const numbered = (list as Doctor[]).filter(({ doctorNo }) => !isBlank(doctorNo))
    if (numbered.length) useAppStore().setDoctorList(numbered)
  },
  townsVillagesList: keepAs('townsVillagesList'),
  regionList(list) {
    regions = list as Region[]
  },
  /** Only some items of a check-up are carried into the next. */
  checklstEntrySetList(list) {
    const carried = list.filter(({ entryFrom }) => String(entryFrom) === '1')
    setCachedConfig(
      'checklstEntrySetList',
      carried.map((entry) => ({ ...entry, markCode: fieldTrans(entry.attributeCode) })),
    )
  },
  tcmSetList: replaceDietaryPlans,
}

/** A list that is missing or empty leaves the earlier one in place. */
export async function saveSystemData(data: unknown): Promise<boolean> {
  if (!isRecord(data)) return false
  for (const [name, keep] of Object.entries(lists)) {
    const list = toRecords(data[name])
    if (list.length) await keep(list)
  }
  platform.storage.set('sysDataLastUpdateTime', Date.now())
  return true
}

/** Whether the device needs the regions is a setting, which the server sends after them. */
export async function saveRegions(): Promise<void> {
  const received = regions
  regions = []
  if (received.length && isSettingOn(useAppStore().setOptions.usePlatformRegion))
    await updateBladeRegionDB(received)
}
