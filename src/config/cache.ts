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

function registerConfigReader<K extends keyof ConfigRecords>(
  key: K,
  options: CachedReaderOptions<ConfigRecords[K]>,
): CachedReader<ConfigRecords[K]> {
  const configReader = createCachedReader(key, options)
  readerByKey.set(key, configReader as CachedReader<unknown>)
  return configReader
}

export const getDictionaryMap = registerConfigReader('dictionaryMap', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getDrugLibrary = registerConfigReader('drugLibrary', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getDoctorList = registerConfigReader('doctorList', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getServiceData = registerConfigReader('serviceData', { fallback: {}, ttl: BIG_DATA_TTL_MS })
export const getTownsVillagesList = registerConfigReader('townsVillagesList', {
  fallback: [],
  ttl: BIG_DATA_TTL_MS,
})
export const getProfileList = registerConfigReader('profileList', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getSetOptions = registerConfigReader('setOptions', { fallback: {} })
export const getSignBookData = registerConfigReader('signBookData', { fallback: {} })
export const getLoginInfo = registerConfigReader('loginInfo', { fallback: {} })
export const getUserInfo = registerConfigReader('userInfo', { fallback: {} })
export const getSysWebUrl = registerConfigReader('sysWebUrl', { mode: 'raw', fallback: '' })
export const getPcWebUrl = registerConfigReader('pcWebUrl', { mode: 'raw', fallback: '' })

type ConfigValue<K extends string> = K extends keyof ConfigRecords ? ConfigRecords[K] : unknown

/** Returns false if the storage can't be written. The error is only logged, so that callers can continue. */
function writeUncachedConfig(key: string, value: unknown): boolean {
  try {
    platform.storage.set(key, typeof value === 'string' ? value : JSON.stringify(value))
    return true
  } catch (error) {
    console.warn(`配置 ${key} 写入失败`, error)
    return false
  }
}

export function setCachedConfig<K extends string, V extends ConfigValue<K>>(key: K, value: V): V {
  const configReader = readerByKey.get(key)
  if (configReader) configReader.set(value)
  else writeUncachedConfig(key, value)
  return value
}

/** Returns true if the value was written. A cached value is written only if it has changed. */
export function syncConfigToStorage<K extends string>(key: K, value: ConfigValue<K>): boolean {
  return readerByKey.get(key)?.setIfChanged(value) ?? writeUncachedConfig(key, value)
}

export function removeCachedConfig(key: string): void {
  const configReader = readerByKey.get(key)
  if (configReader) {
    configReader.remove()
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
  for (const [name, configReader] of readerByKey)
    if (key === undefined || key === name) configReader.invalidate()
}

export function getConfigCacheStats() {
  const statsByKey = Object.fromEntries(
    [...readerByKey].map(([key, configReader]) => [key, configReader.stats()]),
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
