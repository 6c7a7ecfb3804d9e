/** Turns records into short texts without photos and secrets. */
import { maskSecrets } from '@/common/mask'
import { safeParse } from '@/common/text'
import { isRecord } from '../journal/snapshot'

const MAX_DIFF_FIELDS = 50
const MAX_VALUE_LEN = 2_000
const SERIALIZE_ARRAY_MAX = 50
const MAX_SERIALIZE_DEPTH = 2
const MAX_SERIALIZE_KEYS = 100

function shortenText(text: string): string {
  if (text.startsWith('data:')) return '[Stripped Large Data]'
  return text.length > MAX_VALUE_LEN ? `${text.slice(0, MAX_VALUE_LEN)}...[truncated]` : text
}

/** `depth` counts the records that contain the value. */
function stripLargeFields(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') return shortenText(value)
  const isTooDeep = depth > MAX_SERIALIZE_DEPTH
  if (Array.isArray(value)) {
    if (isTooDeep) return `[Array(${value.length})]`
    return value.slice(0, SERIALIZE_ARRAY_MAX).map((item) => stripLargeFields(item, depth))
  }
  if (!isRecord(value)) return value
  if (isTooDeep) return '[Object]'
  const fields = Object.entries(value).slice(0, MAX_SERIALIZE_KEYS)
  return Object.fromEntries(fields.map(([name, member]) => [name, stripLargeFields(member, depth + 1)]))
}

/** Shortens the text and masks its secrets. Objects become JSON. */
export function serializeForAuditLog(value: unknown, maxLength: number): string {
  if (value === undefined || value === null) return ''
  const text =
    typeof value === 'object'
      ? JSON.stringify(maskSecrets(stripLargeFields(value)))
      : String(maskSecrets(value))
  return text.length > maxLength ? `${text.slice(0, maxLength)}...[已截断]` : text
}

/** Returns a text for comparing, or undefined if there is no value. */
const normalizeCompareValue = (value: unknown): string | undefined =>
  JSON.stringify(typeof value === 'string' ? value : stripLargeFields(value))?.slice(0, MAX_VALUE_LEN)

/** Compares only the fields of the new record, because an update leaves all others unchanged. */
export function computeDiff(oldData: unknown, newData: unknown) {
  const [oldRecord, newRecord] = [safeParse(oldData), safeParse(newData)]
  if (!isRecord(oldRecord) || !isRecord(newRecord)) return []
  return Object.keys(newRecord)
    .slice(0, MAX_DIFF_FIELDS)
    .filter((field) => normalizeCompareValue(oldRecord[field]) !== normalizeCompareValue(newRecord[field]))
    .map((field) => ({ field, before: oldRecord[field], after: newRecord[field] }))
}
