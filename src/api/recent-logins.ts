/**
 * Stores the accounts and server addresses that were used on this device, latest first. The login page offers them for
 * selection.
 */
import { getStorageSyncFormat } from '@/common/storage'
import { platform } from '@/platform'

export interface RecentAccount {
  account: string
  passwordMd5: string
  name: string
}

interface RecentAddress {
  posturl: string
}

function createRecentList<Entry extends object>(storageKey: string, idKey: keyof Entry) {
  const readEntries = (): Entry[] => {
    const storedEntries = getStorageSyncFormat(storageKey)
    return Array.isArray(storedEntries) ? storedEntries : []
  }
  const saveEntries = (entries: Entry[]) => {
    platform.storage.set(storageKey, entries)
    return entries
  }
  const readOtherEntries = (entry: Entry) => readEntries().filter((other) => other[idKey] !== entry[idKey])
  return {
    all: readEntries,
    /** Puts an entry first. Like `remove`, it returns the new list. */
    add: (entry: Entry) => saveEntries([entry, ...readOtherEntries(entry)]),
    remove: (entry: Entry) => saveEntries(readOtherEntries(entry)),
  }
}

export const recentAccounts = createRecentList<RecentAccount>('accountList', 'account')
export const recentAddresses = createRecentList<RecentAddress>('posturlList', 'posturl')
