import { createEventEmitter } from '../events'
import { installPlatform } from '../index'
import { createBluetooth } from './bluetooth'
import { createFeedback } from './feedback'
import { createFiles } from './files'
import { createHttp } from './http'
import { createNavigation } from './navigation'
import { createRuntime } from './runtime'
import { createScanner } from './scanner'
import { createSqlite } from './sqlite'
import { openStorage } from './storage'

/** Only for the page that has the device (`claimDevice`): the database's files can't be shared. */
export async function installBrowserPlatform(): Promise<void> {
  // The database's worker loads while the storage is read.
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
