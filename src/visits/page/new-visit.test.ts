/*
 * Checks which values of an earlier hypertension visit reach a new one, using an empty context so
 * that no setting hides a field.
 */
import { expect, it } from 'vitest'
import { hypertensionVisit } from '@/modules/hypertension/kind'
import { copyEarlierVisit } from './new-visit'

const copyVisit = (record: object, day = '2026-03-31') =>
  copyEarlierVisit(
    hypertensionVisit,
    { settings: {}, signBookData: {}, userInfo: {} },
    { record: { ...record }, day },
    '2026-06-30',
  ).record

it('doesn’t copy who created the earlier visit, or why its upload failed', () => {
  const serverHistory = {
    createUser: '7',
    createName: '王医生',
    createTime: '2026-03-31 09:00:00',
    modStat: '1',
    failMsg: '居民已迁出',
  }
  const record = copyVisit({ ...serverHistory, remark: '听力差' })
  // The omitted keys come back empty from the kind's blank visit. `createName` isn't in it, so
  // that key is missing altogether.
  expect(record).toMatchObject({ createUser: '', createTime: '', modStat: '', failMsg: '', remark: '听力差' })
  expect(record).not.toHaveProperty('createName')
})

it('copies the number of additional visits only from a visit of the same year', () => {
  const visitCounts = { addFollowUpTimes: [1, 0, 0, 0] }
  expect(copyVisit(visitCounts)).toMatchObject(visitCounts)
  // Only the first four characters of the days are compared: 2025 differs from 2026, so the counts
  // are dropped.
  expect(copyVisit(visitCounts, '2025-12-31')).not.toHaveProperty('addFollowUpTimes')
})
