/** Saves the server's parameters: the hospital's stamp for contracts, and settings for all devices. */
import type { Server } from '@/api/server'
import { errorText } from '@/common/errors'
import { safeParse } from '@/common/text'
import { isRecord, toRecords } from '@/common/values'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import { toSettingsRecord } from '@/store/settings'

interface Parameter {
  paramKey: string
  paramValue?: string
}

/** Downloads the stamp, because contracts are also signed offline. Returns its address if that fails. */
async function fetchStamp(address: string | undefined, { posturl }: Server): Promise<string | undefined> {
  if (!address || address.startsWith('data:')) return address
  const url = URL.parse(address, posturl)?.href ?? address
  return platform.http.picture(url).catch((error) => {
    console.warn('下载公章失败', errorText(error))
    return url
  })
}

export async function saveParameters(list: unknown, server: Server): Promise<boolean> {
  const parameters = toRecords<Parameter>(list)
  if (!parameters.length) return false
  const values = Object.fromEntries(parameters.map(({ paramKey, paramValue }) => [paramKey, paramValue]))
  const app = useAppStore()
  app.setSignBookData({
    stampImgUrl: await fetchStamp(values.electronic_chop_img, server),
    hospital: values.BASE_HOS_NAME,
    hosNameCode: values.BASE_HOS_CODE,
  })
  // `appOptionConfig` can be an object, or a list of keys and values.
  const optionConfig = safeParse<unknown>(values.appOptionConfig, null)
  app.toSetOptions({
    ...toSettingsRecord(safeParse(values.appSetting)),
    ...(isRecord(optionConfig) || Array.isArray(optionConfig) ? { appOptionConfig: optionConfig } : {}),
  })
  return true
}
