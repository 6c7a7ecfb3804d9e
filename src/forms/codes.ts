/** Converts between the codes of options and their texts. */
import type { OptionItem } from '@/dictionary'
import { toCodes } from './conditions'

type Options = readonly OptionItem[]

/** Returns the code of the option with this text, or an empty text if there is none. */
export function getDicVal(options: Options, text: string): string {
  const option = options.find((item) => item.text === text)
  return option?.dictKey || option?.value || ''
}

/**
 * Converts codes of one option list into those of another, by the texts of the options. Omits options that the other
 * list lacks.
 */
export const translateCodes = (value: unknown, sourceOptions: Options, targetOptions: Options): string =>
  toCodes(value)
    .map((code) => sourceOptions.find((option) => option.value === code))
    .flatMap((option) => (option && getDicVal(targetOptions, option.text)) || [])
    .join(',')
