/**
 * Cached access to the configuration and the reference data in the key-value storage. Change these values only here, so
 * that the cache stays correct.
 */
import { platform } from '@/platform'
import {
  BIG_DATA_TTL_MS,
  type CachedReader,
  type CachedReaderOptions,
  createCachedReader,
} from './cached-reader'
import type { ConfigRecords } from './types'

const readerByKey = new Map<string, CachedReader<unknown>>()

function registerReader<K extends keyof ConfigRecords>(
  key: K,
  options: CachedReaderOptions<ConfigRecords[K]>,
): CachedReader<ConfigRecords[K]> {
  const cachedReader = createCachedReader(key, options)
  readerByKey.set(key, cachedReader as CachedReader<unknown>)
  return cachedReader
}

export const getDictionaryMap = registerReader('dictionaryMap', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getDrugLibrary = registerReader('drugLibrary', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getDoctorList = registerReader('doctorList', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getServiceData = registerReader('serviceData', { fallback: {}, ttl: BIG_DATA_TTL_MS })
export const getTownsVillagesList = registerReader('townsVillagesList', {
  fallback: [],
  ttl: BIG_DATA_TTL_MS,
})
export const getProfileList = registerReader('profileList', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getSetOptions = registerReader('setOptions', { fallback: {} })
export const getSignBookData = registerReader('signBookData', { fallback: {} })
export const getLoginInfo = registerReader('loginInfo', { fallback: {} })
export const getUserInfo = registerReader('userInfo', { fallback: {} })
export const getSysWebUrl = registerReader('sysWebUrl', { mode: 'raw', fallback: '' })
export const getPcWebUrl = registerReader('pcWebUrl', { mode: 'raw', fallback: '' })

type ConfigValue<K extends string> = K extends keyof ConfigRecords ? ConfigRecords[K] : unknown

/** Returns false if the device refuses. The error is only logged, so that callers can continue. */
function writeUncachedKey(key: string, value: unknown): boolean {
  try {
    platform.storage.set(key, typeof value === 'string' ? value : JSON.stringify(value))
    return true
  } catch (error) {
    console.warn(`配置 ${key} 写入失败`, error)
    return false
  }
}

export function setCachedConfig<K extends string, V extends ConfigValue<K>>(key: K, value: V): V {
  const cachedReader = readerByKey.get(key)
  if (cachedReader) cachedReader.set(value)
  else writeUncachedKey(key, value)
  return value
}

/** Returns true if the value was written. A cached value is written only if it has changed. */
export function syncConfigToStorage<K extends string>(key: K, value: ConfigValue<K>): boolean {
  return readerByKey.get(key)?.setIfChanged(value) ?? writeUncachedKey(key, value)
}

export function removeCachedConfig(key: string): void {
  const cachedReader = readerByKey.get(key)
  if (cachedReader) {
    cachedReader.remove()
    return
  }
  try {
    platform.storage.remove(key)
  } catch (error) {
    console.warn(`配置 ${key} 删除失败`, error)
  }
}

/** Makes the next read of this key, or of all keys, go to the storage. */
export function invalidateBigDataCache(key?: string): void {
  for (const [name, cachedReader] of readerByKey)
    if (key === undefined || key === name) cachedReader.invalidate()
}

export function getConfigCacheStats() {
  const statsByKey = Object.fromEntries(
    [...readerByKey].map(([key, cachedReader]) => [key, cachedReader.stats()]),
  )
  const sumReaderStats = (counterName: '真实同步读' | '命中缓存') =>
    Object.values(statsByKey).reduce((total, stats) => total + stats[counterName], 0)
  const totalReads = sumReaderStats('真实同步读')
  const totalHits = sumReaderStats('命中缓存')
  return {
    真实同步读: totalReads,
    命中缓存: totalHits,
    命中率: Math.round((totalHits / (totalReads + totalHits || 1)) * 100),
    keys: statsByKey,
  }
}
