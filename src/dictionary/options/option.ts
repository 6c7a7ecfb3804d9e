/** An option of a form. Its `value` is a text, because "0201" and "201" are different codes. */
export interface OptionItem {
  text: string
  value: string
  /** Only options from the server have these keys. `dictKey` repeats `value`, and `dictValue` repeats `text`. */
  dictKey?: string
  dictValue?: string
  remark?: string
}

/** Creates options from texts with a code, a space and a label, such as "1 门诊". */
export function createOptions(...items: `${string} ${string}`[]): OptionItem[] {
  return items.map((item) => {
    const spaceIndex = item.indexOf(' ')
    return { value: item.slice(0, spaceIndex), text: item.slice(spaceIndex + 1) }
  })
}

/** A single blank option, shown until the server's options are downloaded. */
export const placeholderOptions: OptionItem[] = [{ value: '', text: '' }]
