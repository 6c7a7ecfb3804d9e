import { expect, it, vi } from 'vitest'
import { getJournalDaysToCheck } from '@/database/health/file-check'
import { findMissingSnapshotRecords, restoreFromLogs } from '@/database/recovery'
import { installTestPlatform } from '@/platform/testing'
import { offerLostRecords } from './recovery-offer'

vi.mock('@/database/recovery')

it('looks as far back again at the next start when a recovery has failed', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.useFakeTimers()
  const { feedback } = installTestPlatform()
  vi.mocked(findMissingSnapshotRecords).mockResolvedValue([{ table: 'profile' }] as never)
  vi.mocked(restoreFromLogs)
    .mockRejectedValueOnce(new Error('disk is full'))
    .mockResolvedValue({ total: 1, recovered: 1 } as never)
  const daysAfterStart = async () => {
    feedback.answers.push(true)
    offerLostRecords()
    await vi.advanceTimersByTimeAsync(20_000)
    return getJournalDaysToCheck()
  }
  expect([await daysAfterStart(), await daysAfterStart()]).toEqual([30, 3])
  vi.useRealTimers()
})
