/*
 * Rewrites the synchronisation form, the account list and the login, each only if it still has a
 * `password` key.
 */
import { getStorageSyncFormat } from '@/common/storage'
import { isRecord } from '@/common/values'
import { getLoginInfo, setCachedConfig } from '@/config/cache'
import { waitForSqliteReady } from '@/database/ready'
import { saveSystemConfig } from '@/database/system-config'
import { platform } from '@/platform'
import { replacePasswordWithDigest } from './credentials'

/**
 * The key counts, not its value, so an empty password is replaced too.
 */
const hasPassword = (record: unknown): record is { password: unknown } =>
  isRecord(record) && 'password' in record

/**
 * Replaces plain passwords, which earlier versions stored, with their digests. Runs at the start, before anything reads
 * the login.
 */
export function replaceStoredPasswords(): void {
  const syncInfo = getStorageSyncFormat('syncInfo')
  if (hasPassword(syncInfo)) platform.storage.set('syncInfo', replacePasswordWithDigest(syncInfo))

  const accounts = getStorageSyncFormat('accountList')
  // One plain password is enough to rewrite the whole list, which also drops entries that aren't
  // records.
  if (Array.isArray(accounts) && accounts.some(hasPassword)) {
    platform.storage.set('accountList', accounts.filter(isRecord).map(replacePasswordWithDigest))
  }

  if (!hasPassword(getLoginInfo())) return
  setCachedConfig('loginInfo', replacePasswordWithDigest(getLoginInfo()))
  // The start doesn't wait for the database. The login is read again once it is ready, so a change
  // made meanwhile is saved.
  void waitForSqliteReady().then(() => saveSystemConfig('loginInfo', getLoginInfo()))
}
