/*
 * Uses fake timers to let an update check that never answers run into the download timeout.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fetchNewVersion } from './new-version'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('gives up if the connection stalls before the download begins', async () => {
  const registration = { update: () => new Promise(() => {}) }
  vi.stubGlobal('navigator', { serviceWorker: { getRegistration: async () => registration } })
  // Attached before the clock advances, because otherwise the rejection would occur with no
  // handler.
  const expectedFailure = expect(fetchNewVersion()).rejects.toThrow('too long')
  await vi.advanceTimersByTimeAsync(60_000)
  await expectedFailure
}, 10_000)
