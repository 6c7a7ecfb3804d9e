/** The one way to read and write the configuration and the reference data in key-value storage. */
import { platform } from '@/platform'
import { BIG_DATA_TTL_MS, type CachedReader, createCachedReader, type ReaderOptions } from './cached-reader'
import type { ConfigRecords } from './types'

const readers = new Map<string, CachedReader<unknown>>()

function reader<K extends keyof ConfigRecords>(
  key: K,
  options: ReaderOptions<ConfigRecords[K]>,
): CachedReader<ConfigRecords[K]> {
  const created = createCachedReader(key, options)
  readers.set(key, created as CachedReader<unknown>)
  return created
}

export const getDictionaryMap = reader('dictionaryMap', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getDrugLibrary = reader('drugLibrary', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getDoctorList = reader('doctorList', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getServiceData = reader('serviceData', { fallback: {}, ttl: BIG_DATA_TTL_MS })
export const getTownsVillagesList = reader('townsVillagesList', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getProfileList = reader('profileList', { fallback: [], ttl: BIG_DATA_TTL_MS })
export const getSetOptions = reader('setOptions', { fallback: {} })
export const getSignBookData = reader('signBookData', { fallback: {} })
export const getLoginInfo = reader('loginInfo', { fallback: {} })
export const getUserInfo = reader('userInfo', { fallback: {} })
export const getSysWebUrl = reader('sysWebUrl', { mode: 'raw', fallback: '' })
export const getPcWebUrl = reader('pcWebUrl', { mode: 'raw', fallback: '' })

type ConfigValue<K extends string> = K extends keyof ConfigRecords ? ConfigRecords[K] : unknown

/** False when the device refused, which is reported but stops nobody. */
function writePlainKey(key: string, value: unknown): boolean {
  try {
    platform.storage.set(key, typeof value === 'string' ? value : JSON.stringify(value))
    return true
  } catch (error) {
    console.warn(`配置 ${key} 写入失败`, error)
    return false
  }
}

export function setCachedConfig<K extends string, V extends ConfigValue<K>>(key: K, value: V): V {
  const known = readers.get(key)
  if (known) known.set(value)
  else writePlainKey(key, value)
  return value
}

/** Leaves the storage alone when it holds the value already; true when it was written. */
export function syncConfigToStorage<K extends string>(key: K, value: ConfigValue<K>): boolean {
  return readers.get(key)?.setIfChanged(value) ?? writePlainKey(key, value)
}

export function removeCachedConfig(key: string): void {
  const known = readers.get(key)
  if (known) {
    known.remove()
    return
  }
  try {
    platform.storage.remove(key)
  } catch (error) {
    console.warn(`配置 ${key} 删除失败`, error)
  }
}

/** Makes the next read go to the storage: of one key, or of all. */
export function invalidateBigDataCache(key?: string): void {
  for (const [name, known] of readers) if (key === undefined || key === name) known.invalidate()
}

export function getConfigCacheStats() {
  const keys = Object.fromEntries([...readers].map(([key, known]) => [key, known.stats()]))
  const sum = (count: '真实同步读' | '命中缓存') =>
    Object.values(keys).reduce((total, stats) => total + stats[count], 0)
  const reads = sum('真实同步读')
  const hits = sum('命中缓存')
  return {
    真实同步读: reads,
    命中缓存: hits,
    命中率: Math.round((hits / (reads + hits || 1)) * 100),
    keys,
  }
}
