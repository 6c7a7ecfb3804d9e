/*
 * Checks what `saveParameters` leaves in the cache for the stamp and for the settings. Each test
 * installs its own platform and store first, because the saved values go through them.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, it } from 'vitest'
import type { SyncServer } from '@/api/server'
import { getSetOptions, getSignBookData } from '@/config/cache'
import { installTestPlatform } from '@/platform/testing'
import { saveParameters } from './parameters'

const PICTURE = 'data:image/png;base64,AAAA'

it.each([
  ['as it was sent', PICTURE, PICTURE],
  ['after downloading it', '/stamps/1.png', PICTURE],
  ['as an address if the download fails', 'http://gone.example/1.png', 'http://gone.example/1.png'],
])('stores the hospital’s stamp %s', async (_, sent, expected) => {
  // Only this address has a picture. "/stamps/1.png" starts with a slash, so it replaces the path
  // "/korvel-sys" of the server address instead of being appended to it. Other addresses fail.
  installTestPlatform(({ url }) => {
    if (url !== 'http://platform.example/stamps/1.png') throw new Error('request:fail')
    return { status: 200, data: PICTURE }
  })
  setActivePinia(createPinia())
  const server = { posturl: 'http://platform.example/korvel-sys' } as SyncServer
  await saveParameters([{ paramKey: 'electronic_chop_img', paramValue: sent }], server)
  expect(getSignBookData().stampImgUrl).toBe(expected)
})

it('accepts settings that come as a list of keys and values', async () => {
  installTestPlatform()
  setActivePinia(createPinia())
  const paramValue = JSON.stringify([{ key: 'isAutoAddVisit', value: true }])
  await saveParameters([{ paramKey: 'appSetting', paramValue }], {} as SyncServer)
  expect(getSetOptions()).toMatchObject({ isAutoAddVisit: true })
})
