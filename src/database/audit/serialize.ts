/** Turns records into texts that are short enough to keep and free of photos and secrets. */
import { maskSecrets } from '@/common/mask'
import { safeParse } from '@/common/text'
import { isRecord } from '../journal/snapshot'

const MAX_DIFF_FIELDS = 50
const MAX_VALUE_LEN = 2_000
const SERIALIZE_ARRAY_MAX = 50
const MAX_SERIALIZE_DEPTH = 2
const MAX_SERIALIZE_KEYS = 100

function shorten(text: string): string {
  if (text.startsWith('data:')) return '[Stripped Large Data]'
  return text.length > MAX_VALUE_LEN ? `${text.slice(0, MAX_VALUE_LEN)}...[truncated]` : text
}

/** The depth counts the records around the value. */
function stripLargeFields(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') return shorten(value)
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

/** Texts stay as they are, apart from their length. */
export function serialize(value: unknown, limit: number): string {
  if (value === undefined || value === null) return ''
  const text =
    typeof value === 'object'
      ? JSON.stringify(maskSecrets(stripLargeFields(value)))
      : String(maskSecrets(value))
  return text.length > limit ? `${text.slice(0, limit)}...[已截断]` : text
}

/** What two values are compared by; nothing for a missing one. */
const normalizeCompareValue = (value: unknown): string | undefined =>
  JSON.stringify(typeof value === 'string' ? value : stripLargeFields(value))?.slice(0, MAX_VALUE_LEN)

/** Looks at the fields that the new record names: an update leaves all others alone. */
export function computeDiff(oldData: unknown, newData: unknown) {
  const [before, after] = [safeParse(oldData), safeParse(newData)]
  if (!isRecord(before) || !isRecord(after)) return []
  return Object.keys(after)
    .slice(0, MAX_DIFF_FIELDS)
    .filter((field) => normalizeCompareValue(before[field]) !== normalizeCompareValue(after[field]))
    .map((field) => ({ field, before: before[field], after: after[field] }))
}
