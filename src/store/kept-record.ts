import type { ShallowRef } from 'vue'
import { setCachedConfig, syncConfigToStorage } from '@/config/cache'
import type { ConfigRecords } from '@/config/types'
import { getSystemConfig, saveSystemConfig } from '@/database/system-config'

/** A record that pages see at once, that survives a restart in the storage, and of which the database has a copy. */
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
