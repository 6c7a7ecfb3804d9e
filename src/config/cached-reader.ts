/**
 * Pages ask for settings and downloaded lists all the time, and the lists are long texts. A reader looks at the
 * stored text only when its time is up, and parses it again only when it has changed.
 */
import { isBlank } from '@/common/values'
import { platform } from '@/platform'

const CONFIG_TTL_MS = 60_000
export const BIG_DATA_TTL_MS = 300_000

export interface ReaderOptions<T> {
  /** "raw" leaves a stored text as it is. */
  mode?: 'json' | 'raw'
  /** What an absent, empty or unreadable value counts as. */
  fallback: T
  ttl?: number
}

/** Called without arguments it gives the value: the kept instance itself, never a copy. */
export interface CachedReader<T> {
  (): T
  /** The stored text that was seen last. */
  readRaw(): string | undefined
  /** Makes the next call look at the storage. */
  invalidate(): void
  set(value: T): T
  /** True when the value differed from what was stored and was written. */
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
  { mode = 'json', fallback, ttl = CONFIG_TTL_MS }: ReaderOptions<T>,
): CachedReader<T> {
  // Callers may change what they are given, and the fallback has to stay as it is.
  const empty = () => structuredClone(fallback)
  let data = empty()
  let source: string | undefined
  let initialized = false
  let checkedAt = 0
  let reads = 0
  let hits = 0
  let lastReadMs = 0

  function convert(stored: unknown): T {
    if (isBlank(stored)) return empty()
    if (mode === 'raw' || typeof stored !== 'string') return stored as T
    if (!stored.trim()) return empty()
    try {
      return JSON.parse(stored) ?? empty()
    } catch {
      // The parser's own message quotes the text, which may be the login's.
      console.warn(`配置 ${key} 的内容不是合法 JSON，按空值处理`)
      return empty()
    }
  }

  const toText = (value: T): string => (mode === 'raw' ? String(value ?? '') : (JSON.stringify(value) ?? ''))

  function keep(value: T, text: string | undefined): void {
    data = value
    source = text
    initialized = true
    checkedAt = Date.now()
  }

  function write(value: T, text: string): void {
    try {
      platform.storage.set(key, text)
    } catch (error) {
      console.warn(`配置 ${key} 写入失败`, error)
    }
    keep(value, text)
  }

  function read(): T {
    if (initialized && Date.now() - checkedAt < ttl) {
      hits++
      return data
    }
    const start = performance.now()
    reads++
    checkedAt = Date.now()
    try {
      const stored = platform.storage.get(key)
      lastReadMs = Math.round((performance.now() - start) * 100) / 100
      const text = typeof stored === 'string' ? stored : undefined
      const changed = text === undefined ? stored !== data : text !== source
      if (!initialized || changed) keep(convert(stored), text)
    } catch (error) {
      console.warn(`配置 ${key} 读取失败`, error)
    }
    return data
  }

  return Object.assign(read, {
    readRaw: () => source,
    invalidate() {
      checkedAt = 0
    },
    set(value: T) {
      write(value, toText(value))
      return value
    },
    setIfChanged(value: T) {
      const text = toText(value)
      const changed = !initialized || text !== source
      if (changed) write(value, text)
      else data = value
      return changed
    },
    remove() {
      try {
        platform.storage.remove(key)
      } catch (error) {
        console.warn(`配置 ${key} 删除失败`, error)
      }
      keep(empty(), undefined)
      return data
    },
    stats: () => ({
      key,
      mode,
      ttl,
      真实同步读: reads,
      命中缓存: hits,
      上次读耗时ms: lastReadMs,
      已初始化: initialized,
    }),
  })
}
