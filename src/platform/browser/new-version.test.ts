import { expect, it, vi } from 'vitest'
import { fetchNewVersion } from './new-version'

it('gives up where the line stalls before the download has begun', async () => {
  vi.useFakeTimers()
  const registration = { update: () => new Promise(() => {}) }
  vi.stubGlobal('navigator', { serviceWorker: { getRegistration: async () => registration } })
  const fetched = expect(fetchNewVersion()).rejects.toThrow('too long')
  await vi.advanceTimersByTimeAsync(60_000)
  await fetched
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
