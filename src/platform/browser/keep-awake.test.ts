/*
 * Counts the unreleased locks of a fake `wakeLock` while tasks overlap, to check that the screen
 * stays on until the last one ends.
 */
import { expect, it, vi } from 'vitest'
import { keepAwake } from './keep-awake'

it('keeps the screen on until the last task has ended', async () => {
  const locks: { released: boolean }[] = []
  const request = async () => {
    const lock = {
      released: false,
      release: async () => {
        lock.released = true
      },
    }
    locks.push(lock)
    return lock
  }
  vi.stubGlobal('navigator', { wakeLock: { request } })
  const isScreenKeptOn = async () => {
    // Lock updates run in promise callbacks, which all finish before this timer fires.
    await new Promise((resolve) => setTimeout(resolve))
    return locks.some(({ released }) => !released)
  }
  // Simulates an upload that fails at once.
  keepAwake()()
  const [endUpload, endSync] = [keepAwake(), keepAwake()]
  endUpload()
  expect(await isScreenKeptOn()).toBe(true)
  endSync()
  expect(await isScreenKeptOn()).toBe(false)
})
