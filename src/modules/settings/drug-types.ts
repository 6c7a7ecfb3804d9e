import { getDictionaryMap } from '@/config/cache'

const CODE = 'app_medicine_type'

/** For whoever supports the doctors: which kinds of drugs the server knows, in the developer console. */
export function logDrugTypes(): void {
  const dictionaries = getDictionaryMap()
  const types = dictionaries.find(({ code }) => code === CODE)?.children
  if (types)
    console.info(CODE, Object.fromEntries(types.map(({ dictKey, dictValue }) => [dictKey, dictValue])))
  else
    console.warn(
      `没有字典 ${CODE}`,
      dictionaries.map(({ code }) => code),
    )
}
