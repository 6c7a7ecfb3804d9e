import { expect, it } from 'vitest'
import { getAppendFollowUpDate } from './dates'

it.each([
  [undefined, '2024-03-12'],
  [0, '2024-03-12'],
  ['0', '2024-02-28'],
  ['14', '2024-03-13'],
])('puts the next follow-up as late as the setting %j says', (followUpNextDateInterval, next) => {
  expect(getAppendFollowUpDate('2024-02-28', { followUpNextDateInterval })).toBe(next)
  expect(getAppendFollowUpDate('', { followUpNextDateInterval })).toBe('')
})
