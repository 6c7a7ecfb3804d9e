import type { ShallowRef } from 'vue'
import { setCachedConfig, syncConfigToStorage } from '@/config/cache'
import type { ConfigRecords } from '@/config/types'
import { getSystemConfig, saveSystemConfig } from '@/database/system-config'

/** Keeps a record in the store's state and in the key-value storage, with a backup in the database. */
export function createPersistentRecord<T extends ConfigRecords[keyof ConfigRecords]>(
  key: string,
  state: ShallowRef<T>,
) {
  return {
    keep(value: T): void {
      state.value = setCachedConfig(key, value)
      void saveSystemConfig(key, value)
    },
    async restoreFromDatabase(): Promise<void> {
      const value = await getSystemConfig<T>(key)
      if (value === undefined) return
      state.value = value
      syncConfigToStorage(key, value)
    },
  }
}
