/** Keeps passwords, their digests, tokens and secrets out of logs and off the screen, and residents out of reports. */
import { isBlank } from './values'

const MASK = '***'

const SECRET_NAME = /password|pwd|token|secret/i

/**
 * A secret's name, "=" or ":", and its value: in quotes that are escaped (JSON inside a text), in quotes, or bare
 * as in an address. A text that was cut off has no closing quote; then all that is left of it is hidden.
 */
const SECRET_IN_TEXT =
  /((?:password|pwd|token|secret)\w*(?:\\*["'`\]])?\s*[:=]\s*)(?:(\\+["'])[\s\S]*?(?<!\\)(?=\2|$)|(")[^"\\]*(?:\\.[^"\\]*)*|(')[^']*(?:''[^']*)*|(?!null\b|true\b|false\b|\?)[^\s&,;"'\\()[\]{}=]+)/gi

/** What is to be hidden: the members of a record by their names, and parts of texts. */
interface Hidden {
  names: RegExp
  inText(text: string): string
}

const secrets: Hidden = {
  names: SECRET_NAME,
  inText: (text) => (text.startsWith('data:image/') ? text : text.replace(SECRET_IN_TEXT, `$1$2$3$4${MASK}`)),
}

/** Of a resident or a doctor: "residentName", "phoneNum", "certNumId". */
const PERSONAL_NAME = /name$|certNum|idCard|phone|tel$|addr/i
const PERSONAL_IN_TEXT = /((?:name|certNum\w*|idCard\w*|phone\w*|tel|addr\w*)\\*"\s*:\s*\\*")[^"\\]+/gi
/** Of a person, or of a telephone. */
const NUMBER = /(?<!\d)(?:\d{15}(?:\d\d[\dX])?|1[3-9]\d{9})(?!\d)/gi

/** The browser quotes from what it couldn't read, wherever that begins. */
function hideQuotation(text: string): string {
  const start = text.indexOf('"')
  const end = text.lastIndexOf(' is not valid JSON')
  return start >= 0 && start < end ? `${text.slice(0, start)}${MASK}${text.slice(end)}` : text
}

const secretsAndPersons: Hidden = {
  names: new RegExp(`${SECRET_NAME.source}|${PERSONAL_NAME.source}`, 'i'),
  inText: (text) =>
    hideQuotation(secrets.inText(text)).replace(PERSONAL_IN_TEXT, `$1${MASK}`).replace(NUMBER, MASK),
}

/** Copies a list or record only when something in it has to be hidden. */
function maskMembers<T extends object>(value: T, hidden: Hidden, parents: readonly object[]): T {
  const path = [...parents, value]
  let copy: T | undefined
  for (const [name, member] of Object.entries(value)) {
    const isHidden = hidden.names.test(name) && !isBlank(member) && typeof member !== 'boolean'
    const shown = isHidden ? MASK : mask(member, hidden, path)
    if (shown === member) continue
    copy ??= (Array.isArray(value) ? [...value] : { ...value }) as T
    Object.assign(copy, { [name]: shown })
  }
  return copy ?? value
}

function maskError(error: Error, hidden: Hidden, parents: readonly object[]): Error {
  const members = { ...error }
  const shownMembers = maskMembers(members, hidden, [...parents, error])
  const message = hidden.inText(error.message)
  const stack = hidden.inText(error.stack ?? '')
  if (message === error.message && stack === (error.stack ?? '') && shownMembers === members) return error
  return Object.assign(new Error(message), shownMembers, { name: error.name, stack })
}

function mask(value: unknown, hidden: Hidden, parents: readonly object[] = []): unknown {
  if (typeof value === 'string') return hidden.inText(value)
  if (typeof value !== 'object' || value === null) return value
  if (parents.includes(value)) return '[…]'
  if (value instanceof Error) return maskError(value, hidden, parents)
  const isPlain = Array.isArray(value) || [Object.prototype, null].includes(Object.getPrototypeOf(value))
  return isPlain ? maskMembers(value, hidden, parents) : value
}

/** The value with every password, token and secret in it hidden; the value itself when there is none. */
export const maskSecrets = <T>(value: T): T => mask(value, secrets) as T

/** Besides secrets it hides who a record is about: for what leaves the doctor's hands. */
export const maskPersonalData = <T>(value: T): T => mask(value, secretsAndPersons) as T
