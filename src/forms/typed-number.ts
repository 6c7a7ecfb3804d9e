/** What a box for a number keeps of the typed text, and what it tells the doctor about the rest. */

export interface NumberLimits {
  /** Takes digits alone. */
  whole?: boolean
  /** Fewer digits are no number yet, and a sign behind them is a slip that goes with the next digit. */
  leastDigits?: number
  /** The number of a telephone, say, which people write with blanks and dashes. */
  grouped?: boolean
  /** Of something that can be parted: "1/2" is half a tablet. */
  parted?: boolean
  /** Decimals that are kept. */
  decimals?: number
  /** Stands in for anything larger. */
  maximum?: number
}

interface TypedNumber {
  text: string
  warning?: string
}

const NOT_A_NUMBER = '这里只能填数字'

/**
 * The point and the digits have other keys on other keyboards, and a key may be hit twice. A blank before the point
 * belongs to the number, a stroke at the beginning to none.
 */
const withUsualSigns = (typed: string) =>
  typed
    .normalize('NFKC')
    .replace(/[,、。]/g, '.')
    .replace(/^[\s/]+|\s+(?=\.)/g, '')
    .replace(/\.{2,}/g, '.')

function limitDecimals(text: string, decimals: number, maximum: number): TypedNumber {
  const [whole = '', ...rest] = text.replace(/[^\d.]/g, '').split('.')
  const fraction = rest.join('')
  const limited = rest.length ? `${whole}.${fraction.slice(0, decimals)}` : whole
  if (Number(limited) > maximum) return { text: String(maximum), warning: `最大${maximum}` }
  if (fraction.length <= decimals) return { text: limited }
  return { text: limited, warning: `只能${'零一二三四'[decimals]}位小数` }
}

/** "139 1111-2222" is one number. Copies bring along marks that nobody sees, the country, and the end of the sentence. */
export const removeDigitGrouping = (typed: string): string =>
  typed
    .normalize('NFKC')
    .replace(/[\s\p{Dash}\p{Cf}]/gu, '')
    .replace(/[。.]$/, '')
    .replace(/^\+86(?=1\d{10}$)/, '')

/** Two numbers never become one: "1-2" is no 12. */
export function readTypedNumber(typed: string, before: string, limits: NumberLimits = {}): TypedNumber {
  const { whole, leastDigits = 1, grouped, parted, decimals, maximum = Number.POSITIVE_INFINITY } = limits
  const text = withUsualSigns(grouped ? removeDigitGrouping(typed) : typed)
  const [, first = '', next] = text.match(/^(\d+)\W+(\d+)$/) ?? []
  const isSlip = first.length < leastDigits && /\W$/.test(before)
  if (next && isSlip) return readTypedNumber(first + next, before, limits)
  const [, parts, of] = (parted && text.match(/^(\d+)\/([2-9]?)$/)) || []
  if (parts) return { text: of ? String(Number((Number(parts) / Number(of)).toFixed(3))) : text }
  // A sign behind the number stays until the box is left: without it the next digit would join the number.
  const [, number, sign] = text.match(whole ? /^(\d+)(\W+)$/ : /^(\d+\.?\d*)([^\w.]+)$/) ?? []
  if (number) return { text: readTypedNumber(number, '', limits).text + sign, warning: NOT_A_NUMBER }
  if (decimals !== undefined && !/\d[^\w.]/.test(text)) return limitDecimals(text, decimals, maximum)
  if ((whole ? /^\d*$/ : /^\d*\.?\d*$/).test(text)) return { text }
  const numbers = text.match(whole ? /\d+/g : /\d+(\.\d*)?/g) ?? []
  if (numbers.length < 2) return { text: numbers[0] ?? '', warning: NOT_A_NUMBER }
  // What came from elsewhere can be deleted letter by letter.
  return { text: typed.length < before.length ? typed : before, warning: NOT_A_NUMBER }
}
