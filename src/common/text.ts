import { isBlank } from './values'

const SIZE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB'] as const

/** The largest unit that leaves a value of at least one. */
function scale(bytes: number): { value: number; unit: string } {
  const power = Math.min(Math.max(Math.floor(Math.log(bytes) / Math.log(1024)), 0), SIZE_UNITS.length - 1)
  return { value: bytes / 1024 ** power, unit: SIZE_UNITS[power]! }
}

/** "1.50 KB", as the audit log shows sizes. */
export function formatSize(bytes?: number | null): string {
  if (!bytes) return '0 B'
  const { value, unit } = scale(bytes)
  return `${value.toFixed(2)} ${unit}`
}

/** "1.5 KB", as pages show sizes. */
export function formatBytes(bytes: number): string {
  if (!bytes) return 'n/a'
  const { value, unit } = scale(bytes)
  return `${unit === 'B' ? value : value.toFixed(1)} ${unit}`
}

/** What a person typed, for SQL's LIKE, with nothing in it that would be read as a wildcard. */
export const toLikePattern = (text: string): string => text.replace(/[\\%_]/g, '\\$&')

/** Each keyboard has another one for names such as 阿依古丽·买买提. */
const DOTS = /[·•・‧．.。｡]/g

/** A name that was dictated ends as a sentence does. */
const withoutEnd = (name: string) => name.replace(/(?<=\S)[。｡][\s\p{Cf}]*$/u, '')

export const nameToLikePattern = (name: string): string => toLikePattern(withoutEnd(name)).replace(DOTS, '_')

const plain = (name: string) => name.replace(DOTS, '·').toUpperCase()

/** Finds in a text what SQL's LIKE would find with `nameAsPattern`. */
export const includesName = (text: string, name: string): boolean =>
  plain(text).includes(plain(withoutEnd(name)))

/** By this a name is the same, on whichever keyboard it was typed. Empty for none. */
export const normalizeName = (name: unknown): string => plain(String(name ?? '').trim())

/**
 * As a person writes a name: tables spread short ones (王　伟), copies bring blanks and marks along, and dictation the
 * end of a sentence.
 */
export function cleanTypedName(typed: string): string {
  const name = typed.replace(/^[\s\p{Cf}]+|[\s\p{Cf}。｡]+$/gu, '')
  return /^\p{Script=Han}(\s+\p{Script=Han})+$/u.test(name) ? name.replace(/\s/g, '') : name
}

/** "张三、李四 等 7 人": all of them could push the buttons off the screen. */
export const joinNames = (names: readonly string[], most: number): string =>
  names.slice(0, most).join('、') + (names.length > most ? ` 等 ${names.length} 人` : '')

/** The record in a JSON text, or the record itself; the fallback when there is none. */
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
