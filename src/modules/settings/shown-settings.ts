/** Selects the settings that the page shows. The server can hide settings, and show those that are hidden by default. */
import { isRecord } from '@/common/values'
import {
  getSettingDefinition,
  isSettingOn,
  parseOptionConfig,
  SETTING_DEFINITIONS,
  type SettingName,
} from '@/config/settings'
import type { SetOptions } from '@/config/types'

/**
 * Only false, as a boolean or as text, hides a setting. Other values, even null, count as shown.
 */
const isShowFlagOn = (show: unknown) => show !== false && show !== 'false'

export function isSettingShown(name: SettingName, options: SetOptions): boolean {
  const { hidden, with: requiredSetting } = getSettingDefinition(name)
  // Checked before the server's flag, so `show: true` can't bring up a setting while the one it
  // depends on is off.
  if (requiredSetting && !isSettingOn(options[requiredSetting as SettingName])) return false
  const optionConfig = parseOptionConfig(options.appOptionConfig)
  const settingConfig =
    name === 'followPhotoAutoSaveLocal' ? optionConfig.followPhoto?.autoSaveLocal : optionConfig[name]
  // The server decides only if its entry has a `show` key. For a setting hidden by default, {
  // show: true } reveals it, but { value: true } alone leaves it hidden.
  return isRecord(settingConfig) && 'show' in settingConfig ? isShowFlagOn(settingConfig.show) : !hidden
}

/**
 * The result follows the key order of SETTING_DEFINITIONS, so moving an entry there moves it on
 * the page. A group without shown settings gives an empty list.
 */
export const getShownSettingsOfGroup = (group: string, options: SetOptions): SettingName[] =>
  (Object.keys(SETTING_DEFINITIONS) as SettingName[]).filter(
    (name) => getSettingDefinition(name).group === group && isSettingShown(name, options),
  )
