/**
 * Creates the snapshots that the journal stores: limited in size and without pictures, but sufficient to restore a row.
 *
 * Long texts are shortened, except for JSON, because a page can't open a shortened form. JSON is kept whole, or left out
 * if the line has no room.
 */
import { isRecord } from '@/common/values'
import type { JsonValue } from '@/platform'

export const HARD_SNAPSHOT_CHARS = 20_000
const MAX_FIELD_LEN = 3_000
const MAX_SNAPSHOT_CHARS = 8_000
const ARRAY_SAMPLE_MAX = 20
const MAX_DEPTH = 8
export const LARGE_DATA_PLACEHOLDER = '[Stripped Large Data]'
const MAX_OMITTED_KEYS = 50
const MAX_REDUCED_SNAPSHOT_CHARS = 2_000
const MAX_REDUCED_SNAPSHOT_FIELD_CHARS = 500
/** Reserved for the parts of a journal line besides the snapshot. */
const RESERVED_JOURNAL_LINE_CHARS = 500

/** In a record with many keys, these are copied first, before the budget runs out. */
const PRIORITY_KEYS = [
  'id',
  'itemId',
  'barcodeNum',
  'certNumId',
  'code',
  'visitId',
  'residentId',
  'residentName',
  'name',
  'itemName',
  'createTime',
  'updateTime',
  'visitDate',
  'followUpDate',
  'lastTime',
  'itemType',
  'visitType',
  'type',
]

export type DataRecord = Record<string, unknown>

export { isRecord }

const truncate = (text: string, length: number) => (text.length > length ? `${text.slice(0, length)}…` : text)

const isJsonText = (value: unknown): value is string => typeof value === 'string' && /^[[{]/.test(value)

/** Matches a picture at the start of a text, or of a text inside JSON. Some pictures are plain Base64. */
const PICTURE_START_PATTERN = /(?<=^|")(?:data:\w+\\*\/|[A-Za-z0-9+/=]{64})/

/**
 * Removes pictures from JSON without parsing it, because parsing would round long identifiers. Splitting at the quotes
 * is fast even with megabytes of pictures. In JSON within JSON, a piece ends with the backslashes of the next quote,
 * which are kept.
 */
function stripPictures(json: string): string {
  if (!PICTURE_START_PATTERN.test(json)) return json
  const stripPiece = (piece: string) => {
    const isPicture =
      PICTURE_START_PATTERN.test(piece.slice(0, 64)) &&
      (piece.startsWith('data:') || piece.length > MAX_FIELD_LEN)
    return isPicture ? LARGE_DATA_PLACEHOLDER + (/\\+$/.exec(piece.slice(-16)) ?? '') : piece
  }
  return json.split('"').map(stripPiece).join('"')
}

function getKeysByPriority(record: DataRecord): string[] {
  const keys = Object.keys(record).filter((key) => record[key] !== undefined)
  if (keys.length <= PRIORITY_KEYS.length) return keys
  return [...new Set([...PRIORITY_KEYS.filter((key) => record[key] !== undefined), ...keys])]
}

/** Copies a value until the copy has about `budget` characters. `omitted` lists the keys that were left out. */
function copyWithinBudget(data: unknown, budget: number, keepJsonTexts: boolean) {
  const omittedKeys: string[] = []
  let remainingBudget = budget

  function spendBudget(cost: number): boolean {
    if (cost > remainingBudget) return false
    remainingBudget -= cost
    return true
  }

  function copyText(text: string): string | undefined {
    if (text.startsWith('data:')) return LARGE_DATA_PLACEHOLDER
    const maxLength = Math.min(MAX_FIELD_LEN, Math.floor((remainingBudget - 16) / 2))
    if (maxLength < 32) return undefined
    const truncatedText = truncate(text, maxLength)
    spendBudget(truncatedText.length * 2 + 16)
    return truncatedText
  }

  function copyList(list: unknown[], depth: number): JsonValue {
    const copies = list.slice(0, ARRAY_SAMPLE_MAX).map((item) => copy(item, depth + 1) ?? null)
    const omittedCount = list.length - copies.length
    return omittedCount ? [...copies, `__more:${omittedCount}`] : copies
  }

  function copyRecord(record: DataRecord, depth: number): JsonValue | undefined {
    const keys = getKeysByPriority(record)
    if (!keys.length) return undefined
    const result: Record<string, JsonValue> = {}
    for (const key of keys) {
      const value = record[key]
      let copiedValue: JsonValue | undefined
      if (keepJsonTexts && depth === 0 && isJsonText(value)) copiedValue = stripPictures(value)
      else if (spendBudget(key.length + 8)) copiedValue = copy(value, depth + 1)
      if (copiedValue === undefined) omittedKeys.push(key)
      else result[key] = copiedValue
    }
    return result
  }

  /** Returns undefined if the value can't be stored, such as a function, or if the budget is used up. */
  function copy(value: unknown, depth: number): JsonValue | undefined {
    if (value === null) return null
    if (typeof value === 'string') return copyText(value)
    if (typeof value === 'bigint') return copyText(String(value))
    if (typeof value === 'number' || typeof value === 'boolean') {
      spendBudget(8)
      return value
    }
    if (value instanceof Date) return copy(value.toJSON(), depth)
    if (typeof value === 'object' && depth >= MAX_DEPTH) return '[MaxDepth]'
    if (Array.isArray(value)) return copyList(value, depth)
    return isRecord(value) ? copyRecord(value, depth) : undefined
  }

  return { copied: copy(data, 0), omitted: omittedKeys }
}

export function createSnapshot(data: unknown): JsonValue | undefined {
  if (typeof data === 'string') return truncate(data, MAX_FIELD_LEN)
  if (Array.isArray(data)) {
    // Rows are never restored from a batch, so its sample doesn't need whole forms.
    const { copied } = copyWithinBudget(data[0] ?? {}, MAX_SNAPSHOT_CHARS / 2, false)
    return { batchCount: data.length, ...(copied !== undefined && { sample: copied }) }
  }
  const { copied, omitted } = copyWithinBudget(data ?? {}, MAX_SNAPSHOT_CHARS, true)
  if (!omitted.length) return copied
  return { ...(isRecord(copied) && copied), __omitted: omitted.slice(0, MAX_OMITTED_KEYS) }
}

/** Used when a record is too long for its line. Copies short values first, then as many whole JSON texts as fit. */
export function createReducedSnapshot(data: unknown): JsonValue {
  const record = Array.isArray(data) ? data[0] : data
  const keys = isRecord(record) ? getKeysByPriority(record) : []
  if (!isRecord(record) || !keys.length) return { __degraded: true }

  const result: Record<string, JsonValue> = {}
  const omittedKeys: string[] = []
  let usedChars = 0
  for (const key of keys) {
    const value = record[key]
    if (isJsonText(value)) continue
    const remainingChars = MAX_REDUCED_SNAPSHOT_CHARS - usedChars - key.length - 16
    if (typeof value === 'string' ? remainingChars < 32 : remainingChars <= 0) {
      omittedKeys.push(key)
    } else if (typeof value === 'number' || typeof value === 'boolean') {
      result[key] = value
      usedChars += key.length + 24
    } else if (typeof value === 'string' && !value.startsWith('data:')) {
      const truncatedText = truncate(
        value,
        Math.min(MAX_REDUCED_SNAPSHOT_FIELD_CHARS, Math.floor(remainingChars / 2)),
      )
      result[key] = truncatedText
      usedChars += truncatedText.length * 2 + key.length + 16
    }
  }

  let remainingLineChars =
    HARD_SNAPSHOT_CHARS - RESERVED_JOURNAL_LINE_CHARS - JSON.stringify([result, omittedKeys]).length
  for (const key of keys) {
    const value = record[key]
    if (!isJsonText(value)) continue
    const text = stripPictures(value)
    const textChars = JSON.stringify({ [key]: text }).length
    if (textChars > remainingLineChars) {
      omittedKeys.push(key)
    } else {
      result[key] = text
      remainingLineChars -= textChars
    }
  }
  return omittedKeys.length ? { ...result, __omitted: omittedKeys.slice(0, MAX_OMITTED_KEYS) } : result
}
