/** What was typed on the login page before and worked, latest first, to choose from next time. */
import { getStorageSyncFormat } from '@/common/storage'
import { platform } from '@/platform'

export interface KnownAccount {
  account: string
  passwordMd5: string
  /** The doctor's. */
  name: string
}

interface KnownAddress {
  posturl: string
}

function recentList<Entry extends object>(storageKey: string, identity: keyof Entry) {
  const all = (): Entry[] => {
    const stored = getStorageSyncFormat(storageKey)
    return Array.isArray(stored) ? stored : []
  }
  const store = (entries: Entry[]) => {
    platform.storage.set(storageKey, entries)
    return entries
  }
  const others = (entry: Entry) => all().filter((known) => known[identity] !== entry[identity])
  return {
    all,
    /** Both answer the new list. */
    add: (entry: Entry) => store([entry, ...others(entry)]),
    remove: (entry: Entry) => store(others(entry)),
  }
}

export const recentAccounts = recentList<KnownAccount>('accountList', 'account')
export const recentAddresses = recentList<KnownAddress>('posturlList', 'posturl')
