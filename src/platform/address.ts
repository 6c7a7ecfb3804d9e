/**
 * Page addresses carry their parameters as they are: a record's JSON stands in them unencoded, with every "&",
 * "=", "#" and "?" that the doctor typed. Such a value begins with "{" or "[" and runs to its matching end.
 */
export interface Address {
  /** With a leading slash when the address has one. */
  path: string
  query: Record<string, string>
}

export function parseAddress(address: string): Address {
  const start = address.indexOf('?')
  if (start < 0) return { path: address, query: {} }

  const query = new Map<string, string>()
  let at = start + 1
  while (at < address.length) {
    const pairEnd = endOfPair(address, at)
    const equals = address.indexOf('=', at)
    const nameEnd = equals >= 0 && equals < pairEnd ? equals : pairEnd
    const name = decode(address.slice(at, nameEnd))
    const text = address.slice(nameEnd + 1, pairEnd)
    const value = isJson(text) ? text : decode(text)
    // An empty repeat doesn't take back what an earlier one said.
    if (name && (value || !query.has(name))) query.set(name, value)
    at = pairEnd + 1
  }
  return { path: address.slice(0, start), query: Object.fromEntries(query) }
}

const isJson = (text: string) => text.startsWith('{') || text.startsWith('[')

function endOfPair(address: string, from: number): number {
  const next = address.indexOf('&', from)
  const end = next < 0 ? address.length : next
  const equals = address.indexOf('=', from)
  if (equals < 0 || equals > end || !isJson(address.slice(equals + 1, equals + 2))) return end
  const jsonEnd = endOfJson(address, equals + 1)
  const after = address.indexOf('&', jsonEnd)
  return after < 0 ? address.length : after
}

/** The position after the bracket that closes the one at `from`; `from` itself when it is never closed. */
function endOfJson(text: string, from: number): number {
  let depth = 0
  let quoted = false
  for (let at = from; at < text.length; at++) {
    const char = text[at]
    if (quoted) {
      if (char === '\\') at++
      else if (char === '"') quoted = false
    } else if (char === '"') quoted = true
    else if (char === '{' || char === '[') depth++
    else if ((char === '}' || char === ']') && --depth === 0) return at + 1
  }
  return from
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** The page's route as the page stack names it: no leading slash, no query. */
export const normalizePagePath = (address: string): string => address.split('?')[0]!.replace(/^\/+/, '')
