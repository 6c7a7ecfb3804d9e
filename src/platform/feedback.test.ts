/*
 * Checks that going back cancels queued dialogs one by one, from the front.
 */
import { expect, it } from 'vitest'
import { createFeedback, dialogQueue } from './feedback'
import { closeTopLayer } from './layers'

it('closes the visible question with the back key, not one that waits behind it', async () => {
  const feedback = createFeedback()
  const decision = feedback.decide({ title: '切换', options: [{ answer: 'save', label: '保存' }] })
  const confirmation = feedback.ask({ title: '更新' })
  // Both dialogs registered the same handler, which answers the first in the queue, so the
  // decision ends before the question.
  expect(closeTopLayer()).toBe(true)
  expect(await decision).toBe('cancel')
  expect(dialogQueue).toMatchObject([{ question: { title: '更新' } }])
  // The second call finds no layer left.
  expect([closeTopLayer(), closeTopLayer()]).toEqual([true, false])
  expect(await confirmation).toBe(false)
})
