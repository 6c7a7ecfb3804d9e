/** Extracts the number from what the doctor types, and returns a warning about the rest. */

export interface NumberLimits {
  /** Allows only digits. */
  whole?: boolean
  /** The minimum number of digits. A separator after fewer digits is a typo: with 2, "1.4" becomes "14". */
  leastDigits?: number
  /** Removes spaces and dashes, as in phone numbers. */
  grouped?: boolean
  /** Converts fractions: "1/2" of a tablet becomes "0.5". */
  parted?: boolean
  /** The maximum number of decimals. */
  decimals?: number
  /** Replaces larger numbers. */
  maximum?: number
}

interface ParsedNumber {
  text: string
  warning?: string
}

const NUMBERS_ONLY_WARNING = '这里只能填数字'

/**
 * Converts the decimal separators of other keyboards to points. Removes repeated points, spaces before a point, and
 * spaces and slashes at the beginning.
 */
const normalizeSeparators = (typedText: string) =>
  typedText
    .normalize('NFKC')
    .replace(/[,、。]/g, '.')
    .replace(/^[\s/]+|\s+(?=\.)/g, '')
    .replace(/\.{2,}/g, '.')

function limitDecimals(text: string, decimals: number, maximum: number): ParsedNumber {
  const [integerPart = '', ...decimalParts] = text.replace(/[^\d.]/g, '').split('.')
  const fraction = decimalParts.join('')
  const limitedText = decimalParts.length ? `${integerPart}.${fraction.slice(0, decimals)}` : integerPart
  if (Number(limitedText) > maximum) return { text: String(maximum), warning: `最大${maximum}` }
  if (fraction.length <= decimals) return { text: limitedText }
  return { text: limitedText, warning: `只能${'零一二三四'[decimals]}位小数` }
}

/**
 * Removes spaces, dashes and invisible characters, as in "139 1111-2222". Also removes the country code and the full
 * stop that may have been copied with a phone number.
 */
export const removeDigitGrouping = (typedText: string): string =>
  typedText
    .normalize('NFKC')
    .replace(/[\s\p{Dash}\p{Cf}]/gu, '')
    .replace(/[。.]$/, '')
    .replace(/^\+86(?=1\d{10}$)/, '')

/** Returns the number in the typed text. Two numbers are never joined: "1-2" doesn't become "12". */
export function parseTypedNumber(
  typedText: string,
  formerText: string,
  limits: NumberLimits = {},
): ParsedNumber {
  const { whole, leastDigits = 1, grouped, parted, decimals, maximum = Number.POSITIVE_INFINITY } = limits
  const normalizedText = normalizeSeparators(grouped ? removeDigitGrouping(typedText) : typedText)
  const [, number = '', nextNumber] = normalizedText.match(/^(\d+)\W+(\d+)$/) ?? []
  const isMistypedSeparator = number.length < leastDigits && /\W$/.test(formerText)
  if (nextNumber && isMistypedSeparator) return parseTypedNumber(number + nextNumber, formerText, limits)
  const [, numerator, denominator] = (parted && normalizedText.match(/^(\d+)\/([2-9]?)$/)) || []
  if (numerator)
    return {
      text: denominator
        ? String(Number((Number(numerator) / Number(denominator)).toFixed(3)))
        : normalizedText,
    }
  // Keeps a separator behind the number until the input loses focus. Otherwise the next digit would be appended to the
  // number.
  const [, finishedNumber, nextSign] =
    normalizedText.match(whole ? /^(\d+)(\W+)$/ : /^(\d+\.?\d*)([^\w.]+)$/) ?? []
  if (finishedNumber)
    return {
      text: parseTypedNumber(finishedNumber, '', limits).text + nextSign,
      warning: NUMBERS_ONLY_WARNING,
    }
  if (decimals !== undefined && !/\d[^\w.]/.test(normalizedText))
    return limitDecimals(normalizedText, decimals, maximum)
  if ((whole ? /^\d*$/ : /^\d*\.?\d*$/).test(normalizedText)) return { text: normalizedText }
  const numbers = normalizedText.match(whole ? /\d+/g : /\d+(\.\d*)?/g) ?? []
  if (numbers.length < 2) return { text: numbers[0] ?? '', warning: NUMBERS_ONLY_WARNING }
  // A text with several numbers, which was copied or stored before, can only be deleted character by character.
  return {
    text: typedText.length < formerText.length ? typedText : formerText,
    warning: NUMBERS_ONLY_WARNING,
  }
}
