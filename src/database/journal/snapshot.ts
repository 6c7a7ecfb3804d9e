/**
 * What the journal keeps of a record: bounded in size, without pictures, and good enough to restore the row.
 *
 * Texts are cut, but never those that hold JSON: a form whose text was cut could not be opened again. They are
 * kept whole, and left out only when the line has no room for them.
 */
import { isRecord } from '@/common/values'
import type { JsonValue } from '@/platform'

export const HARD_SNAPSHOT_CHARS = 20_000
const MAX_FIELD_LEN = 3_000
const MAX_SNAPSHOT_CHARS = 8_000
const ARRAY_SAMPLE_MAX = 20
const MAX_DEPTH = 8
export const LARGE_DATA_PLACEHOLDER = '[Stripped Large Data]'
const MAX_OMITTED_NAMES = 50
const MAX_DEGRADED_CHARS = 2_000
const MAX_DEGRADED_FIELD_LEN = 500
/** What a journal line needs besides its snapshot. */
const LINE_HEAD_CHARS = 500

/** Come first in wide records, so that they are kept when the budget runs out. */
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

const cut = (text: string, length: number) => (text.length > length ? `${text.slice(0, length)}…` : text)

const isJsonText = (value: unknown): value is string => typeof value === 'string' && /^[[{]/.test(value)

/** At the beginning of a text, or of a text inside JSON; pictures also come as bare Base64. */
const PICTURE_START = /(?<=^|")(?:data:\w+\\*\/|[A-Za-z0-9+/=]{64})/

/**
 * The same JSON without its pictures. It is taken apart at its quotes: parsing would round long identifiers, and a
 * pattern that runs over megabytes of picture would hold up the page. In JSON within JSON a piece ends with the
 * backslashes that belong to the next quote.
 */
function stripPictures(json: string): string {
  if (!PICTURE_START.test(json)) return json
  const strip = (piece: string) => {
    const isPicture =
      PICTURE_START.test(piece.slice(0, 64)) && (piece.startsWith('data:') || piece.length > MAX_FIELD_LEN)
    return isPicture ? LARGE_DATA_PLACEHOLDER + (/\\+$/.exec(piece.slice(-16)) ?? '') : piece
  }
  return json.split('"').map(strip).join('"')
}

function inKeepingOrder(record: DataRecord): string[] {
  const names = Object.keys(record).filter((name) => record[name] !== undefined)
  if (names.length <= PRIORITY_KEYS.length) return names
  return [...new Set([...PRIORITY_KEYS.filter((name) => record[name] !== undefined), ...names])]
}

/** Copies a value until the budget is used up; `omitted` names the members for which nothing was left. */
function boundedCopy(data: unknown, budget: number, keepJsonTexts: boolean) {
  const omitted: string[] = []
  let left = budget

  function charge(cost: number): boolean {
    if (cost > left) return false
    left -= cost
    return true
  }

  function copyText(text: string): string | undefined {
    if (text.startsWith('data:')) return LARGE_DATA_PLACEHOLDER
    const allowance = Math.min(MAX_FIELD_LEN, Math.floor((left - 16) / 2))
    if (allowance < 32) return undefined
    const kept = cut(text, allowance)
    charge(kept.length * 2 + 16)
    return kept
  }

  function copyList(list: unknown[], depth: number): JsonValue {
    const copies = list.slice(0, ARRAY_SAMPLE_MAX).map((item) => copy(item, depth + 1) ?? null)
    const more = list.length - copies.length
    return more ? [...copies, `__more:${more}`] : copies
  }

  function copyRecord(record: DataRecord, depth: number): JsonValue | undefined {
    const names = inKeepingOrder(record)
    if (!names.length) return undefined
    const result: Record<string, JsonValue> = {}
    for (const name of names) {
      const value = record[name]
      let copied: JsonValue | undefined
      if (keepJsonTexts && depth === 0 && isJsonText(value)) copied = stripPictures(value)
      else if (charge(name.length + 8)) copied = copy(value, depth + 1)
      if (copied === undefined) omitted.push(name)
      else result[name] = copied
    }
    return result
  }

  /** Nothing when the value can't be kept. */
  function copy(value: unknown, depth: number): JsonValue | undefined {
    if (value === null) return null
    if (typeof value === 'string') return copyText(value)
    if (typeof value === 'bigint') return copyText(String(value))
    if (typeof value === 'number' || typeof value === 'boolean') {
      charge(8)
      return value
    }
    if (value instanceof Date) return copy(value.toJSON(), depth)
    if (typeof value === 'object' && depth >= MAX_DEPTH) return '[MaxDepth]'
    if (Array.isArray(value)) return copyList(value, depth)
    return isRecord(value) ? copyRecord(value, depth) : undefined
  }

  return { copied: copy(data, 0), omitted }
}

export function createSnapshot(data: unknown): JsonValue | undefined {
  if (typeof data === 'string') return cut(data, MAX_FIELD_LEN)
  if (Array.isArray(data)) {
    // Rows are never restored from a batch, so its sample needs no whole forms.
    const { copied } = boundedCopy(data[0] ?? {}, MAX_SNAPSHOT_CHARS / 2, false)
    return { batchCount: data.length, ...(copied !== undefined && { sample: copied }) }
  }
  const { copied, omitted } = boundedCopy(data ?? {}, MAX_SNAPSHOT_CHARS, true)
  if (!omitted.length) return copied
  return { ...(isRecord(copied) && copied), __omitted: omitted.slice(0, MAX_OMITTED_NAMES) }
}

/** For a record that is too long for its line: short values, then as many whole JSON texts as there is room for. */
export function createReducedSnapshot(data: unknown): JsonValue {
  const record = Array.isArray(data) ? data[0] : data
  const names = isRecord(record) ? inKeepingOrder(record) : []
  if (!isRecord(record) || !names.length) return { __degraded: true }

  const result: Record<string, JsonValue> = {}
  const omitted: string[] = []
  let used = 0
  for (const name of names) {
    const value = record[name]
    if (isJsonText(value)) continue
    const left = MAX_DEGRADED_CHARS - used - name.length - 16
    if (typeof value === 'string' ? left < 32 : left <= 0) {
      omitted.push(name)
    } else if (typeof value === 'number' || typeof value === 'boolean') {
      result[name] = value
      used += name.length + 24
    } else if (typeof value === 'string' && !value.startsWith('data:')) {
      const kept = cut(value, Math.min(MAX_DEGRADED_FIELD_LEN, Math.floor(left / 2)))
      result[name] = kept
      used += kept.length * 2 + name.length + 16
    }
  }

  let room = HARD_SNAPSHOT_CHARS - LINE_HEAD_CHARS - JSON.stringify([result, omitted]).length
  for (const name of names) {
    const value = record[name]
    if (!isJsonText(value)) continue
    const text = stripPictures(value)
    const size = JSON.stringify({ [name]: text }).length
    if (size > room) {
      omitted.push(name)
    } else {
      result[name] = text
      room -= size
    }
  }
  return omitted.length ? { ...result, __omitted: omitted.slice(0, MAX_OMITTED_NAMES) } : result
}
