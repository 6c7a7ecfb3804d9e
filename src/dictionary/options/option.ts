/** One choice of a form. Codes are texts: "0201" is not "201". */
export interface OptionItem {
  text: string
  value: string
  /** Choices from the server bring these along; `value` and `text` repeat the first two. */
  dictKey?: string
  dictValue?: string
  remark?: string
}

/** `options('1 门诊', '2 家庭')`: each item is its code, a blank and its label. */
export function createOptions(...items: `${string} ${string}`[]): OptionItem[] {
  return items.map((item) => {
    const blank = item.indexOf(' ')
    return { value: item.slice(0, blank), text: item.slice(blank + 1) }
  })
}

/** A list that only the server can fill shows one blank choice until then. */
export const serverOnlyOptions: OptionItem[] = [{ value: '', text: '' }]
