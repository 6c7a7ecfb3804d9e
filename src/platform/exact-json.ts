import { parse } from 'lossless-json'

const LONG_INTEGER_PATTERN = /([[,:]\s*)(-?\d{16,})(?=\s*[,}\]])/g

/** Leaves integers beyond 2^53 as text: the servers' identifiers have 19 digits, which a number would round. */
function parseNumber(numberText: string): string | number {
  const number = Number(numberText)
  return Number.isSafeInteger(number) || !/^-?\d+$/.test(numberText) ? number : numberText
}

/** Parses JSON without rounding long integers. Returns any other text unchanged. */
export function parseExactJson(text: string): unknown {
  try {
    // Quoting the long integers is many times faster than the exact parser, which matters for replies of many MB. If the
    // pattern matches inside a string, the added quotes make the JSON invalid, and the exact parser takes over.
    return JSON.parse(
      text.replace(LONG_INTEGER_PATTERN, (match, prefix: string, digits: string) =>
        typeof parseNumber(digits) === 'string' ? `${prefix}"${digits}"` : match,
      ),
    )
  } catch {
    try {
      return parse(text, undefined, parseNumber)
    } catch {
      return text
    }
  }
}
