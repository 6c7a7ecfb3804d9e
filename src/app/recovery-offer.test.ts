/*
 * Runs the recovery offer twice, with a failed and then a successful restore, and checks how many
 * days the next search would cover.
 */
import { expect, it, vi } from 'vitest'
import { getJournalDaysToCheck } from '@/database/health/file-check'
import { findMissingSnapshotRecords, restoreFromLogs } from '@/database/recovery'
import { installTestPlatform } from '@/platform/testing'
import { scheduleRecoveryOffer } from './recovery-offer'

vi.mock('@/database/recovery')

it('searches 30 days of the journal until a recovery succeeds, then 3 days', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.useFakeTimers()
  const { feedback } = installTestPlatform()
  vi.mocked(findMissingSnapshotRecords).mockResolvedValue([{ table: 'profile' }] as never)
  vi.mocked(restoreFromLogs)
    .mockRejectedValueOnce(new Error('disk is full'))
    .mockResolvedValue({ total: 1, recovered: 1 } as never)
  const recoverAndGetDays = async () => {
    // The answer must be queued before the timers run, because the offer asks its question during
    // the advance.
    feedback.answers.push(true)
    scheduleRecoveryOffer()
    // Matches the delay of the offer. The asynchronous variant also lets the promises behind the
    // timer proceed.
    await vi.advanceTimersByTimeAsync(20_000)
    return getJournalDaysToCheck()
  }
  expect([await recoverAndGetDays(), await recoverAndGetDays()]).toEqual([30, 3])
  vi.useRealTimers()
})
