/*
 * Checks the order of stacked wrappers, the refusal of duplicates and the removal of a wrapper
 * that lies beneath another.
 */
import { expect, it } from 'vitest'
import { type MethodWrapper, wrapMethod } from './wrap-method'

it('adds each wrapper only once, and calls the newest one first', () => {
  const service: { say?: (text: string) => string; name: string } = {
    name: 'a',
    say(text) {
      return `${this.name}:${text}`
    },
  }
  const innerWrapper: MethodWrapper<(text: string) => string> = (say, text) => say(`(${text})`)
  const outerWrapper: MethodWrapper<(text: string) => string> = (say, text) => say(`[${text}]`)
  const completeService = service as Required<typeof service>
  const removeInner = wrapMethod(completeService, 'say', innerWrapper)
  wrapMethod(completeService, 'say', outerWrapper)
  // The duplicate is refused although `outerWrapper` now covers it. Then `x` becomes `[x]` in the
  // outer wrapper and `([x])` in the inner one.
  expect([wrapMethod(completeService, 'say', innerWrapper), completeService.say('x')]).toEqual([
    undefined,
    'a:([x])',
  ])
  removeInner?.()
  expect(completeService.say('x')).toBe('a:[x]')
  service.say = undefined
  expect(wrapMethod(completeService, 'say', innerWrapper)).toBeUndefined()
})
