/*
 * Checks when a repeated message is suppressed, using a fake clock.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { installTestPlatform } from '@/platform/testing'
import { $toast } from './toast'

afterEach(() => void vi.useRealTimers())

it('shows a message only once within two seconds, unless it was closed', () => {
  const { feedback } = installTestPlatform()
  vi.useFakeTimers()
  // Shows A, B, A: each second A in a row is suppressed, but B replaces A in between.
  for (const text of ['A', 'A', 'B', 'A', 'A']) $toast(text)
  vi.advanceTimersByTime(2000)
  $toast('A')
  expect(feedback.toasts).toEqual(['A', 'B', 'A', 'A'])
  // An hour back is also a distance above two seconds, so the message appears.
  vi.setSystemTime(Date.now() - 3_600_000)
  $toast('A')
  expect(feedback.toasts).toHaveLength(5)
  feedback.closeToast()
  $toast('A')
  expect(feedback.toasts).toHaveLength(6)
})
