/**
 * A page address and its parsed parameters. Values may contain a record's JSON as plain text, with any "&", "=", "#" and
 * "?" that the doctor typed. So a value that begins with "{" or "[" ends at its closing bracket, not at the next "&".
 */
export interface ParsedAddress {
  /** With a leading slash if the address has one. */
  path: string
  query: Record<string, string>
}

export function parseAddress(address: string): ParsedAddress {
  const queryStart = address.indexOf('?')
  if (queryStart < 0) return { path: address, query: {} }

  const query = new Map<string, string>()
  let position = queryStart + 1
  while (position < address.length) {
    const parameterEnd = findParameterEnd(address, position)
    const equalsPosition = address.indexOf('=', position)
    const nameEnd = equalsPosition >= 0 && equalsPosition < parameterEnd ? equalsPosition : parameterEnd
    const name = decodeIfPossible(address.slice(position, nameEnd))
    const text = address.slice(nameEnd + 1, parameterEnd)
    const value = looksLikeJson(text) ? text : decodeIfPossible(text)
    // A repeated parameter without a value doesn't overwrite the earlier one.
    if (name && (value || !query.has(name))) query.set(name, value)
    position = parameterEnd + 1
  }
  return { path: address.slice(0, queryStart), query: Object.fromEntries(query) }
}

const looksLikeJson = (text: string) => text.startsWith('{') || text.startsWith('[')

function findParameterEnd(address: string, from: number): number {
  const nextAmpersand = address.indexOf('&', from)
  const plainValueEnd = nextAmpersand < 0 ? address.length : nextAmpersand
  const equalsPosition = address.indexOf('=', from)
  if (
    equalsPosition < 0 ||
    equalsPosition > plainValueEnd ||
    !looksLikeJson(address.slice(equalsPosition + 1, equalsPosition + 2))
  )
    return plainValueEnd
  const jsonEnd = findJsonEnd(address, equalsPosition + 1)
  const ampersandAfterJson = address.indexOf('&', jsonEnd)
  return ampersandAfterJson < 0 ? address.length : ampersandAfterJson
}

/** Returns the position after the bracket that closes the one at `from`, or `from` itself if none does. */
function findJsonEnd(text: string, from: number): number {
  let depth = 0
  let isInString = false
  for (let position = from; position < text.length; position++) {
    const char = text[position]
    if (isInString) {
      if (char === '\\') position++
      else if (char === '"') isInString = false
    } else if (char === '"') isInString = true
    else if (char === '{' || char === '[') depth++
    else if ((char === '}' || char === ']') && --depth === 0) return position + 1
  }
  return from
}

function decodeIfPossible(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** Turns an address into a route as in the page stack: no leading slash, no query. */
export const normalizePagePath = (address: string): string => address.split('?')[0]!.replace(/^\/+/, '')
