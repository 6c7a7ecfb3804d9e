import { getDictionaryMap } from '@/config/cache'

const DRUG_TYPES_DICTIONARY_CODE = 'app_medicine_type'

/** Prints the server's drug types in the browser's console, for support staff. */
export function logDrugTypes(): void {
  const dictionaries = getDictionaryMap()
  const drugTypes = dictionaries.find(({ code }) => code === DRUG_TYPES_DICTIONARY_CODE)?.children
  if (drugTypes)
    console.info(
      DRUG_TYPES_DICTIONARY_CODE,
      Object.fromEntries(drugTypes.map(({ dictKey, dictValue }) => [dictKey, dictValue])),
    )
  else
    console.warn(
      `没有字典 ${DRUG_TYPES_DICTIONARY_CODE}`,
      dictionaries.map(({ code }) => code),
    )
}
