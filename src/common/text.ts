import { isBlank } from './values'

const SIZE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB'] as const

/** Converts bytes to the largest unit in which the value is at least 1. */
function toLargestUnit(bytes: number): { value: number; unit: string } {
  const unitIndex = Math.min(Math.max(Math.floor(Math.log(bytes) / Math.log(1024)), 0), SIZE_UNITS.length - 1)
  return { value: bytes / 1024 ** unitIndex, unit: SIZE_UNITS[unitIndex]! }
}

/** Formats sizes for the audit log, such as "1.50 KB". */
export function formatSize(bytes?: number | null): string {
  if (!bytes) return '0 B'
  const { value, unit } = toLargestUnit(bytes)
  return `${value.toFixed(2)} ${unit}`
}

/** Formats sizes for pages, such as "1.5 KB". */
export function formatBytes(bytes: number): string {
  if (!bytes) return 'n/a'
  const { value, unit } = toLargestUnit(bytes)
  return `${unit === 'B' ? value : value.toFixed(1)} ${unit}`
}

/** Escapes the wildcards of SQL's LIKE in a typed text. */
export const escapeLikeWildcards = (text: string): string => text.replace(/[\\%_]/g, '\\$&')

/** Keyboards type different dots in names such as 阿依古丽·买买提. */
const DOT_VARIANTS_PATTERN = /[·•・‧．.。｡]/g

/** Dictation adds a full stop to a name, as to a sentence. */
const omitFinalFullStop = (name: string) => name.replace(/(?<=\S)[。｡][\s\p{Cf}]*$/u, '')

export const nameToLikePattern = (name: string): string =>
  escapeLikeWildcards(omitFinalFullStop(name)).replace(DOT_VARIANTS_PATTERN, '_')

const normalizeCharacters = (name: string) => name.replace(DOT_VARIANTS_PATTERN, '·').toUpperCase()

/** Finds the same names as SQL's LIKE with `nameToLikePattern`. */
export const includesName = (text: string, name: string): boolean =>
  normalizeCharacters(text).includes(normalizeCharacters(omitFinalFullStop(name)))

/** Converts a name for comparing, because keyboards type different dots. Returns an empty text without a name. */
export const normalizeName = (name: unknown): string => normalizeCharacters(String(name ?? '').trim())

/**
 * Removes what copying and dictation add to a name: outer whitespace, invisible characters and a final full stop. Also
 * removes the spaces between single Chinese characters (王　伟).
 */
export function cleanTypedName(typed: string): string {
  const name = typed.replace(/^[\s\p{Cf}]+|[\s\p{Cf}。｡]+$/gu, '')
  return /^\p{Script=Han}(\s+\p{Script=Han})+$/u.test(name) ? name.replace(/\s/g, '') : name
}

/** Joins at most `limit` names, as in "张三、李四 等 7 人". A longer text could push a dialog's buttons off the screen. */
export const joinNames = (names: readonly string[], limit: number): string =>
  names.slice(0, limit).join('、') + (names.length > limit ? ` 等 ${names.length} 人` : '')

/** Parses a record from JSON. Returns a record as it is, and the fallback for an empty or invalid text. */
export function safeParse<T = Record<string, unknown>>(value: unknown, fallback: T = {} as T): T {
  if (isBlank(value)) return fallback
  if (typeof value === 'object') return value as T
  try {
    return JSON.parse(String(value))
  } catch (error) {
    console.error('JSON parse error, returning default value', error)
    return fallback
  }
}
