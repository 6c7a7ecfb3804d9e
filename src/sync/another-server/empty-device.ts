/**
 * Empties the device for the residents of another server. That is done by the next start, before anything is there that
 * still remembers somebody, and by the one after it when the application was closed in the middle.
 */
import { VACUUM_BACKUP_PATH } from '@/database/health/vacuum'
import { currentDatabase } from '@/database/operations'
import { NAMELESS_DATABASE_PATH, platform } from '@/platform'

const ASKED_FOR = 'isToBeEmptied'

/** In storage: what belongs to the device or to whoever works with it. The rest is a server's or about residents. */
const KEPT = [
  ...['deviceId', 'hostSettings', 'keepConstantPref', 'posturlList', 'syncInfo'],
  // Without these, what a measuring device has stored of earlier residents would count as measured now.
  ...['bindList', 'deviceClocks', 'deviceMessages'],
  // The doctors' templates, which are about nobody.
  ...['pushDatasMouldList', 'oldMenTcmMouldList'],
]

let wasEmptied = false

/** Comes to its end only where the page stays. The doctor then works on, and no later start may empty the device. */
export async function deleteAllDataAndRestart(): Promise<void> {
  platform.storage.set(ASKED_FOR, true)
  platform.runtime.restart(true)
  await new Promise((resolve) => setTimeout(resolve, 10_000))
  platform.storage.remove(ASKED_FOR)
}

export async function deleteAllDataIfRequested(): Promise<void> {
  const { storage, sqlite, files } = platform
  if (!storage.get(ASKED_FOR)) return
  for (const path of [currentDatabase.path, VACUUM_BACKUP_PATH, NAMELESS_DATABASE_PATH])
    await sqlite.remove(path)
  await files.removeAll()
  for (const key of storage.keys()) if (!KEPT.includes(key)) storage.remove(key)
  await storage.flush()
  wasEmptied = true
}

/** Whether this start has emptied the device, and nobody has asked before: the synchronisation is still to begin. */
export function consumeDataDeletedFlag(): boolean {
  const answer = wasEmptied
  wasEmptied = false
  return answer
}
