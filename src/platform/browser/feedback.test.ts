/*
 * Checks that the back key answers waiting dialogs in the order they were asked.
 */
import { expect, it } from 'vitest'
import { createFeedback, dialogs } from './feedback'
import { closeTopLayer } from './layers'

it('lets the back key answer the question that is shown, not one that waits behind it', async () => {
  const feedback = createFeedback()
  const decided = feedback.decide({ title: '切换', options: [{ answer: 'save', label: '保存' }] })
  const confirmed = feedback.ask({ title: '更新' })
  expect(closeTopLayer()).toBe(true)
  expect(await decided).toBe('cancel')
  expect(dialogs).toMatchObject([{ question: { title: '更新' } }])
  // The second question still has its layer, so one more call dismisses it and the next finds
  // nothing to close.
  expect([closeTopLayer(), closeTopLayer()]).toEqual([true, false])
  expect(await confirmed).toBe(false)
})
