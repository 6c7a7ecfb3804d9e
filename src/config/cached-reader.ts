/**
 * Caches a value of the key-value storage, because pages read settings and long downloaded lists all the time. The
 * storage is read again only after `ttl`, and its text is parsed only if it has changed.
 */
import { isBlank } from '@/common/values'
import { platform } from '@/platform'

const CONFIG_TTL_MS = 60_000
export const BIG_DATA_TTL_MS = 300_000

export interface CachedReaderOptions<T> {
  /** "raw" returns the stored text without parsing it. */
  mode?: 'json' | 'raw'
  /** Returned if the stored value is missing, empty or unreadable. */
  fallback: T
  ttl?: number
}

/** Call the reader to get the value. All callers get the same object, not a copy. */
export interface CachedReader<T> {
  (): T
  /** Returns the stored text as last read or written. */
  readRaw(): string | undefined
  /** Makes the next call read the storage. */
  invalidate(): void
  set(value: T): T
  /** Returns true if the value has changed and was written. */
  setIfChanged(value: T): boolean
  remove(): T
  stats(): ReaderStats
}

interface ReaderStats {
  key: string
  mode: 'json' | 'raw'
  ttl: number
  真实同步读: number
  命中缓存: number
  上次读耗时ms: number
  已初始化: boolean
}

export function createCachedReader<T>(
  key: string,
  { mode = 'json', fallback, ttl = CONFIG_TTL_MS }: CachedReaderOptions<T>,
): CachedReader<T> {
  // A new copy each time, because callers may change the returned object.
  const cloneFallback = () => structuredClone(fallback)
  let cachedValue = cloneFallback()
  let cachedText: string | undefined
  let isInitialized = false
  let checkedAt = 0
  let storageReadCount = 0
  let cacheHitCount = 0
  let lastReadMs = 0

  function parseStoredValue(storedValue: unknown): T {
    if (isBlank(storedValue)) return cloneFallback()
    if (mode === 'raw' || typeof storedValue !== 'string') return storedValue as T
    if (!storedValue.trim()) return cloneFallback()
    try {
      return JSON.parse(storedValue) ?? cloneFallback()
    } catch {
      // Doesn't log the parser's error: it quotes the text, which may contain login data.
      console.warn(`配置 ${key} 的内容不是合法 JSON，按空值处理`)
      return cloneFallback()
    }
  }

  const serialize = (value: T): string =>
    mode === 'raw' ? String(value ?? '') : (JSON.stringify(value) ?? '')

  function updateCache(value: T, text: string | undefined): void {
    cachedValue = value
    cachedText = text
    isInitialized = true
    checkedAt = Date.now()
  }

  function saveValue(value: T, text: string): void {
    try {
      platform.storage.set(key, text)
    } catch (error) {
      console.warn(`配置 ${key} 写入失败`, error)
    }
    updateCache(value, text)
  }

  function readValue(): T {
    if (isInitialized && Date.now() - checkedAt < ttl) {
      cacheHitCount++
      return cachedValue
    }
    const startTime = performance.now()
    storageReadCount++
    checkedAt = Date.now()
    try {
      const storedValue = platform.storage.get(key)
      lastReadMs = Math.round((performance.now() - startTime) * 100) / 100
      const text = typeof storedValue === 'string' ? storedValue : undefined
      const hasChanged = text === undefined ? storedValue !== cachedValue : text !== cachedText
      if (!isInitialized || hasChanged) updateCache(parseStoredValue(storedValue), text)
    } catch (error) {
      console.warn(`配置 ${key} 读取失败`, error)
    }
    return cachedValue
  }

  return Object.assign(readValue, {
    readRaw: () => cachedText,
    invalidate() {
      checkedAt = 0
    },
    set(value: T) {
      saveValue(value, serialize(value))
      return value
    },
    setIfChanged(value: T) {
      const text = serialize(value)
      const hasChanged = !isInitialized || text !== cachedText
      if (hasChanged) saveValue(value, text)
      else cachedValue = value
      return hasChanged
    },
    remove() {
      try {
        platform.storage.remove(key)
      } catch (error) {
        console.warn(`配置 ${key} 删除失败`, error)
      }
      updateCache(cloneFallback(), undefined)
      return cachedValue
    },
    stats: () => ({
      key,
      mode,
      ttl,
      真实同步读: storageReadCount,
      命中缓存: cacheHitCount,
      上次读耗时ms: lastReadMs,
      已初始化: isInitialized,
    }),
  })
}
