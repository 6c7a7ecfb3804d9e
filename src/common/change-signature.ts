/**
 * A change signature is a short text that differs after nearly every change of a value. Forms use it to detect edits
 * without copying or comparing their photos. Long texts count by their length and ends, long lists by their length and
 * first items.
 */

const LONG_STR_LEN = 512
const SIG_HEAD = 32
const SIG_TAIL = 32
const SIG_MAX_DEPTH = 6
const SIG_MAX_KEYS = 200
const SIG_MAX_ITEMS = 100

export const sigOfString = (text: string): string =>
  text.length < LONG_STR_LEN ? text : `${text.length}:${text.slice(0, SIG_HEAD)}:${text.slice(-SIG_TAIL)}`

function tryGetKeys(record: object): string[] | undefined {
  try {
    return Object.keys(record)
  } catch {
    return undefined
  }
}

export function buildChangeSignature(value: unknown, depth = 0): string {
  if (value === null) return 'null'
  if (typeof value === 'string') return sigOfString(value)
  if (typeof value === 'function') return 'fn'
  if (typeof value === 'symbol' || typeof value === 'undefined') return typeof value
  if (typeof value !== 'object') return String(value)

  if (Array.isArray(value)) {
    if (depth >= SIG_MAX_DEPTH) return `arr(${value.length})`
    const itemSignatures = value
      .slice(0, SIG_MAX_ITEMS)
      .map((item) => `,${buildChangeSignature(item, depth + 1)}`)
    return `[${value.length}${itemSignatures.join('')}${value.length > SIG_MAX_ITEMS ? ',…' : ''}]`
  }

  const keys = depth < SIG_MAX_DEPTH && tryGetKeys(value)
  if (!keys) return 'obj'
  const record = value as Record<string, unknown>
  const memberSignatures = keys
    .slice(0, SIG_MAX_KEYS)
    .map((key) => `,${key}=${buildChangeSignature(record[key], depth + 1)}`)
  return `{${keys.length}${memberSignatures.join('')}${keys.length > SIG_MAX_KEYS ? ',…' : ''}}`
}

/** Detects whether a form has changed since it was loaded or last saved. */
export function formSnapshotGuard(readForm: () => unknown) {
  const getFormSignature = () => buildChangeSignature(readForm() || {})
  let snapshotSignature: string | undefined
  return {
    captureSnapshot() {
      snapshotSignature = getFormSignature()
    },
    /** Call it after a save. It does nothing before the first snapshot. */
    refreshSnapshot() {
      if (snapshotSignature !== undefined) snapshotSignature = getFormSignature()
    },
    hasUnsavedChanges: () => snapshotSignature !== undefined && snapshotSignature !== getFormSignature(),
  }
}
