/** Masks passwords, tokens and secrets in logs and on the screen, and also personal data in reports. */
import { isBlank } from './values'

const MASK_TEXT = '***'

const SECRET_KEY_PATTERN = /password|pwd|token|secret/i

/**
 * Matches the name of a secret, "=" or ":", and its value: in escaped quotes (JSON inside a text), in quotes, or without
 * quotes as in a URL. Text that was cut off has no closing quote, so all of the rest is masked.
 */
const SECRET_IN_TEXT_PATTERN =
  /((?:password|pwd|token|secret)\w*(?:\\*["'`\]])?\s*[:=]\s*)(?:(\\+["'])[\s\S]*?(?<!\\)(?=\2|$)|(")[^"\\]*(?:\\.[^"\\]*)*|(')[^']*(?:''[^']*)*|(?!null\b|true\b|false\b|\?)[^\s&,;"'\\()[\]{}=]+)/gi

interface MaskRules {
  keyPattern: RegExp
  maskText(text: string): string
}

const secretRules: MaskRules = {
  keyPattern: SECRET_KEY_PATTERN,
  maskText: (text) =>
    text.startsWith('data:image/') ? text : text.replace(SECRET_IN_TEXT_PATTERN, `$1$2$3$4${MASK_TEXT}`),
}

/** Matches keys such as "residentName", "phoneNum" and "certNumId". */
const PERSONAL_KEY_PATTERN = /name$|certNum|idCard|phone|tel$|addr/i
const PERSONAL_DATA_IN_TEXT_PATTERN =
  /((?:name|certNum\w*|idCard\w*|phone\w*|tel|addr\w*)\\*"\s*:\s*\\*")[^"\\]+/gi
const ID_OR_PHONE_NUMBER_PATTERN = /(?<!\d)(?:\d{15}(?:\d\d[\dX])?|1[3-9]\d{9})(?!\d)/gi

/**
 * Masks the JSON that the browser quotes in a parse error. The quote is an excerpt, so a name can be in it without its
 * key.
 */
function maskQuotedJson(text: string): string {
  const start = text.indexOf('"')
  const end = text.lastIndexOf(' is not valid JSON')
  return start >= 0 && start < end ? `${text.slice(0, start)}${MASK_TEXT}${text.slice(end)}` : text
}

const personalDataRules: MaskRules = {
  keyPattern: new RegExp(`${SECRET_KEY_PATTERN.source}|${PERSONAL_KEY_PATTERN.source}`, 'i'),
  maskText: (text) =>
    maskQuotedJson(secretRules.maskText(text))
      .replace(PERSONAL_DATA_IN_TEXT_PATTERN, `$1${MASK_TEXT}`)
      .replace(ID_OR_PHONE_NUMBER_PATTERN, MASK_TEXT),
}

/** Masks the values in a list or record. Returns the same object if nothing has to be masked. */
function maskMembers<T extends object>(value: T, rules: MaskRules, ancestors: readonly object[]): T {
  const memberAncestors = [...ancestors, value]
  let copy: T | undefined
  for (const [name, member] of Object.entries(value)) {
    const shouldMask = rules.keyPattern.test(name) && !isBlank(member) && typeof member !== 'boolean'
    const maskedMember = shouldMask ? MASK_TEXT : maskValue(member, rules, memberAncestors)
    if (maskedMember === member) continue
    copy ??= (Array.isArray(value) ? [...value] : { ...value }) as T
    Object.assign(copy, { [name]: maskedMember })
  }
  return copy ?? value
}

function maskError(error: Error, rules: MaskRules, ancestors: readonly object[]): Error {
  const members = { ...error }
  const maskedMembers = maskMembers(members, rules, [...ancestors, error])
  const message = rules.maskText(error.message)
  const stack = rules.maskText(error.stack ?? '')
  if (message === error.message && stack === (error.stack ?? '') && maskedMembers === members) return error
  return Object.assign(new Error(message), maskedMembers, { name: error.name, stack })
}

function maskValue(value: unknown, rules: MaskRules, ancestors: readonly object[] = []): unknown {
  if (typeof value === 'string') return rules.maskText(value)
  if (typeof value !== 'object' || value === null) return value
  if (ancestors.includes(value)) return '[…]'
  if (value instanceof Error) return maskError(value, rules, ancestors)
  const isListOrRecord =
    Array.isArray(value) || [Object.prototype, null].includes(Object.getPrototypeOf(value))
  return isListOrRecord ? maskMembers(value, rules, ancestors) : value
}

/** Masks passwords, tokens and secrets. Returns the same object if it contains none. */
export const maskSecrets = <T>(value: T): T => maskValue(value, secretRules) as T

/** Masks names, ID numbers, phone numbers and addresses as well as secrets, for reports that others read. */
export const maskPersonalData = <T>(value: T): T => maskValue(value, personalDataRules) as T
