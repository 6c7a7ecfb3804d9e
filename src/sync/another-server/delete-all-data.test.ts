/*
 * Plays several starts in a row on one test platform: a restart that fails, a deletion that breaks
 * off halfway, and its successful repetition. The steps build on each other through the stored
 * request and the module's flag, so their order matters.
 */
import { expect, it, vi } from 'vitest'
import { addModel, closeDatabase, sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { consumeDataDeletedFlag, deleteAllDataAndRestart, deleteAllDataIfRequested } from './delete-all-data'

const LOG_PATH = 'applog/journal-2026-05-01.log'

it('deletes all data only after a successful restart', async () => {
  const { documents } = installTestPlatform()
  await prepareDatabase()
  await addModel('profile', { residentName: '王秀英' })
  await closeDatabase()
  documents.set(LOG_PATH, '王秀英')
  for (const key of ['syncInfo', 'interrupted:1', 'gxyMindListSent']) platform.storage.set(key, '王秀英')

  vi.useFakeTimers()
  const failedRestart = deleteAllDataAndRestart()
  await vi.runAllTimersAsync()
  await failedRestart
  await deleteAllDataIfRequested()
  expect(documents.has(LOG_PATH)).toBe(true)
  // The ten-second timer is created while timers are faked and doesn't fire after the switch to
  // real ones. The request therefore stays stored, as it does when the page really goes away.
  void deleteAllDataAndRestart()
  vi.useRealTimers()
  vi.spyOn(platform.files, 'removeAll').mockRejectedValueOnce(new Error('closed'))
  await expect(deleteAllDataIfRequested()).rejects.toThrow('closed')
  expect(consumeDataDeletedFlag()).toBe(false)
  await deleteAllDataIfRequested()
  expect([...documents, ...platform.storage.keys()]).toEqual(['syncInfo'])
  expect([consumeDataDeletedFlag(), consumeDataDeletedFlag()]).toEqual([true, false])
  await prepareDatabase()
  expect(await sqlModel('SELECT * FROM profile')).toEqual([])
})
