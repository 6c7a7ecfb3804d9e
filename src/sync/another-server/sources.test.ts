/*
 * Checks how the list of record sources and the upload address influence each other. Each test
 * starts without a stored list, so the sources are derived from the configured upload address
 * until a call stores a list, which then takes precedence.
 */
import { beforeEach, expect, it } from 'vitest'
import type { SyncServer } from '@/api/server'
import { getSysWebUrl, setCachedConfig } from '@/config/cache'
import { installTestPlatform } from '@/platform/testing'
import { readSyncForm, saveSyncForm } from '../sync-form'
import { addRecordSource, isSourceOfRecords, saveRecordSources, saveServerAsSource } from './sources'

const FIRST_SERVER = 'http://home.example/his'
const downloadFrom = (posturl: string) =>
  saveServerAsSource({ posturl, addressKey: 'sysWebUrl' } as SyncServer)

beforeEach(() => {
  installTestPlatform()
  setCachedConfig('sysWebUrl', FIRST_SERVER)
  setCachedConfig('pcWebUrl', '')
})

// Letter case, the default port 80 and the final slash are dropped, so the first address matches,
// while another scheme or port 8080 doesn't. The last one can't be parsed and is compared as plain
// text.
it.each([
  ['HTTP://Home.example:80/HIS/', true],
  ['https://home.example/his', false],
  ['http://home.example:8080/his', false],
  ['http://', false],
])('tells whether records came from %s: %s', (typed, expected) => {
  expect(isSourceOfRecords(typed)).toBe(expected)
})

it('uploads to the last download address, unless the doctor has set another upload address', () => {
  addRecordSource('http://office.example')
  downloadFrom('http://office.example')
  expect(getSysWebUrl()).toBe('http://office.example')
  downloadFrom(FIRST_SERVER)
  expect(getSysWebUrl()).toBe(FIRST_SERVER)

  saveRecordSources()
  setCachedConfig('sysWebUrl', 'http://gateway.example')
  downloadFrom(FIRST_SERVER)
  expect(getSysWebUrl()).toBe('http://gateway.example')
  expect(isSourceOfRecords('http://gateway.example')).toBe(false)
})

it('doesn’t count an upload address as a source if the last synchronisation used another address', () => {
  saveSyncForm({ ...readSyncForm(), posturl: FIRST_SERVER })
  expect(isSourceOfRecords(FIRST_SERVER)).toBe(true)
  // The sync form still names the first server, which is missing from the list now derived from
  // the new upload address.
  setCachedConfig('sysWebUrl', 'http://real.example')
  expect(isSourceOfRecords('http://real.example')).toBe(false)
})

// The new source replaces the list instead of extending it. The upload address is compared with
// the list as it was before, so it is replaced as well.
it('replaces the stored server address when the first records come from another one', () => {
  downloadFrom('http://real.example')
  expect([isSourceOfRecords(FIRST_SERVER), isSourceOfRecords('http://real.example'), getSysWebUrl()]).toEqual(
    [false, true, 'http://real.example'],
  )
})
