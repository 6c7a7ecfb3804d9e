/** Which settings the page offers: the server can hide them, and show those that few installations need. */
import { isRecord } from '@/common/values'
import {
  getSettingDefinition,
  isSettingOn,
  parseOptionConfig,
  SETTINGS,
  type SettingName,
} from '@/config/settings'
import type { SetOptions } from '@/config/types'

const isShown = (show: unknown) => show !== false && show !== 'false'

export function isOffered(name: SettingName, options: SetOptions): boolean {
  const { hidden, with: other } = getSettingDefinition(name)
  if (other && !isSettingOn(options[other as SettingName])) return false
  const entries = parseOptionConfig(options.appOptionConfig)
  const entry = name === 'followPhotoAutoSaveLocal' ? entries.followPhoto?.autoSaveLocal : entries[name]
  return isRecord(entry) && 'show' in entry ? isShown(entry.show) : !hidden
}

/** In the order of the table. */
export const getSettingsOfGroup = (group: string, options: SetOptions): SettingName[] =>
  (Object.keys(SETTINGS) as SettingName[]).filter(
    (name) => getSettingDefinition(name).group === group && isOffered(name, options),
  )
