import { beforeEach, expect, it } from 'vitest'
import type { Server } from '@/api/server'
import { getSysWebUrl, setCachedConfig } from '@/config/cache'
import { installTestPlatform } from '@/platform/testing'
import { restoreSyncForm, storeSyncForm } from '../sync-form'
import { addSource, isSource, keepSources, noteRecordsFrom } from './sources'

const HOME = 'http://home.example/his'
const from = (posturl: string) => noteRecordsFrom({ posturl, addressKey: 'sysWebUrl' } as Server)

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
  expect(isSource(typed)).toBe(expected)
})

it('sends records to the address that they came from last, but for one that somebody has set', () => {
  addSource('http://office.example')
  from('http://office.example')
  expect(getSysWebUrl()).toBe('http://office.example')
  from(HOME)
  expect(getSysWebUrl()).toBe(HOME)

  keepSources()
  setCachedConfig('sysWebUrl', 'http://gateway.example')
  from(HOME)
  expect(getSysWebUrl()).toBe('http://gateway.example')
  expect(isSource('http://gateway.example')).toBe(false)
})

it('isn’t sure of an address for uploads that was typed before there was a list', () => {
  storeSyncForm({ ...restoreSyncForm(), posturl: HOME })
  expect(isSource(HOME)).toBe(true)
  setCachedConfig('sysWebUrl', 'http://real.example')
  expect(isSource('http://real.example')).toBe(false)
})

it('forgets the addresses of before when the first records come from another', () => {
  from('http://real.example')
  expect([isSource(HOME), isSource('http://real.example'), getSysWebUrl()]).toEqual([
    false,
    true,
    'http://real.example',
  ])
})
