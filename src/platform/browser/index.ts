import { createEventEmitter } from '../event-emitter'
import { createFeedback } from '../feedback'
import { installPlatform } from '../index'
import { createBluetooth } from './bluetooth'
import { createFiles } from './files'
import { createHttp } from './http'
import { createNavigation } from './navigation'
import { createRuntime } from './runtime'
import { createScanner } from './scanner'
import { createSqlite } from './sqlite'
import { openStorage } from './storage'

/** Call this only after `tryAcquireTabLock`, because two tabs can't share the database's files. */
export async function installBrowserPlatform(): Promise<void> {
  // Created first, so that its worker loads while the storage is read.
  const sqlite = createSqlite()
  const storage = await openStorage()
  installPlatform({
    storage,
    sqlite,
    files: createFiles(),
    http: createHttp(),
    navigation: createNavigation(),
    feedback: createFeedback(),
    events: createEventEmitter(),
    bluetooth: createBluetooth(),
    scanner: createScanner(),
    runtime: createRuntime(storage),
  })
}
