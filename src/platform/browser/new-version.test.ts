import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fetchNewVersion } from './new-version'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('gives up where the line stalls before the download has begun', async () => {
  const registration = { update: () => new Promise(() => {}) }
  vi.stubGlobal('navigator', { serviceWorker: { getRegistration: async () => registration } })
  const fetched = expect(fetchNewVersion()).rejects.toThrow('too long')
  await vi.advanceTimersByTimeAsync(60_000)
  await fetched
}, 10_000)
