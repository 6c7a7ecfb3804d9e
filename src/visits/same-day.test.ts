/*
 * Checks the same-day lookup against a table whose rows lie on both sides of a local midnight.
 * Every case overrides part of one default lookup, and states the row ID that should come back, or
 * an empty text.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { addModel, initTable, openDatabase } from '@/database/connection'
import { installTestPlatform } from '@/platform/testing'
import { findSameDayFollowUpRecordId, type SameDayLookup } from './same-day'

const RESIDENT = '110105194912310020'
const midnight = new Date(2024, 2, 6).getTime()

beforeEach(async () => {
  // Only Date is faked, so timers keep running for the asynchronous database work. Row 3 falls on
  // today, the others one millisecond before it.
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
  ['a visit at the last moment of the day', {}, 1],
  ['no visit of another kind, and no deleted one', { followUpType: 2 }, ''],
  ['a visit on the next day', { followupDateMillis: midnight, followUpType: 2 }, 3],
  ['today’s visit if no day is passed', { followupDateMillis: undefined, followUpType: 2 }, 3],
  ['no other visit than the edited one', { excludeRecordId: '1' }, ''],
  ['no visit without an ID number', { certNumId: '', followUpType: 4 }, ''],
])('finds %s', async (_, lookup, id) => {
  // The spread comes last, and an explicit undefined also replaces the default: that is how the
  // case without a day reaches the fallback to today.
  const found = await findSameDayFollowUpRecordId({
    followUpTableName: 'followUp',
    certNumId: RESIDENT,
    followupDateMillis: midnight - 86_400_000,
    followUpType: 1,
    ...lookup,
  })
  expect(found).toBe(id)
})
