/*
 * Follows one method through wrapping, a refused second wrapping, removal and finally its absence.
 */
import { expect, it } from 'vitest'
import { type MethodWrapper, wrapMethod } from './wrap'

it('calls the last wrapper first and each one once, until it is removed', () => {
  const service: { say?: (text: string) => string; name: string } = {
    name: 'a',
    say(text) {
      return `${this.name}:${text}`
    },
  }
  const innerWrapper: MethodWrapper<(text: string) => string> = (say, text) => say(`(${text})`)
  const outerWrapper: MethodWrapper<(text: string) => string> = (say, text) => say(`[${text}]`)
  const speakingService = service as Required<typeof service>
  const removeInner = wrapMethod(speakingService, 'say', innerWrapper)
  wrapMethod(speakingService, 'say', outerWrapper)
  expect([wrapMethod(speakingService, 'say', innerWrapper), speakingService.say('x')]).toEqual([
    undefined,
    'a:([x])',
  ])
  // The inner wrapper isn't on top here, so it can't be taken out of the chain; it only passes
  // calls on, and the outer brackets remain.
  removeInner?.()
  expect(speakingService.say('x')).toBe('a:[x]')
  service.say = undefined
  expect(wrapMethod(speakingService, 'say', innerWrapper)).toBeUndefined()
})
