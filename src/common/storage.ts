import { platform } from '@/platform'

/** Returns a stored value, parsed if it is JSON. */
export function getStorageSyncFormat(key: string): unknown {
  const value = platform.storage.get(key)
  if (typeof value !== 'string') return value
  try {
    const parsedValue: unknown = JSON.parse(value)
    // ID numbers and server identifiers have too many digits for a number, so they stay texts.
    return typeof parsedValue === 'number' && String(parsedValue) !== value ? value : parsedValue
  } catch {
    return value
  }
}
