/*
 * Checks what becomes of typed server addresses: full-width characters, spaces, a missing scheme,
 * trailing slashes and dots, and input that contains no host.
 */
import { expect, it } from 'vitest'
import { normalizeServerAddress } from './server'

it.each([
  ['http://10.0.0.5:8088/', 'http://10.0.0.5:8088'],
  [' platform.example/gateway ', 'http://platform.example/gateway'],
  ['http：//10。0。0。5。', 'http://10.0.0.5'],
  ['https://platform.example', 'https://platform.example'],
  ['http://', 'http://'],
  [' ', ''],
])('normalizes the typed address "%s" to "%s"', (typed, address) => {
  expect(normalizeServerAddress(typed)).toBe(address)
})
