import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { addModel, initTable, openDatabase } from '@/database/connection'
import { installTestPlatform } from '@/platform/testing'
import { findSameDayFollowUpRecordId, type SameDayLookup } from './same-day'

const RESIDENT = '110105194912310020'
const midnight = new Date(2024, 2, 6).getTime()

beforeEach(async () => {
  vi.useFakeTimers({ now: midnight, toFake: ['Date'] })
  installTestPlatform()
  await openDatabase()
  await initTable('followUp')
  const visit = { certNumId: RESIDENT, type: 1, followupDate: midnight - 1 }
  await addModel('followUp', [
    { ...visit, id: 1 },
    { ...visit, id: 2, type: 2, is_deleted: 1 },
    { ...visit, id: 3, type: 2, followupDate: midnight },
    { ...visit, id: 4, certNumId: '', type: 4 },
  ])
})
afterEach(() => void vi.useRealTimers())

it.each<[string, Partial<SameDayLookup>, number | '']>([
  ['the last moment of the day', {}, 1],
  ['no other kind, nothing deleted', { followUpType: 2 }, ''],
  ['the next day', { followupDateMillis: midnight, followUpType: 2 }, 3],
  ['today without a date', { followupDateMillis: undefined, followUpType: 2 }, 3],
  ['not the edited visit itself', { excludeRecordId: '1' }, ''],
  ['nobody without an ID number', { certNumId: '', followUpType: 4 }, ''],
])('finds %s', async (_, lookup, id) => {
  const found = await findSameDayFollowUpRecordId({
    followUpTableName: 'followUp',
    certNumId: RESIDENT,
    followupDateMillis: midnight - 86_400_000,
    followUpType: 1,
    ...lookup,
  })
  expect(found).toBe(id)
})
