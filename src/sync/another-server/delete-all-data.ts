/**
 * Deletes all data about residents before the device is used with another server. This happens at the next start, before
 * anything has read the data. If it is interrupted, the start after that deletes the data again.
 */
import { VACUUM_BACKUP_PATH } from '@/database/health/vacuum'
import { currentDatabase } from '@/database/operations'
import { NAMELESS_DATABASE_PATH, platform } from '@/platform'

const DELETION_REQUESTED_KEY = 'isToBeEmptied'

/** Storage keys that belong to the device or its doctors. All others belong to a server or are about residents. */
const KEPT_STORAGE_KEYS = [
  ...['deviceId', 'hostSettings', 'keepConstantPref', 'posturlList', 'syncInfo'],
  // Without these keys, readings of earlier residents that are still stored in a measuring device would count as new.
  ...['bindList', 'deviceClocks', 'deviceMessages'],
  // The doctors' templates, which contain no data of residents.
  ...['pushDatasMouldList', 'oldMenTcmMouldList'],
]

let wasDataDeleted = false

/**
 * Requests the deletion and restarts. If the page is still there after ten seconds, the restart has failed. Then the
 * request is withdrawn, so that a later start doesn't delete what the doctor enters meanwhile.
 */
export async function deleteAllDataAndRestart(): Promise<void> {
  platform.storage.set(DELETION_REQUESTED_KEY, true)
  platform.runtime.restart(true)
  await new Promise((resolve) => setTimeout(resolve, 10_000))
  platform.storage.remove(DELETION_REQUESTED_KEY)
}

export async function deleteAllDataIfRequested(): Promise<void> {
  const { storage, sqlite, files } = platform
  if (!storage.get(DELETION_REQUESTED_KEY)) return
  for (const path of [currentDatabase.path, VACUUM_BACKUP_PATH, NAMELESS_DATABASE_PATH])
    await sqlite.remove(path)
  await files.removeAll()
  for (const key of storage.keys()) if (!KEPT_STORAGE_KEYS.includes(key)) storage.remove(key)
  await storage.flush()
  wasDataDeleted = true
}

/** Returns true once if this start has deleted all data. Then the login page continues with the synchronisation. */
export function consumeDataDeletedFlag(): boolean {
  const wasDeleted = wasDataDeleted
  wasDataDeleted = false
  return wasDeleted
}
