/** Updates the application's settings from the server. */
import { getParamsList } from '@/api/endpoints'
import { safeParse } from '@/common/text'
import { isBlank, toRecords } from '@/common/values'
import { getSetOptions } from '@/config/cache'
import { parseOptionConfig } from '@/config/settings'
import type { SetOptions } from '@/config/types'
import { applyAppOptionConfigValueOverrides, toSettingsRecord } from '@/store/settings'

/** Adds the settings that diabetes visits always need. */
export const addGlucoseSettings = (options: SetOptions): SetOptions => ({
  ...options,
  diabetesVisit: { ...options.diabetesVisit, fasBdGluMgRequired: true, posBdGluMgRequired: false },
})

/**
 * Returns the stored settings with the server's changes, or an error message. Returns undefined if the request failed
 * and has already shown a message.
 */
export async function fetchMergedSettings(): Promise<SetOptions | string | undefined> {
  // Anything but a list counts as a failed request.
  const parameters = await getParamsList<unknown[]>({})
  if (!Array.isArray(parameters)) return undefined
  const getParameter = (name: string) =>
    toRecords(parameters).find(({ paramKey }) => paramKey === name)?.paramValue
  const appSetting = getParameter('appSetting')
  // A missing parameter is reported, but a blank one is valid: it counts as an empty record, and
  // the stored settings stay as they are.
  if (appSetting === undefined) return '随访后台未设置app设置'
  // The null fallback marks text that can't be parsed. Since typeof null is also 'object', the
  // next line needs its second check. Lists pass it, and toSettingsRecord deals with them.
  const parsedSetting = isBlank(appSetting) ? {} : safeParse<unknown>(appSetting, null)
  if (typeof parsedSetting !== 'object' || !parsedSetting) return '服务器的设置无法识别，本机的设置没有改变'
  const serverSettings = toSettingsRecord(parsedSetting)
  // The server's diabetes fields replace stored ones of the same name, and the others stay.
  // addGlucoseSettings runs last in every successful return, so its two fields win over both
  // sources.
  const options: SetOptions = {
    ...getSetOptions(),
    diabetesVisit: { ...getSetOptions().diabetesVisit, ...toSettingsRecord(serverSettings.diabetesVisit) },
  }
  // A configuration inside appSetting takes precedence over the separate parameter, which is read
  // only if the first is null or undefined.
  const optionConfig = serverSettings.appOptionConfig ?? safeParse(getParameter('appOptionConfig'))
  const parsedOptionConfig = parseOptionConfig(optionConfig)
  // Without any usable entry, the stored appOptionConfig is kept instead of being replaced by an
  // empty one.
  if (!Object.keys(parsedOptionConfig).length) return addGlucoseSettings(options)
  applyAppOptionConfigValueOverrides(options, optionConfig)
  // This value sits one level deeper, inside followPhoto, so it is copied separately. If it is
  // absent, the stored choice stays. Otherwise only a real `true` turns the setting on.
  const autoSavePhotos = toSettingsRecord(parsedOptionConfig.followPhoto?.autoSaveLocal).value
  if (autoSavePhotos !== undefined) options.followPhotoAutoSaveLocal = autoSavePhotos === true
  // Stores the configuration as received, not the parsed form, so readers have to pass it through
  // parseOptionConfig again.
  return addGlucoseSettings({ ...options, appOptionConfig: optionConfig })
}
