/** Keeps passwords, their digests and tokens out of logs and off the screen. */
import { isBlank } from './values'

const MASK = '***'

const SECRET_NAME = /password|pwd|token/i

/**
 * A secret's name, "=" or ":", and its value: in quotes that are escaped (JSON inside a text), in quotes, or bare
 * as in an address. A text that was cut off has no closing quote; then all that is left of it is hidden.
 */
const SECRET_IN_TEXT =
  /((?:password|pwd|token)\w*(?:\\*["'`\]])?\s*[:=]\s*)(?:(\\+["'])[\s\S]*?(?<!\\)(?=\2|$)|(")[^"\\]*(?:\\.[^"\\]*)*|(')[^']*(?:''[^']*)*|(?!null\b|true\b|false\b|\?)[^\s&,;"'\\()[\]{}=]+)/gi

const maskText = (text: string): string =>
  text.startsWith('data:image/') ? text : text.replace(SECRET_IN_TEXT, `$1$2$3$4${MASK}`)

const isSecret = (name: string, value: unknown) =>
  SECRET_NAME.test(name) && !isBlank(value) && typeof value !== 'boolean'

/** Copies a list or record only when something in it has to be hidden. */
function maskMembers<T extends object>(value: T, parents: readonly object[]): T {
  const path = [...parents, value]
  let copy: T | undefined
  for (const [name, member] of Object.entries(value)) {
    const shown = isSecret(name, member) ? MASK : mask(member, path)
    if (shown === member) continue
    copy ??= (Array.isArray(value) ? [...value] : { ...value }) as T
    Object.assign(copy, { [name]: shown })
  }
  return copy ?? value
}

function maskError(error: Error, parents: readonly object[]): Error {
  const members = { ...error }
  const shownMembers = maskMembers(members, [...parents, error])
  const message = maskText(error.message)
  const stack = maskText(error.stack ?? '')
  if (message === error.message && stack === (error.stack ?? '') && shownMembers === members) return error
  return Object.assign(new Error(message), shownMembers, { name: error.name, stack })
}

function mask(value: unknown, parents: readonly object[]): unknown {
  if (typeof value === 'string') return maskText(value)
  if (typeof value !== 'object' || value === null) return value
  if (parents.includes(value)) return '[…]'
  if (value instanceof Error) return maskError(value, parents)
  const isPlain = Array.isArray(value) || [Object.prototype, null].includes(Object.getPrototypeOf(value))
  return isPlain ? maskMembers(value, parents) : value
}

/** The value with every password and token in it hidden; the value itself when there is none. */
export const maskSecrets = <T>(value: T): T => mask(value, []) as T
