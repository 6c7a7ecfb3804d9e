/*
 * Checks that `choose` tells a refused permission from a closed dialog by the message alone, as
 * both raise `NotFoundError`.
 */
import { expect, it, vi } from 'vitest'
import { createBluetooth } from './bluetooth'

it.each([
  ['User cancelled the requestDevice() chooser.', undefined],
  [
    'User denied the browser permission to scan for Bluetooth devices.',
    expect.stringContaining('附近的设备'),
  ],
])(
  'explains a missing permission, but not a dialog that the doctor closed: %s',
  async (message, expectedResult) => {
    const requestDevice = () => Promise.reject(new DOMException(message, 'NotFoundError'))
    // Must precede `createBluetooth`, which reads `navigator.bluetooth` once, when called.
    vi.stubGlobal('navigator', { bluetooth: { requestDevice } })
    const selection = createBluetooth().choose({ use: [] })
    expect(await selection.catch((error: Error) => error.message)).toEqual(expectedResult)
  },
)
