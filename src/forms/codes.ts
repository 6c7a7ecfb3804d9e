/** Between the codes that records hold and the texts that doctors read. */
import type { OptionItem } from '@/dictionary'
import { toCodes } from './conditions'

type Options = readonly OptionItem[]

/** The code of the option that says this; the empty text when none does. */
export function getDicVal(options: Options, text: string): string {
  const option = options.find((item) => item.text === text)
  return option?.dictKey || option?.value || ''
}

/** The same choices in the codes of another list; what that list doesn't offer is left out. */
export const translateCodes = (value: unknown, from: Options, to: Options): string =>
  toCodes(value)
    .map((code) => from.find((option) => option.value === code))
    .flatMap((option) => (option && getDicVal(to, option.text)) || [])
    .join(',')
