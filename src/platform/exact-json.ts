import { parse } from 'lossless-json'

const LONG_NUMBER_VALUE = /([[,:]\s*)(-?\d{16,})(?=\s*[,}\]])/g

/** Whole numbers beyond 2^53 stay exact as texts: the servers' identifiers have 19 digits. */
function toValue(digits: string): string | number {
  const number = Number(digits)
  return Number.isSafeInteger(number) || !/^-?\d+$/.test(digits) ? number : digits
}

/** JSON as values; anything else as the text it is. */
export function parseExactJson(text: string): unknown {
  try {
    // Many times faster than the exact parser, which matters for replies of many MB. Should the pattern match
    // inside a text, the quotes added there end that text early, and what follows can't be JSON any more.
    return JSON.parse(
      text.replace(LONG_NUMBER_VALUE, (match, before: string, digits: string) =>
        typeof toValue(digits) === 'string' ? `${before}"${digits}"` : match,
      ),
    )
  } catch {
    try {
      return parse(text, undefined, toValue)
    } catch {
      return text
    }
  }
}
