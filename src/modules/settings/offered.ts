/** Which settings the page offers: the server can hide them, and show those that few installations need. */
import { isRecord } from '@/common/values'
import { isOn, optionEntries, SETTINGS, type SettingName, settingOf } from '@/config/settings'
import type { SetOptions } from '@/config/types'

const isShown = (show: unknown) => show !== false && show !== 'false'

export function isOffered(name: SettingName, options: SetOptions): boolean {
  const { hidden, with: other } = settingOf(name)
  if (other && !isOn(options[other as SettingName])) return false
  const entries = optionEntries(options.appOptionConfig)
  const entry = name === 'followPhotoAutoSaveLocal' ? entries.followPhoto?.autoSaveLocal : entries[name]
  return isRecord(entry) && 'show' in entry ? isShown(entry.show) : !hidden
}

/** In the order of the table. */
export const settingsIn = (group: string, options: SetOptions): SettingName[] =>
  (Object.keys(SETTINGS) as SettingName[]).filter(
    (name) => settingOf(name).group === group && isOffered(name, options),
  )
