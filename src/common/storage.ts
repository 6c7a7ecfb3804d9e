import { platform } from '@/platform'

/** A stored value, parsed when it is the JSON text of one. */
export function getStorageSyncFormat(key: string): unknown {
  const value = platform.storage.get(key)
  if (typeof value !== 'string') return value
  try {
    const parsed: unknown = JSON.parse(value)
    // An ID number or a server's identifier is longer than a number can hold: it stays the text it was.
    return typeof parsed === 'number' && String(parsed) !== value ? value : parsed
  } catch {
    return value
  }
}
