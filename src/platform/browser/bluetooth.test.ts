import { expect, it, vi } from 'vitest'
import { createBluetooth } from './bluetooth'

it.each([
  ['User cancelled the requestDevice() chooser.', undefined],
  [
    'User denied the browser permission to scan for Bluetooth devices.',
    expect.stringContaining('附近的设备'),
  ],
])('tells a window that was closed from one that the phone no longer shows: %s', async (message, words) => {
  const requestDevice = () => Promise.reject(new DOMException(message, 'NotFoundError'))
  vi.stubGlobal('navigator', { bluetooth: { requestDevice } })
  const answer = createBluetooth().choose({ use: [] })
  expect(await answer.catch((error: Error) => error.message)).toEqual(words)
})
