import { beforeEach, expect, it } from 'vitest'
import type { Server } from '@/api/server'
import { getSysWebUrl, setCachedConfig } from '@/config/cache'
import { installTestPlatform } from '@/platform/testing'
import { readSyncForm, saveSyncForm } from '../sync-form'
import { addRecordSource, isSourceOfRecords, saveRecordSources, saveServerAsSource } from './sources'

const HOME = 'http://home.example/his'
const from = (posturl: string) => saveServerAsSource({ posturl, addressKey: 'sysWebUrl' } as Server)

beforeEach(() => {
  installTestPlatform()
  setCachedConfig('sysWebUrl', HOME)
  setCachedConfig('pcWebUrl', '')
})

it.each([
  ['HTTP://Home.example:80/HIS/', true],
  ['https://home.example/his', false],
  ['http://home.example:8080/his', false],
  ['http://', false],
])('takes %s for the address in use: %s', (typed, expected) => {
  expect(isSourceOfRecords(typed)).toBe(expected)
})

it('sends records to the address that they came from last, but for one that somebody has set', () => {
  addRecordSource('http://office.example')
  from('http://office.example')
  expect(getSysWebUrl()).toBe('http://office.example')
  from(HOME)
  expect(getSysWebUrl()).toBe(HOME)

  saveRecordSources()
  setCachedConfig('sysWebUrl', 'http://gateway.example')
  from(HOME)
  expect(getSysWebUrl()).toBe('http://gateway.example')
  expect(isSourceOfRecords('http://gateway.example')).toBe(false)
})

it('isn’t sure of an address for uploads that was typed before there was a list', () => {
  saveSyncForm({ ...readSyncForm(), posturl: HOME })
  expect(isSourceOfRecords(HOME)).toBe(true)
  setCachedConfig('sysWebUrl', 'http://real.example')
  expect(isSourceOfRecords('http://real.example')).toBe(false)
})

it('forgets the addresses of before when the first records come from another', () => {
  from('http://real.example')
  expect([isSourceOfRecords(HOME), isSourceOfRecords('http://real.example'), getSysWebUrl()]).toEqual([
    false,
    true,
    'http://real.example',
  ])
})
