/**
 * The application's storage and database without its pages, for measurements and for tests that write to them directly.
 * Has its own build, which doctors never receive.
 */
import { addModel, sqlModel } from '@/database/connection'
import { currentDatabase } from '@/database/operations'
import { prepareDatabase } from '@/database/ready'
import { runInTransaction } from '@/database/write-queue'
import { askForDevice, bindDevice } from '@/devices/binding'
import { startDevices } from '@/devices/start'
import { devicesByType } from '@/devices/supported-devices'
import { platform } from '@/platform'
import { installBrowserPlatform } from '@/platform/browser'
import { measureInserts } from './inserts'
import { measureFirstPages } from './lists'
import { measureMerges } from './merges'

await installBrowserPlatform()
await prepareDatabase()

/** Logs in, so that the application opens with its home page. */
async function logIn(): Promise<void> {
  platform.storage.set('userToken', 'bench')
  platform.storage.set('userTokenExpired', Date.now() + 86_400_000)
  await platform.storage.flush()
}

const workbenchTools = {
  addModel,
  connection: currentDatabase,
  platform,
  runInTransaction,
  sqlModel,
  bindDevice,
  findDevice: askForDevice,
  kinds: devicesByType,
  startDevices,
  measureInserts,
  measureMerges,
  measureFirstPages,
  logIn,
}

declare global {
  interface Window {
    workbench: typeof workbenchTools
  }
}

window.workbench = workbenchTools
