/** The server's parameters: the hospital's stamp on contracts, and settings that it gives to every device. */
import { safeParse } from '@/common/text'
import { isRecord, recordsOf } from '@/common/values'
import { useAppStore } from '@/store/app'

interface Parameter {
  paramKey: string
  paramValue?: string
}

export function keepParameters(list: unknown): boolean {
  const parameters = recordsOf<Parameter>(list)
  if (!parameters.length) return false
  const values = Object.fromEntries(parameters.map(({ paramKey, paramValue }) => [paramKey, paramValue]))
  const app = useAppStore()
  app.setSignBookData({
    stampImgUrl: values.electronic_chop_img,
    hospital: values.BASE_HOS_NAME,
    hosNameCode: values.BASE_HOS_CODE,
  })
  const optionConfig = safeParse<unknown>(values.appOptionConfig, null)
  app.toSetOptions({
    ...safeParse<object>(values.appSetting),
    ...(isRecord(optionConfig) ? { appOptionConfig: optionConfig } : {}),
  })
  return true
}
