/** Takes over the settings that the server holds for the application. */
import { getParamsList } from '@/api/endpoints'
import { safeParse } from '@/common/text'
import { isBlank, toRecords } from '@/common/values'
import { getSetOptions } from '@/config/cache'
import { parseOptionConfig } from '@/config/settings'
import type { SetOptions } from '@/config/types'
import { applyAppOptionConfigValueOverrides, toSettingsRecord } from '@/store/settings'

/** What the forms of diabetes visits always ask for. */
export const addGlucoseSettings = (options: SetOptions): SetOptions => ({
  ...options,
  diabetesVisit: { ...options.diabetesVisit, fasBdGluMgRequired: true, posBdGluMgRequired: false },
})

/** The stored settings with what the server imposes; nothing when it has told why there are none. */
export async function fetchSettings(): Promise<SetOptions | string | undefined> {
  const list = await getParamsList<unknown[]>({})
  if (!Array.isArray(list)) return undefined
  const parameter = (name: string) => toRecords(list).find(({ paramKey }) => paramKey === name)?.paramValue
  const setting = parameter('appSetting')
  if (setting === undefined) return '随访后台未设置app设置'
  const parsed = isBlank(setting) ? {} : safeParse<unknown>(setting, null)
  if (typeof parsed !== 'object' || !parsed) return '服务器的设置无法识别，本机的设置没有改变'
  const sent = toSettingsRecord(parsed)
  const options: SetOptions = {
    ...getSetOptions(),
    diabetesVisit: { ...getSetOptions().diabetesVisit, ...toSettingsRecord(sent.diabetesVisit) },
  }
  const config = sent.appOptionConfig ?? safeParse(parameter('appOptionConfig'))
  const entries = parseOptionConfig(config)
  if (!Object.keys(entries).length) return addGlucoseSettings(options)
  applyAppOptionConfigValueOverrides(options, config)
  const autoSave = toSettingsRecord(entries.followPhoto?.autoSaveLocal).value
  if (autoSave !== undefined) options.followPhotoAutoSaveLocal = autoSave === true
  return addGlucoseSettings({ ...options, appOptionConfig: config })
}
