/** Saves the server's parameters: the hospital's stamp for contracts, and settings for all devices. */
import type { SyncServer } from '@/api/server'
import { errorText } from '@/common/errors'
import { safeParse } from '@/common/text'
import { isRecord, toRecords } from '@/common/values'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import { toSettingsRecord } from '@/store/settings'

interface ServerParameter {
  paramKey: string
  paramValue?: string
}

/** Downloads the stamp, because contracts are also signed offline. Returns its address if that fails. */
async function fetchStampImage(
  stampAddress: string | undefined,
  { posturl }: SyncServer,
): Promise<string | undefined> {
  if (!stampAddress || stampAddress.startsWith('data:')) return stampAddress
  const url = URL.parse(stampAddress, posturl)?.href ?? stampAddress
  return platform.http.picture(url).catch((error) => {
    console.warn('下载公章失败', errorText(error))
    return url
  })
}

export async function saveParameters(list: unknown, server: SyncServer): Promise<boolean> {
  const parameters = toRecords<ServerParameter>(list)
  if (!parameters.length) return false
  const parameterValues = Object.fromEntries(
    parameters.map(({ paramKey, paramValue }) => [paramKey, paramValue]),
  )
  const appStore = useAppStore()
  appStore.setSignBookData({
    stampImgUrl: await fetchStampImage(parameterValues.electronic_chop_img, server),
    hospital: parameterValues.BASE_HOS_NAME,
    hosNameCode: parameterValues.BASE_HOS_CODE,
  })
  // `appOptionConfig` can be an object, or a list of keys and values.
  const optionConfig = safeParse<unknown>(parameterValues.appOptionConfig, null)
  appStore.toSetOptions({
    ...toSettingsRecord(safeParse(parameterValues.appSetting)),
    ...(isRecord(optionConfig) || Array.isArray(optionConfig) ? { appOptionConfig: optionConfig } : {}),
  })
  return true
}
