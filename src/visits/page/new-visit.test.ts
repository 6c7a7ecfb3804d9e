import { expect, it } from 'vitest'
import { hypertensionVisit } from '@/modules/hypertension/kind'
import { copyEarlierVisit } from './new-visit'

const copy = (record: object, day = '2026-03-31') =>
  copyEarlierVisit(
    hypertensionVisit,
    { settings: {}, signBookData: {}, userInfo: {} },
    { record: { ...record }, day },
    '2026-06-30',
  ).record

it('begins without who has made the last one, and when', () => {
  const made = {
    createUser: '7',
    createName: '王医生',
    createTime: '2026-03-31 09:00:00',
    modStat: '1',
    failMsg: '居民已迁出',
  }
  const record = copy({ ...made, remark: '听力差' })
  expect(record).toMatchObject({ createUser: '', createTime: '', modStat: '', failMsg: '', remark: '听力差' })
  expect(record).not.toHaveProperty('createName')
})

it('counts the additional visits of its own year', () => {
  const counted = { addFollowUpTimes: [1, 0, 0, 0] }
  expect(copy(counted)).toMatchObject(counted)
  expect(copy(counted, '2025-12-31')).not.toHaveProperty('addFollowUpTimes')
})
