/*
 * Checks that hiding the application starts compacting just when no synchronisation is running.
 */
import { expect, it, vi } from 'vitest'
import { vacuumDatabase } from '@/database/health/vacuum'
import { installTestPlatform } from '@/platform/testing'
import { syncProgress } from '@/sync/progress'
import { vacuumWhileHidden } from './maintenance'

vi.mock('@/database/health/vacuum')

it('doesn’t compact the database while a synchronisation runs in the background', async () => {
  installTestPlatform()
  syncProgress.running = true
  vacuumWhileHidden()
  // Compacting starts only after the file size has been awaited. Without this pause, the next
  // check would pass even if it had been started.
  await new Promise((resolve) => setTimeout(resolve))
  expect(vacuumDatabase).not.toHaveBeenCalled()
  syncProgress.running = false
  vacuumWhileHidden()
  await vi.waitFor(() => expect(vacuumDatabase).toHaveBeenCalledOnce())
})
